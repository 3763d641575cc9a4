#include "desktop/http/server.hpp"

#include "base/log.hpp"
#include "base/threads.hpp"
#include "desktop/http/telemetry_socket.hpp"

#include <boost/asio/io_context.hpp>
#include <boost/asio/signal_set.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <csignal>
#include <set>

namespace zorv {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;
using asio::ip::tcp;
using boost::system::error_code;
using namespace std::chrono_literals;

namespace {

constexpr std::string_view log_target = "quillomere";
constexpr int handler_threads = 16;
constexpr auto patience = 2s; // for running answers when the server stops

class Connection;

std::string text(beast::string_view view) { return {view.data(), view.size()}; }

/// One request that cannot be served, for want of memory perhaps, must not end everybody's session.
Response answer_or_apologise(const Site& site, Request request) {
    try {
        return site.answer(std::move(request));
    } catch (const std::exception& exception) {
        log::error(log_target, "A request failed: {}", exception.what());
        return error_response({500, "internal error"});
    }
}

/// Returns the port.
Result<u16, std::string> open(tcp::acceptor& acceptor, u16 port) {
    const tcp::endpoint address(asio::ip::address_v4::loopback(), port);
    error_code error;
    acceptor.open(address.protocol(), error);
    // A port is free again as soon as its last server has ended.
    if (!error) acceptor.set_option(asio::socket_base::reuse_address(true), error);
    if (!error) acceptor.bind(address, error);
    if (!error) acceptor.listen(asio::socket_base::max_listen_connections, error);
    const u16 chosen = error ? 0 : acceptor.local_endpoint(error).port();
    if (!error) return chosen;
    error_code ignored;
    acceptor.close(ignored);
    return fail(error.message());
}

} // namespace

struct Server::Core {
    Core(Site site, TelemetryFeed& telemetry) : site(std::move(site)), telemetry(telemetry) {}

    void accept();
    void run();
    void close_all();

    const Site site;
    TelemetryFeed& telemetry;
    // Used by the I/O thread only. What is connected takes itself off these lists at its end, which may be
    // the end of `io`: they outlive it.
    std::set<Connection*> connections;
    std::set<TelemetrySocket*> sockets;
    bool stopping = false;

    asio::io_context io{1};
    tcp::acceptor acceptor{io};
    asio::signal_set signals{io};
    asio::steady_timer pause{io};

    Channel<std::function<void()>> jobs;
    std::vector<std::thread> handlers;
    std::thread io_thread;
};

namespace {

/// Reads one request after the other and sends what the site answers.
class Connection : public std::enable_shared_from_this<Connection> {
public:
    Connection(Server::Core& core, tcp::socket socket) : core_(core), stream_(std::move(socket)) {
        core_.connections.insert(this);
    }
    ~Connection() { core_.connections.erase(this); }

    void read_request() {
        busy_ = false;
        if (core_.stopping) return close();
        parser_.emplace();
        parser_->header_limit(65536); // browsers send the cookies of every program on this machine
        parser_->body_limit(std::numeric_limits<u64>::max()); // the right one is known when the route is
        http::async_read_header(stream_, buffer_, *parser_,
                                [self = shared_from_this()](error_code error, std::size_t) {
                                    if (!error)
                                        self->read_body();
                                    else if (error.category() == http::make_error_code({}).category() &&
                                             error != http::error::end_of_stream)
                                        self->send_last({400, "", "", {}});
                                });
    }

    void close_if_idle() {
        if (!busy_) close();
    }

private:
    void read_body() {
        const auto& head = parser_->get();
        const beast::string_view target = head.target();
        const std::size_t query = std::min(target.find('?'), target.size());
        request_ = {};
        request_.method = text(head.method_string());
        request_.path = text(target.substr(0, query));
        request_.query = text(target.substr(std::min(query + 1, target.size())));
        for (const auto& field : head)
            request_.headers.emplace_back(text(field.name_string()), text(field.value()));

        const std::size_t limit = core_.site.router.body_limit(request_);
        if (parser_->content_length().value_or(0) > limit) return answer_without_body();
        parser_->body_limit(limit);
        if (!beast::iequals(head[http::field::expect], "100-continue")) return read_rest();
        static constexpr std::string_view go_on = "HTTP/1.1 100 Continue\r\n\r\n";
        asio::async_write(stream_, asio::buffer(go_on),
                          [self = shared_from_this()](error_code error, std::size_t) {
                              if (!error) self->read_rest();
                          });
    }

    void read_rest() {
        http::async_read(
            stream_, buffer_, *parser_, [self = shared_from_this()](error_code error, std::size_t) {
                if (error == http::error::body_limit) return self->answer_without_body();
                if (error)
                    return self->send_last(
                        text_response(400, "Failed to buffer the request body: " + error.message()));
                self->request_.body = std::move(self->parser_->get().body());
                self->answer();
            });
    }

    void answer_without_body() {
        request_.body_too_long = true;
        answer();
    }

    void answer() {
        busy_ = true;
        core_.jobs.send([self = shared_from_this(), open = asio::make_work_guard(core_.io)]() mutable {
            Response response = answer_or_apologise(self->core_.site, std::move(self->request_));
            // The connection must end on the I/O thread, so this job may not keep it.
            asio::post(open.get_executor(),
                       [self = std::move(self), response = std::move(response)]() mutable {
                           self->send(std::move(response));
                       });
        });
    }

    void send_last(Response response) {
        request_.body_too_long = true; // something may be left unread
        send(std::move(response));
    }

    void send(Response response) {
        const auto& request = parser_->get();
        if (response.status == 101) return open_socket();
        keep_open_ = request.keep_alive() && !request_.body_too_long && !core_.stopping;

        response_ = {};
        response_.version(request.version());
        response_.result(response.status);
        response_.keep_alive(keep_open_);
        if (!response.content_type.empty()) response_.set(http::field::content_type, response.content_type);
        for (const auto& [name, value] : response.headers) response_.set(name, value);
        response_.set("Content-Security-Policy",
                      "frame-ancestors 'self'");               // no other page's buttons lie over ours
        response_.set(http::field::cache_control, "no-store"); // else "Back" shows old settings and frames
        response_.content_length(response.body.size());
        if (request.method() != http::verb::head) response_.body() = std::move(response.body);
        http::async_write(stream_, response_, [self = shared_from_this()](error_code error, std::size_t) {
            if (error) return self->close();
            if (self->keep_open_) return self->read_request();
            self->finish();
        });
    }

    void open_socket() {
        if (core_.stopping) return close();
        open_telemetry_socket(std::move(stream_), parser_->release(), core_.telemetry, core_.sockets);
    }

    /// Closing with bytes unread would take the answer away from the client: read on for a while.
    void finish() {
        busy_ = false;
        if (!request_.body_too_long || core_.stopping) return close();
        error_code ignored;
        stream_.socket().shutdown(tcp::socket::shutdown_send, ignored);
        stream_.expires_after(patience);
        discard();
    }

    void discard() {
        buffer_.clear();
        stream_.async_read_some(buffer_.prepare(65536),
                                [self = shared_from_this()](error_code error, std::size_t) {
                                    if (error) return self->close();
                                    self->discard();
                                });
    }

    void close() {
        error_code ignored;
        stream_.socket().shutdown(tcp::socket::shutdown_both, ignored);
        stream_.close();
    }

    Server::Core& core_;
    beast::tcp_stream stream_;
    beast::flat_buffer buffer_;
    std::optional<http::request_parser<http::string_body>> parser_;
    Request request_;
    http::response<http::string_body> response_;
    bool busy_ = false;
    bool keep_open_ = false;
};

} // namespace

void Server::Core::accept() {
    acceptor.async_accept([this](error_code error, tcp::socket socket) {
        if (stopping) return;
        if (!error) {
            socket.set_option(tcp::no_delay(true), error);
            std::make_shared<Connection>(*this, std::move(socket))->read_request();
            return accept();
        }
        // Most likely the system has no file left for another connection: some will close.
        log::warn(log_target, "Failed to accept a connection: {}", error.message());
        pause.expires_after(100ms);
        pause.async_wait([this](error_code) {
            if (!stopping) accept();
        });
    });
}

void Server::Core::run() {
    while (!stopping) io.run_one();
    io.run_for(patience);
}

void Server::Core::close_all() {
    if (stopping) return;
    stopping = true;
    error_code ignored;
    acceptor.close(ignored);
    signals.cancel(ignored);
    pause.cancel();
    for (Connection* connection : connections) connection->close_if_idle();
    for (TelemetrySocket* socket : sockets) socket->close();
}

Server::Server(Site site, TelemetryFeed& telemetry)
    : core_(std::make_unique<Core>(std::move(site), telemetry)) {}

Server::~Server() {
    stop();
    wait();
}

Result<void, std::string> Server::check_port(u16 port) {
    asio::io_context io;
    tcp::acceptor acceptor(io);
    TRY(open(acceptor, port));
    return {};
}

Result<u16, std::string> Server::listen(u16 port) { return open(core_->acceptor, port); }

void Server::start(std::function<void(int signal)> on_signal) {
    core_->signals.add(SIGINT);
    core_->signals.add(SIGTERM);
    struct sigaction closed_terminal {};
    ::sigaction(SIGHUP, nullptr, &closed_terminal);
    if (closed_terminal.sa_handler != SIG_IGN) core_->signals.add(SIGHUP); // it is ignored below nohup
    core_->signals.async_wait([on_signal = std::move(on_signal)](error_code error, int signal) {
        if (!error) on_signal(signal);
    });
    core_->telemetry.on_frame([core = core_.get()] {
        asio::post(core->io, [core] {
            for (TelemetrySocket* socket : core->sockets) socket->send();
        });
    });
    core_->accept();
    for (int i = 0; i < handler_threads; ++i)
        core_->handlers.push_back(start_thread("zorv-handler", [core = core_.get()] {
            while (auto job = core->jobs.receive()) (*job)();
        }));
    core_->io_thread = start_thread("zorv-http", [core = core_.get()] { core->run(); });
}

void Server::stop() {
    asio::post(core_->io, [core = core_.get()] { core->close_all(); });
}

void Server::wait() {
    if (core_->io_thread.joinable()) core_->io_thread.join();
    core_->telemetry.on_frame({});
    core_->jobs.close();
    for (std::thread& handler : core_->handlers)
        if (handler.joinable()) handler.join();
}

} // namespace zorv

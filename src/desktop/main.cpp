// From the first line to the last: choose the folders, build the state, serve, and end in order.

#include "base/log.hpp"
#include "base/platform.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/app/options.hpp"
#include "desktop/app/paths.hpp"
#include "desktop/http/server.hpp"
#include "desktop/window/window.hpp"
#include "live/audio/host.hpp"
#include "live/scheduler.hpp"
#include "live/telemetry_feed.hpp"
#include "midi/devices.hpp"
#include "progress/contents.hpp"

#include <csignal>
#include <cstdio>
#include <thread>
#include <unistd.h>

namespace zorv {

namespace {

constexpr std::string_view log_target = "quillomere";

std::optional<Path> choose_interface(const Options& options, const Surroundings& here,
                                     const DataPaths& paths) {
    auto folder = options.ui_dist ? std::optional<Path>(*options.ui_dist) : find_interface(here, paths);
    std::error_code error;
    if (folder && std::filesystem::is_directory(*folder, error)) return folder;
    log::warn(log_target, "No interface found; name its folder with --ui-dist");
    return {};
}

/// A window finds the program on any port; people and scripts know only the one they named.
bool needs_its_port(const Options& options) { return options.server_only || options.port_given; }

void report_busy_port(const Options& options, std::string_view reason) {
    log::error(log_target, "Failed to bind server on 127.0.0.1:{}: {}. Is Quillomere running already?",
               options.port, reason);
}

/// The port that is served; none when there is none to be had.
std::optional<u16> listen(Server& server, const Options& options) {
    auto port = server.listen(options.port);
    if (port) return *port;
    if (needs_its_port(options)) {
        report_busy_port(options, port.error());
        return {};
    }
    log::warn(log_target, "Default port {} is already in use ({}); binding ephemeral port", options.port,
              port.error());
    port = server.listen(0);
    if (port) return *port;
    log::error(log_target, "Failed to bind fallback server on 127.0.0.1:0: {}", port.error());
    return {};
}

/// Most faults at the start are those of a folder that is full or may not be written.
void name_folder(const DataPaths& paths) {
    log::error(log_target, "The data folder is {}. Choose another one with --data-dir",
               std::filesystem::absolute(paths.data_root).string());
}

/// A worker may hang in a driver. The process waits for it a little longer than for the last answers.
void leave_at_the_latest() {
    std::thread([] {
        std::this_thread::sleep_for(std::chrono::milliseconds(2500));
        log::flush();
        ::_exit(0);
    }).detach();
}

int run(const Options& options) {
    // Here, because the first start makes all lessons and songs before the server can listen.
    if (const auto port = Server::check_port(options.port); !port && needs_its_port(options)) {
        report_busy_port(options, port.error());
        return 1;
    }
    const Surroundings here = look_around();
    const DataPaths paths = choose_paths(here, options.data_dir);
    const auto interface_folder = choose_interface(options, here, paths);
    if (const auto created = create_folders(paths); !created) {
        log::error(log_target,
                   "Failed to initialize Quillomere application state: Database error: i/o error: {}",
                   created.error().message());
        name_folder(paths);
        return 1;
    }

    auto contents = open_contents(paths);
    if (!contents) {
        log::error(log_target, "Failed to initialize Quillomere application state: {}", contents.error());
        name_folder(paths);
        return 1;
    }

    auto audio = AudioHost::start(paths.soundfonts_dir());
    if (!audio) {
        log::error(log_target, "Failed to initialize Quillomere application state: Audio host error: {}",
                   audio.error().text);
        return 1;
    }

    AppState state(paths, options.server_only ? "server" : "desktop", std::move(*contents), std::move(*audio),
                   system_midi_devices());
    Server server({all_routes(state), interface_folder}, state.live.telemetry);
    const auto port = listen(server, options);
    if (!port) return 1;

    Scheduler scheduler(state.live);
    state.on_shut_down([&] { server.stop(); });
    state.on_shut_down(leave_at_the_latest);
    server.start([&](int signal) {
        log::info(log_target, "{} received; shutting down", signal == SIGINT ? "Ctrl+C" : "Request to end");
        state.shut_down();
    });
    const std::string url = fmt::format("http://127.0.0.1:{}", *port);
    log::info(log_target, "Quillomere server listening at {} (mode={})", url, state.mode);

    bool shown = true;
    if (options.server_only) {
        server.wait();
    } else if (auto window = Window::open(url, std::filesystem::absolute(paths.data_root) / "window")) {
        state.on_shut_down([window = *window] { window.close(); });
        window->run();
    } else {
        shown = false;
    }
    state.shut_down();
    server.wait();
    return shown ? 0 : 1;
}

} // namespace

} // namespace zorv

int main(int argument_count, char** arguments) {
    zorv::platform::keep_files_private();
    zorv::platform::return_freed_memory();
    std::signal(SIGPIPE, SIG_IGN); // who reads the log may end before us, as in ./run | tee log
    zorv::log::start();
    const auto wish = zorv::read_options({arguments + 1, arguments + argument_count});
    if (const auto* farewell = std::get_if<zorv::Farewell>(&wish)) {
        std::fputs(farewell->text.c_str(), farewell->exit_code == 0 ? stdout : stderr);
        return farewell->exit_code;
    }
    return zorv::run(std::get<zorv::Options>(wish));
}

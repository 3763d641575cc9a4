#pragma once
// Which function answers which request. Handlers may block, for they run on a pool of their own, and know
// nothing of the network below.
//
//     router.get("/api/streak/:account_id", [&](const Request& request) -> Result<StreakDto, ApiError> {
//         return streak_of(state, request.param("account_id"));
//     });
//     router.post<LoginRequest>("/api/auth/login", [&](const Request&, LoginRequest login) { … });
//     router.get<InstrumentQuery>("/api/library/:account_id", [&](const Request&, InstrumentQuery query) { …
//     });
//
// A handler returns a record, a json::Value or a Response, or a Result of one of them with ApiError or
// DbError.

#include "base/json/json.hpp"
#include "base/text.hpp"
#include "desktop/api/errors.hpp"
#include "desktop/http/message.hpp"

#include <fmt/format.h>
#include <functional>
#include <type_traits>

namespace zorv {

/// Records that derive from this are read from the address, all others from the body.
struct FromQuery {};

constexpr std::size_t usual_body_limit = 2 << 20;
constexpr std::size_t song_body_limit = 32 << 20; // a song file of 16 MiB grows by a third as text

class Router {
public:
    template <class Input = void, class Handler> void get(std::string_view path, Handler handler) {
        add("GET", path, usual_body_limit, answering<Input>(std::move(handler)));
    }
    template <class Input = void, class Handler>
    void post(std::string_view path, Handler handler, std::size_t body_limit = usual_body_limit) {
        add("POST", path, body_limit, answering<Input>(std::move(handler)));
    }
    template <class Input = void, class Handler> void put(std::string_view path, Handler handler) {
        add("PUT", path, usual_body_limit, answering<Input>(std::move(handler)));
    }
    template <class Input = void, class Handler> void remove(std::string_view path, Handler handler) {
        add("DELETE", path, usual_body_limit, answering<Input>(std::move(handler)));
    }

    /// `call` follows every answer but those to GET.
    void after_changes(std::function<void()> call) { changed_ = std::move(call); }

    std::size_t body_limit(const Request& request) const;
    /// None when no route has this path.
    std::optional<Response> answer(Request& request) const;

private:
    using Answer = std::function<Response(const Request&)>;
    struct Method {
        std::string name;
        std::size_t body_limit;
        Answer answer;
    };
    struct Route {
        std::vector<std::string> segments; // ":name" takes any one segment
        std::vector<Method> methods;

        const Method* method(std::string_view name) const; // GET answers HEAD too
        std::string allowed() const;
    };

    template <class Input, class Handler> static Answer answering(Handler handler);
    void add(std::string_view method, std::string_view path, std::size_t body_limit, Answer answer);
    const Route* find(std::string_view path) const;

    std::function<void()> changed_ = [] {};
    std::vector<Route> routes_; // literal segments first, so that the first route that fits is the right one
};

/// For routes that take a body or none: a blank one gives the record's defaults. `what` begins the error.
template <class Record>
Result<Record, ApiError> read_optional_body(const Request& request, std::string_view what) {
    if (is_blank(request.body)) return Record{};
    auto record = json::parse<Record>(request.body);
    if (!record) return fail(bad_request(fmt::format("{}{}", what, record.error().text())));
    return std::move(*record);
}

namespace router_detail {

/// A query holds texts only: a number would never be read from it.
template <class... Number> constexpr bool has_field_of(std::span<const json::Field> fields) {
    return std::ranges::any_of(fields, [](const json::Field& field) {
        return (
            (field.type == &json::type_of<Number> || field.type == &json::type_of<std::optional<Number>>) ||
            ...);
    });
}
template <class Query>
constexpr bool is_text_only =
    !has_field_of<bool, u8, u16, u32, u64, i8, i16, i32, i64, f32, f64>(json::record_table<Query>.fields);

Response refuse_length();
/// The answer to a body that may not even be looked at.
std::optional<Response> refuse_body(const Request& request);
Response refuse_json(const json::Error& error);
Response refuse_query(const json::Error& error);
/// The query as a JSON object of texts, so that records are read from it by the same rules.
std::string query_object(std::string_view query);

template <class T> struct Unwrap {
    static Response respond(const T& value) { return json_response(value); }
};
template <> struct Unwrap<Response> {
    static Response respond(Response value) { return value; }
};
template <class T, class Error> struct Unwrap<Result<T, Error>> {
    static Response respond(Result<T, Error> result) {
        return result ? Unwrap<T>::respond(std::move(*result)) : error_response(result.error());
    }
};
template <class T> Response respond(T value) { return Unwrap<T>::respond(std::move(value)); }

} // namespace router_detail

template <class Input, class Handler> Router::Answer Router::answering(Handler handler) {
    using namespace router_detail;
    return [handler = std::move(handler)](const Request& request) -> Response {
        if constexpr (std::is_void_v<Input>) {
            return request.body_too_long ? refuse_length() : respond(handler(request));
        } else if constexpr (std::is_base_of_v<FromQuery, Input>) {
            static_assert(is_text_only<Input>, "read numbers of a query as text, and convert them");
            auto query = json::parse<Input>(query_object(request.query));
            return query ? respond(handler(request, std::move(*query))) : refuse_query(query.error());
        } else {
            if (auto refusal = refuse_body(request)) return *refusal;
            auto body = json::parse<Input>(request.body, json::Source::body);
            return body ? respond(handler(request, std::move(*body))) : refuse_json(body.error());
        }
    };
}

} // namespace zorv

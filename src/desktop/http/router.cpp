#include "desktop/http/router.hpp"

#include "base/text.hpp"

#include <algorithm>

namespace zorv {

namespace {

std::vector<std::string_view> segments_of(std::string_view path) {
    if (path.starts_with('/')) path.remove_prefix(1);
    return split(path, '/');
}

bool is_param(std::string_view segment) { return segment.starts_with(':'); }

bool fits(const std::vector<std::string>& route, const std::vector<std::string_view>& path) {
    return std::ranges::equal(route, path, [](std::string_view wanted, std::string_view given) {
        return is_param(wanted) ? !given.empty() : wanted == given;
    });
}

/// "application/json" or "application/…+json", with or without parameters.
bool is_json_type(std::string_view content_type) {
    const std::string type = lower_ascii(trim(content_type.substr(0, content_type.find(';'))));
    return type == "application/json" || (type.starts_with("application/") && type.ends_with("+json"));
}

/// Forms write a blank as "+". A broken escape stands for itself.
std::string form_decoded(std::string_view text) {
    std::string spaced(text);
    std::ranges::replace(spaced, '+', ' ');
    return percent_decoded(spaced).value_or(spaced);
}

} // namespace

void Router::add(std::string_view method, std::string_view path, std::size_t body_limit, Answer answer) {
    Route route;
    for (const auto segment : segments_of(path)) route.segments.emplace_back(segment);
    const auto params = [](const Route& route) {
        std::vector<bool> params;
        for (const auto& segment : route.segments) params.push_back(is_param(segment));
        return params;
    };
    auto place = std::ranges::find(routes_, route.segments, &Route::segments);
    if (place == routes_.end())
        place =
            routes_.insert(std::ranges::upper_bound(routes_, params(route), {}, params), std::move(route));
    place->methods.push_back({std::string(method), body_limit, std::move(answer)});
}

const Router::Route* Router::find(std::string_view path) const {
    const auto segments = segments_of(path);
    const auto route =
        std::ranges::find_if(routes_, [&](const Route& r) { return fits(r.segments, segments); });
    return route == routes_.end() ? nullptr : &*route;
}

const Router::Method* Router::Route::method(std::string_view name) const {
    const auto found = std::ranges::find(methods, name == "HEAD" ? "GET" : name, &Method::name);
    return found == methods.end() ? nullptr : &*found;
}

std::string Router::Route::allowed() const {
    std::vector<std::string> names;
    for (const Method& method : methods) names.push_back(method.name == "GET" ? "GET,HEAD" : method.name);
    return join(names, ",");
}

std::size_t Router::body_limit(const Request& request) const {
    const Route* route = find(request.path);
    const Method* method = route ? route->method(request.method) : nullptr;
    return method ? method->body_limit : usual_body_limit;
}

std::optional<Response> Router::answer(Request& request) const {
    const Route* route = find(request.path);
    if (!route) return {};
    const Method* method = route->method(request.method);
    if (!method) return Response{405, "", "", {{"Allow", route->allowed()}}};

    const auto segments = segments_of(request.path);
    for (std::size_t i = 0; i < segments.size(); ++i) {
        if (!is_param(route->segments[i])) continue;
        auto value = percent_decoded(segments[i]);
        if (!value) return text_response(400, "Invalid URL: a part of the path is no valid text");
        request.params.emplace_back(route->segments[i].substr(1), std::move(*value));
    }
    Response response = method->answer(request);
    if (method->name != "GET") changed_();
    return response;
}

namespace router_detail {

Response refuse_length() {
    return text_response(413, "Failed to buffer the request body: length limit exceeded");
}

std::optional<Response> refuse_body(const Request& request) {
    if (!is_json_type(request.header("Content-Type")))
        return text_response(415, "Expected request with `Content-Type: application/json`");
    if (request.body_too_long) return refuse_length();
    return {};
}

Response refuse_json(const json::Error& error) {
    return error.is_syntax
               ? text_response(400, "Failed to parse the request body as JSON: " + error.text_with_path())
               : text_response(422, "Failed to deserialize the JSON body into the target type: " +
                                        error.text_with_path());
}

Response refuse_query(const json::Error& error) {
    return text_response(400, "Failed to deserialize query string: " + error.message);
}

std::string query_object(std::string_view query) {
    std::string object = "{";
    for (const auto pair : split(query, '&')) {
        if (pair.empty()) continue;
        const auto [key, value] = split_once(pair, '=').value_or(SplitText{pair, ""});
        if (object.size() > 1) object += ',';
        json::append_text(object, form_decoded(key));
        object += ':';
        json::append_text(object, form_decoded(value));
    }
    return object + "}";
}

} // namespace router_detail

} // namespace zorv

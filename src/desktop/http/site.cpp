#include "desktop/http/site.hpp"

#include "base/text.hpp"
#include "desktop/http/byte_range.hpp"

#include <algorithm>
#include <array>

namespace zorv {

namespace {

/// Pages that may read our answers: the program's own and those of an interface under development.
constexpr std::array<std::string_view, 4> friendly_origins = {
    "http://127.0.0.1:3457", "http://localhost:3457", "http://127.0.0.1:1420", "http://localhost:1420"};

bool is_friendly(std::string_view origin) {
    return std::ranges::find(friendly_origins, origin) != friendly_origins.end();
}

bool is_local_host(std::string_view host) {
    const std::size_t port = host.find(':', host.starts_with('[') ? host.find(']') : 0);
    const std::string_view name = host.substr(0, port);
    return name == "127.0.0.1" || name == "[::1]" || equal_ignoring_case(name, "localhost");
}

/// Any page on the web can send requests to this machine, and can give its own name our address. Neither
/// may reach a learner's data.
bool is_trusted(const Request& request) {
    const std::string_view host = request.header("Host");
    if (!is_local_host(host)) return false;
    const bool only_reads =
        (request.method == "GET" || request.method == "HEAD" || request.method == "OPTIONS") &&
        request.header("Upgrade").empty();
    const std::string_view origin = request.header("Origin");
    return only_reads || origin.empty() || is_friendly(origin) ||
           (origin.starts_with("http://") && origin.substr(7) == host);
}

std::string_view content_type(const Path& file) {
    static constexpr std::array<std::pair<std::string_view, std::string_view>, 31> types = {{
        {".html", "text/html"},        {".htm", "text/html"},
        {".js", "text/javascript"},    {".mjs", "text/javascript"},
        {".css", "text/css"},          {".json", "application/json"},
        {".map", "application/json"},  {".webmanifest", "application/manifest+json"},
        {".wasm", "application/wasm"}, {".txt", "text/plain"},
        {".xml", "text/xml"},          {".svg", "image/svg+xml"},
        {".png", "image/png"},         {".jpg", "image/jpeg"},
        {".jpeg", "image/jpeg"},       {".gif", "image/gif"},
        {".webp", "image/webp"},       {".avif", "image/avif"},
        {".ico", "image/x-icon"},      {".woff", "font/woff"},
        {".woff2", "font/woff2"},      {".ttf", "font/ttf"},
        {".otf", "font/otf"},          {".mp3", "audio/mpeg"},
        {".ogg", "audio/ogg"},         {".wav", "audio/wav"},
        {".flac", "audio/flac"},       {".mid", "audio/midi"},
        {".mp4", "video/mp4"},         {".webm", "video/webm"},
        {".pdf", "application/pdf"},
    }};
    const std::string extension = lower_ascii(file.extension().string());
    const auto found = std::ranges::find(types, extension, [](const auto& type) { return type.first; });
    return found == types.end() ? "application/octet-stream" : found->second;
}

/// The file that a path names, if it lies in the folder.
std::optional<Path> find_file(const Path& folder, std::string_view path) {
    const auto decoded = percent_decoded(path);
    if (!decoded || decoded->find('\0') != decoded->npos || decoded->find('\\') != decoded->npos) return {};
    std::string_view relative = *decoded;
    relative.remove_prefix(std::min(relative.find_first_not_of('/'), relative.size()));
    const auto joined = relative.empty() ? folder : join_relative(folder, relative);
    if (!joined) return {};
    std::error_code error;
    const Path file = std::filesystem::is_directory(*joined, error) ? *joined / "index.html" : *joined;
    if (!std::filesystem::is_regular_file(file, error)) return {};
    return file;
}

Response interface_file(const Path& folder, const Request& request) {
    if (request.method != "GET" && request.method != "HEAD") return {405, "", "", {{"Allow", "GET,HEAD"}}};
    const auto file = find_file(folder, request.path);
    // The interface has pages that are no files: its start page finds out which one is meant.
    const Path shown = file.value_or(folder / "index.html");
    auto bytes = read_file(shown);
    if (!bytes) return {404, "", "", {}};
    Response whole{file ? 200 : 404, std::string(content_type(shown)), std::move(*bytes), {}};
    return file && request.method == "GET" ? cut_to_range(std::move(whole), request.header("Range")) : whole;
}

Response answer_trusted(const Site& site, Request& request) {
    if (request.method == "OPTIONS")
        return {200, "", "", {{"Access-Control-Allow-Methods", "*"}, {"Access-Control-Allow-Headers", "*"}}};
    if (auto response = site.router.answer(request)) return std::move(*response);
    if (site.interface_folder) return interface_file(*site.interface_folder, request);
    return {404, "", "", {}};
}

} // namespace

Response Site::answer(Request request) const {
    Response response = is_trusted(request)
                            ? answer_trusted(*this, request)
                            : text_response(403, "Only pages of this program may ask for this");
    response.headers.emplace_back("Vary",
                                  "origin, access-control-request-method, access-control-request-headers");
    if (const auto origin = request.header("Origin"); is_friendly(origin))
        response.headers.emplace_back("Access-Control-Allow-Origin", origin);
    return response;
}

} // namespace zorv

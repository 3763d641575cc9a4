/*
 * Feeds requests straight into a Site, with no socket, and compares status, body and headers. The
 * fixture writes a small interface folder with a secret beside it and registers a few routes; its
 * `ask` builds a Request and passes it to `site.answer`. The tests go through routing, JSON
 * bodies, static files, byte ranges and the checks on Host and Origin. The last one stands alone
 * and looks at how store errors become statuses and messages.
 */
#include "desktop/http/site.hpp"

#include "desktop/api/parameters.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Has a required and an optional field, so a body without a name is refused while one without an
// instrument is accepted.
struct Sign {
    std::string name;
    std::optional<InstrumentKind> instrument;
};
JSON_RECORD(Sign, KEY(name), KEY(instrument))

struct SiteTest : testing::Test {
    SiteTest() {
        // secret.txt lies next to `ui`, outside the served folder, as the target for paths that
        // climb out.
        std::filesystem::create_directories(folder / "ui" / "pages");
        (void)write_file(folder / "secret.txt", "secret");
        (void)write_file(folder / "ui" / "index.html", "start page");
        (void)write_file(folder / "ui" / "a b.js", "script");
        (void)write_file(folder / "ui" / "pages" / "index.html", "pages");

        site.interface_folder = folder / "ui";
        // Registered before the literal /api/signs/all, which still wins for its own path, so
        // coming first gives the parameter no precedence.
        site.router.get("/api/signs/:id",
                        [](const Request& request) { return json::Value(request.param("id")); });
        site.router.get("/api/signs/all", [](const Request&) { return json::Value("every sign"); });
        site.router.post<Sign>("/api/signs",
                               [](const Request&, Sign sign) { return json_response(sign, 201); });
        site.router.get<InstrumentFilterQuery>(
            "/api/filter", [](const Request&, InstrumentFilterQuery query) {
                return json::Value(query.instrument ? label(*query.instrument) : "none");
            });
        site.router.get("/api/failing", [](const Request&) -> Result<Sign, ApiError> {
            return fail(ApiError(DbError{DbError::Kind::NotFound, "account 'x'"}));
        });
    }
    ~SiteTest() { std::filesystem::remove_all(folder); }

    Response ask(std::string method, const std::string& target, TextPairs headers = {},
                 std::string body = "") {
        Request request;
        request.method = std::move(method);
        request.path = target.substr(0, target.find('?'));
        request.query = split_once(target, '?').value_or(SplitText{}).after;
        request.headers = std::move(headers);
        request.body = std::move(body);
        // A request with no Host gets a local one, since a foreign Host is answered with 403.
        if (request.header("Host").empty()) request.headers.emplace_back("Host", "127.0.0.1:3457");
        return site.answer(std::move(request));
    }

    // The process id keeps test processes that run at the same time out of each other's folder.
    const Path folder = std::filesystem::path(testing::TempDir()) / ("site-" + std::to_string(::getpid()));
    Site site;
};

TEST_F(SiteTest, AnswersRoutes) {
    struct Case {
        std::string method, target;
        int status;
        std::string body;
    };
    // %20%C3%A9 is decoded to a space and é, while %ff is not valid UTF-8 and gives 400. The
    // unknown key `other` may repeat, but `instrument` may appear only once.
    for (const auto& [method, target, status, body] : std::vector<Case>{
             {"GET", "/api/signs/all", 200, R"("every sign")"},
             {"GET", "/api/signs/a%20%C3%A9", 200, R"("a é")"},
             {"GET", "/api/signs/%ff", 400, "Invalid URL: "},
             {"DELETE", "/api/signs/all", 405, ""},
             {"GET", "/api/failing", 404, R"({"error":"account 'x'"})"},
             {"GET", "/api/filter", 200, R"("none")"},
             {"GET", "/api/filter?other=1&other=2&instrument=bass", 200, R"("Bass")"},
             {"GET", "/api/filter?instrument=Bass", 400,
              "Failed to deserialize query string: unknown variant `Bass`"},
             {"GET", "/api/filter?instrument=bass&instrument=bass", 400,
              "Failed to deserialize query string: duplicate field `instrument`"},
         }) {
        const Response response = ask(method, target);
        EXPECT_EQ(response.status, status) << target;
        // With a prefix match, an empty body in the table checks the status alone.
        EXPECT_THAT(response.body, StartsWith(body)) << target;
    }
}

TEST_F(SiteTest, ReadsJsonBodies) {
    struct Case {
        std::string type, body;
        int status;
        std::string answer;
    };
    const std::string json = "application/json; charset=utf-8";
    // A wrong content type gives 415, text that is not JSON gives 400, and JSON of the wrong shape
    // gives 422. An array is taken in field order, and the unknown key `more` is dropped.
    for (const auto& [type, body, status, answer] : std::vector<Case>{
             {json, R"({"name":"x","instrument":"bass","more":1})", 201,
              R"({"name":"x","instrument":"bass"})"},
             {"application/ld+json", R"(["x",null])", 201, R"({"name":"x","instrument":null})"},
             {"text/plain", R"({"name":"x"})", 415, "Expected request with `Content-Type: application/json`"},
             {json, "", 400, "Failed to parse the request body as JSON: EOF while parsing a value"},
             {json, "{}", 422,
              "Failed to deserialize the JSON body into the target type: missing field `name`"},
             {json, R"({"name":"x","instrument":"tuba"})", 422,
              "Failed to deserialize the JSON body into the target type: instrument: unknown variant `tuba`"},
         }) {
        const Response response = ask("POST", "/api/signs", {{"content-type", type}}, body);
        EXPECT_EQ(response.status, status) << body;
        EXPECT_THAT(response.body, StartsWith(answer)) << body;
    }
}

TEST_F(SiteTest, ServesTheInterfaceAndNothingBesideIt) {
    struct Case {
        std::string target;
        int status;
        std::string body;
    };
    // Unknown paths get the start page with status 404, and so do paths that would leave the
    // folder, plain or percent-encoded. The absolute path has its own row because joining one to a
    // std::filesystem::path replaces the folder.
    for (const auto& [target, status, body] : std::vector<Case>{
             {"/", 200, "start page"},
             {"/a%20b.js", 200, "script"},
             {"/pages", 200, "pages"},
             {"/settings/profile", 404, "start page"},
             {"/../secret.txt", 404, "start page"},
             {"/%2e%2e/secret.txt", 404, "start page"},
             {"/pages/..%2f..%2fsecret.txt", 404, "start page"},
             {"/..%5csecret.txt", 404, "start page"},
             {"/" + (folder / "secret.txt").string(), 404, "start page"},
             {"/index.html%00", 404, "start page"},
         }) {
        const Response response = ask("GET", target);
        EXPECT_EQ(response.status, status) << target;
        EXPECT_EQ(response.body, body) << target;
    }
    EXPECT_EQ(ask("GET", "/a%20b.js").content_type, "text/javascript");
    EXPECT_EQ(ask("POST", "/nothing").status, 405);
}

TEST_F(SiteTest, LetsPlayersJumpWithinAFile) {
    struct Case {
        std::string range;
        int status;
        std::string body, content_range;
    };
    // The file has 10 bytes. bytes=-4 asks for the last four, 10 - 4 = 6, hence 6-9; bytes=-11
    // exceeds the file and gives all of it. An end beyond the file is cut to 9, even one too large
    // for 64 bits. A start at 10 or a suffix of 0 gives 416, while malformed, reversed or multiple
    // ranges are ignored with a plain 200.
    for (const auto& [range, status, body, content_range] : std::vector<Case>{
             {"", 200, "start page", ""},
             {"bytes=0-", 206, "start page", "bytes 0-9/10"},
             {"bytes=6-7", 206, "pa", "bytes 6-7/10"},
             {"bytes=6-99999999999999999999", 206, "page", "bytes 6-9/10"},
             {"bytes=-4", 206, "page", "bytes 6-9/10"},
             {"bytes=-11", 206, "start page", "bytes 0-9/10"},
             {"bytes=10-", 416, "", "bytes */10"},
             {"bytes=-0", 416, "", "bytes */10"},
             {"bytes=7-6", 200, "start page", ""},
             {"bytes=0-1,4-5", 200, "start page", ""},
             {"bytes=-", 200, "start page", ""},
             {"pages=1-2", 200, "start page", ""},
         }) {
        const Response response = ask("GET", "/", {{"Range", range}});
        EXPECT_EQ(response.status, status) << range;
        EXPECT_EQ(response.body, body) << range;
        const auto header =
            std::ranges::find(response.headers, "Content-Range", [](auto& h) { return h.first; });
        // A missing header counts as empty, so the rows with status 200 also prove that no
        // Content-Range is sent.
        EXPECT_EQ(header == response.headers.end() ? "" : header->second, content_range) << range;
    }
}

TEST_F(SiteTest, KeepsForeignPagesOut) {
    struct Case {
        std::string method, host, origin;
        int status;
    };
    for (const auto& [method, host, origin, status] : std::vector<Case>{
             {"GET", "localhost:3457", "", 200},
             {"GET", "[::1]:3457", "http://evil.example", 200}, // answered, but its page may not read it
             {"GET", "evil.example", "", 403},
             {"GET", "127.0.0.1.evil.example", "", 403},
             {"POST", "127.0.0.1:3457", "", 201},
             {"POST", "127.0.0.1:3457", "http://localhost:1420", 201},
             {"POST", "127.0.0.1:40123", "http://127.0.0.1:40123", 201}, // our own page on another port
             {"POST", "127.0.0.1:3457", "http://127.0.0.1:8000", 403},
             {"POST", "127.0.0.1:3457", "https://evil.example", 403},
             {"POST", "127.0.0.1:3457", "null", 403},
         }) {
        TextPairs headers{{"Host", host}, {"Content-Type", "application/json"}};
        if (!origin.empty()) headers.emplace_back("Origin", origin);
        const bool post = method == "POST";
        EXPECT_EQ(ask(method, post ? "/api/signs" : "/api/signs/1", headers, R"({"name":"x"})").status,
                  status)
            << method << " " << host << " from " << origin;
    }
    // A WebSocket handshake is a GET, but browsers let the page read from the socket it opens, so
    // a foreign Origin is refused here although a plain GET passes.
    EXPECT_EQ(
        ask("GET", "/api/signs/1", {{"Upgrade", "websocket"}, {"Origin", "http://evil.example"}}).status,
        403);

    // Gives the origin that a preflight answer allows, or an empty string when the header is
    // missing.
    const auto allowed = [&](std::string origin) {
        const Response response = ask("OPTIONS", "/api/signs", {{"Origin", std::move(origin)}});
        for (const auto& [name, value] : response.headers)
            if (name == "Access-Control-Allow-Origin") return value;
        return std::string();
    };
    EXPECT_EQ(allowed("http://localhost:1420"), "http://localhost:1420");
    EXPECT_EQ(allowed("http://evil.example"), "");
}

TEST(ApiErrors, TellTheStoresReasons) {
    using Kind = DbError::Kind;
    // The third and fourth values fill "need" and "have", in that order.
    EXPECT_EQ(ApiError({Kind::InsufficientCoins, "", 120, 35}).message,
              "insufficient coins: need 120, have 35");
    EXPECT_EQ(ApiError({Kind::AlreadyPurchased, "hat", 0, 0, "a1"}).status, 409);
    EXPECT_EQ(ApiError({Kind::AlreadyPurchased, "hat", 0, 0, "a1"}).message,
              "shop item 'hat' is already owned");
    EXPECT_EQ(ApiError({Kind::Sqlite, "disk full"}).status, 500);
    EXPECT_EQ(ApiError({Kind::Sqlite, "disk full"}).message, "sqlite error: disk full");
}

} // namespace
} // namespace zorv

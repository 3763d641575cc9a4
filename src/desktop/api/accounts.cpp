// Who uses this installation, and for whom the program works now.

#include "progress/accounts.hpp"

#include "base/numbers.hpp"
#include "db/repository.hpp"
#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/app/sound_settings.hpp"
#include "live/live_input.hpp"
#include "live/session_slot.hpp"
#include "progress/active_account.hpp"
#include "progress/lessons.hpp"
#include "progress/takes.hpp"

namespace zorv {

namespace {

struct CreateAccountRequest {
    std::string display_name, avatar_id;
};
JSON_RECORD(CreateAccountRequest, KEY(display_name), KEY(avatar_id))

struct UpdateAccountProfileRequest {
    std::optional<std::string> mascot_outfit;
};
JSON_RECORD(UpdateAccountProfileRequest, KEY(mascot_outfit))

struct LoginRequest {
    std::string username, password;
};
JSON_RECORD(LoginRequest, KEY(username), KEY(password))

struct RegisterRequest {
    std::string username, password, display_name, avatar_id;
};
JSON_RECORD(RegisterRequest, KEY(username), KEY(password), KEY(display_name, Dflt), KEY(avatar_id, Dflt))

struct ChangePasswordRequest {
    std::string current_password, new_password;
};
JSON_RECORD(ChangePasswordRequest, KEY(current_password), KEY(new_password))

using AccountAnswer = Result<AccountDto, ApiError>;

ApiError no_account(std::string_view id) { return {404, fmt::format("account '{}' not found", id)}; }

/// The interface has no token to send, so that a password is known to have been given only by the account
/// that it opened.
ApiError needs_password(const Account& account) {
    return {403, fmt::format("account '{}' opens with its password only", account.id)};
}

AccountAnswer make_active(AppState& state, const Account& account) {
    TRY(unlock_open_lessons(state.progress, account.id));
    state.progress.active_account.select(account.id);
    apply_account_settings(state, account.id);
    return account_dto(state.progress, account);
}

Result<Response, ApiError> welcome(AppState& state, const Account& account) {
    TRY(unlock_open_lessons(state.progress, account.id));
    if (state.progress.active_account.select_if_none(account.id))
        apply_account_settings(state, account.id);
    else if (const auto active = state.progress.active_account.id())
        (void)state.progress.store.touch_account(*active); // the next start opens it, not the newer one
    return json_response(account_dto(state.progress, account), 201);
}

AccountAnswer select_account(AppState& state, const std::string& id) {
    const Account account = TRY(require_account(state.progress, id));
    if (!state.progress.active_account.is_open(account)) return fail(needs_password(account));
    return make_active(state, TRY(state.progress.store.touch_account(id)));
}

AccountAnswer update_profile(ProgressState& state, const std::string& id,
                             const std::optional<std::string>& outfit) {
    const auto account = TRY(state.store.get_account(id));
    if (!account) return fail(no_account(id));
    if (outfit)
        TRY(state.store.change_settings(id, [&](AccountSettings& settings) {
            settings.extra_json.make_object().insert_or_assign(std::string(outfit_key), *outfit);
        }));
    return account_dto(state, *account);
}

Result<json::Value, ApiError> delete_account(AppState& state, const std::string& id) {
    const auto account = TRY(state.progress.store.get_account(id));
    if (!account) return fail(no_account(id));
    if (!state.progress.active_account.is_owner_here(*account)) return fail(needs_password(*account));
    const auto song_files = TRY(state.progress.store.delete_account(id));
    if (!song_files) return fail(no_account(id));
    state.progress.active_account.forget(id);
    replace_session(state.live, nullptr, id);
    state.live.input.drop_recording_of(id);
    for (const std::string& song : *song_files) remove_stored_file(state.progress.paths.data_root, song);
    state.progress.takes.forget_account(id);
    return json::Value{{"deleted", true}};
}

AccountAnswer login(AppState& state, const LoginRequest& request) {
    const auto account = state.progress.store.login(request.username, request.password);
    if (!account && account.error().kind == DbError::Kind::Forbidden)
        return fail(ApiError{401, account.error().text});
    const Account& known = TRY(account);
    state.progress.active_account.sign_in(known.id);
    return make_active(state, known);
}

Result<Response, ApiError> register_account(AppState& state, const RegisterRequest& request) {
    const Account created = TRY(state.progress.store.register_account(
        request.username, request.password, request.display_name, request.avatar_id));
    state.progress.active_account.sign_in(created.id);
    return welcome(state, created);
}

} // namespace

void add_account_routes(Router& router, AppState& state) {
    router.get("/api/accounts", [&](const Request&) -> Result<std::vector<AccountDto>, ApiError> {
        std::vector<AccountDto> accounts;
        for (const Account& account : TRY(state.progress.store.list_accounts()))
            accounts.push_back(account_dto(state.progress, account));
        return accounts;
    });
    router.post<CreateAccountRequest>(
        "/api/accounts",
        [&](const Request&, const CreateAccountRequest& wanted) -> Result<Response, ApiError> {
            return welcome(state,
                           TRY(state.progress.store.create_account(wanted.display_name, wanted.avatar_id)));
        });
    router.post("/api/accounts/:id/select",
                [&](const Request& request) { return select_account(state, request.param("id")); });
    router.put<UpdateAccountProfileRequest>(
        "/api/accounts/:id", [&](const Request& request, const UpdateAccountProfileRequest& profile) {
            return update_profile(state.progress, request.param("id"), profile.mascot_outfit);
        });
    router.remove("/api/accounts/:id",
                  [&](const Request& request) { return delete_account(state, request.param("id")); });

    router.post<LoginRequest>("/api/auth/login", [&](const Request&, const LoginRequest& request) {
        return login(state, request);
    });
    router.post<RegisterRequest>("/api/auth/register", [&](const Request&, const RegisterRequest& request) {
        return register_account(state, request);
    });
    router.post<ChangePasswordRequest>(
        "/api/accounts/:id/password",
        [&](const Request& request, const ChangePasswordRequest& change) -> Result<json::Value, ApiError> {
            TRY(state.progress.store.change_password(request.param("id"), change.current_password,
                                                     change.new_password));
            return json::Value{{"ok", true}};
        });

    router.get("/api/accounts/:id/sync-bundle",
               [&](const Request& request) -> Result<AccountSyncBundle, ApiError> {
                   return TRY(state.progress.store.export_account(request.param("id")));
               });
    router.post<AccountSyncBundle>(
        "/api/accounts/:id/sync-bundle",
        [&](const Request& request, const AccountSyncBundle& bundle) -> Result<AccountSyncBundle, ApiError> {
            const std::string& id = request.param("id");
            auto merged = TRY(state.progress.store.import_account(id, bundle, wall_day(now())));
            if (state.progress.active_account.id() == id) apply_account_settings(state, id);
            return merged;
        });
}

} // namespace zorv

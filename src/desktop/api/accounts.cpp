// Who uses this installation, and for whom the program works now.

#include "desktop/api/accounts.hpp"

#include "base/numbers.hpp"
#include "db/repository.hpp"
#include "desktop/api/curriculum.hpp"
#include "desktop/api/parameters.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/app/active_account.hpp"
#include "desktop/app/live_input.hpp"
#include "desktop/app/session_slot.hpp"
#include "desktop/app/sound_settings.hpp"
#include "desktop/app/takes.hpp"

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
    TRY(unlock_open_lessons(state, account.id));
    state.active_account.select(account.id);
    apply_account_settings(state, account.id);
    return account_dto(state, account);
}

Result<Response, ApiError> welcome(AppState& state, const Account& account) {
    TRY(unlock_open_lessons(state, account.id));
    if (state.active_account.select_if_none(account.id))
        apply_account_settings(state, account.id);
    else if (const auto active = state.active_account.id())
        (void)state.store.touch_account(*active); // the next start opens it, not the newer one
    return json_response(account_dto(state, account), 201);
}

AccountAnswer select_account(AppState& state, const std::string& id) {
    const Account account = TRY(require_account(state, id));
    if (!state.active_account.is_open(account)) return fail(needs_password(account));
    return make_active(state, TRY(state.store.touch_account(id)));
}

AccountAnswer update_profile(AppState& state, const std::string& id,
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
    const auto account = TRY(state.store.get_account(id));
    if (!account) return fail(no_account(id));
    if (!state.active_account.is_owner_here(*account)) return fail(needs_password(*account));
    const auto song_files = TRY(state.store.delete_account(id));
    if (!song_files) return fail(no_account(id));
    state.active_account.forget(id);
    replace_session(state, nullptr, id);
    state.input.drop_recording_of(id);
    for (const std::string& song : *song_files) remove_stored_file(state.paths.data_root, song);
    state.takes.forget_account(id);
    return json::Value{{"deleted", true}};
}

AccountAnswer login(AppState& state, const LoginRequest& request) {
    const auto account = state.store.login(request.username, request.password);
    if (!account && account.error().kind == DbError::Kind::Forbidden)
        return fail(ApiError{401, account.error().text});
    const Account& known = TRY(account);
    state.active_account.sign_in(known.id);
    return make_active(state, known);
}

Result<Response, ApiError> register_account(AppState& state, const RegisterRequest& request) {
    const Account created = TRY(state.store.register_account(request.username, request.password,
                                                             request.display_name, request.avatar_id));
    state.active_account.sign_in(created.id);
    return welcome(state, created);
}

} // namespace

AccountDto account_dto(AppState& state, const Account& account) {
    const auto settings = state.store.get_settings(account.id);
    const auto outfit = settings ? settings->extra_json[outfit_key].text() : std::nullopt;
    const auto streak = streak_of(state, account.id);
    return {
        .id = account.id,
        .username = account.username,
        .is_admin = account.is_admin,
        .display_name = account.name,
        .avatar_id = account.avatar_id,
        .mascot_outfit = std::string(outfit.value_or("default")),
        .created_at = answer_text(account.created_at),
        .last_active_at = answer_text(account.last_active_at),
        .xp_total = account.xp,
        .level = account.level,
        .coins = account.coins,
        .current_streak_days = streak ? saturate<i32>(streak->current) : account.current_streak,
        .longest_streak_days = account.longest_streak,
        .last_practice_date = account.last_practice_date,
    };
}

Result<StreakWeek, ApiError> streak_of(AppState& state, const std::string& account_id) {
    const WallDay today = wall_day(now());
    const auto streak = TRY(state.store.streak_for_account(account_id, today));
    const auto settings = state.store.get_settings(account_id);
    const bool child = settings && settings->extra_json["child_profile"].boolean().value_or(false);
    return streak_week(streak, today.day, child);
}

Result<Account, ApiError> require_account(AppState& state, std::string_view id) {
    auto account = TRY(state.store.get_account(id));
    if (!account) return fail(ApiError{404, fmt::format("account '{}'", id)});
    return std::move(*account);
}

void add_account_routes(Router& router, AppState& state) {
    router.get("/api/accounts", [&](const Request&) -> Result<std::vector<AccountDto>, ApiError> {
        std::vector<AccountDto> accounts;
        for (const Account& account : TRY(state.store.list_accounts()))
            accounts.push_back(account_dto(state, account));
        return accounts;
    });
    router.post<CreateAccountRequest>(
        "/api/accounts",
        [&](const Request&, const CreateAccountRequest& wanted) -> Result<Response, ApiError> {
            return welcome(state, TRY(state.store.create_account(wanted.display_name, wanted.avatar_id)));
        });
    router.post("/api/accounts/:id/select",
                [&](const Request& request) { return select_account(state, request.param("id")); });
    router.put<UpdateAccountProfileRequest>(
        "/api/accounts/:id", [&](const Request& request, const UpdateAccountProfileRequest& profile) {
            return update_profile(state, request.param("id"), profile.mascot_outfit);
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
            TRY(state.store.change_password(request.param("id"), change.current_password,
                                            change.new_password));
            return json::Value{{"ok", true}};
        });

    router.get("/api/accounts/:id/sync-bundle",
               [&](const Request& request) -> Result<AccountSyncBundle, ApiError> {
                   return TRY(state.store.export_account(request.param("id")));
               });
    router.post<AccountSyncBundle>(
        "/api/accounts/:id/sync-bundle",
        [&](const Request& request, const AccountSyncBundle& bundle) -> Result<AccountSyncBundle, ApiError> {
            const std::string& id = request.param("id");
            auto merged = TRY(state.store.import_account(id, bundle, wall_day(now())));
            if (state.active_account.id() == id) apply_account_settings(state, id);
            return merged;
        });
}

} // namespace zorv

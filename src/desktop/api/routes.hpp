#pragma once
// All that the program can be asked. One file beside this one for each group of routes.

#include "desktop/app/state.hpp"
#include "desktop/http/router.hpp"

namespace zorv {

template <class State> using AddRoutes = void(Router& router, State& state);

/// They know live playing only.
AddRoutes<LiveState> add_ambient_routes;
AddRoutes<LiveState> add_hardware_routes;
AddRoutes<LiveState> add_session_control_routes;
AddRoutes<LiveState> add_telemetry_routes;

/// They know the learner's record only.
AddRoutes<ProgressState> add_challenge_routes;
AddRoutes<ProgressState> add_competition_routes;
AddRoutes<ProgressState> add_curriculum_routes;
AddRoutes<ProgressState> add_library_routes;
AddRoutes<ProgressState> add_profile_routes;
AddRoutes<ProgressState> add_progress_routes;
AddRoutes<ProgressState> add_shop_routes;
AddRoutes<ProgressState> add_song_import_routes;

/// They bring the two together.
AddRoutes<AppState> add_account_routes;
AddRoutes<AppState> add_freeplay_routes;
AddRoutes<AppState> add_guitar_routes;
AddRoutes<AppState> add_health_routes;
AddRoutes<AppState> add_session_finish_routes;
AddRoutes<AppState> add_session_start_routes;
AddRoutes<AppState> add_settings_routes;

inline Router all_routes(AppState& state) {
    Router router;
    router.after_changes([&state] { state.live.wake_scheduler(); }); // "play" sounds at once
    for (const auto add :
         {add_ambient_routes, add_hardware_routes, add_session_control_routes, add_telemetry_routes})
        add(router, state.live);
    for (const auto add :
         {add_challenge_routes, add_competition_routes, add_curriculum_routes, add_library_routes,
          add_profile_routes, add_progress_routes, add_shop_routes, add_song_import_routes})
        add(router, state.progress);
    for (const auto add : {add_account_routes, add_freeplay_routes, add_guitar_routes, add_health_routes,
                           add_session_finish_routes, add_session_start_routes, add_settings_routes})
        add(router, state);
    return router;
}

} // namespace zorv

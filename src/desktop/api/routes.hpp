#pragma once
// All that the program can be asked. One file beside this one for each group of routes.

#include "desktop/app/state.hpp"
#include "desktop/http/router.hpp"

namespace zorv {

using AddRoutes = void(Router& router, AppState& state);

AddRoutes add_account_routes;
AddRoutes add_ambient_routes;
AddRoutes add_challenge_routes;
AddRoutes add_competition_routes;
AddRoutes add_curriculum_routes;
AddRoutes add_freeplay_routes;
AddRoutes add_guitar_routes;
AddRoutes add_hardware_routes;
AddRoutes add_health_routes;
AddRoutes add_library_routes;
AddRoutes add_profile_routes;
AddRoutes add_progress_routes;
AddRoutes add_session_control_routes;
AddRoutes add_session_finish_routes;
AddRoutes add_session_start_routes;
AddRoutes add_settings_routes;
AddRoutes add_shop_routes;
AddRoutes add_song_import_routes;
AddRoutes add_telemetry_routes;

inline Router all_routes(AppState& state) {
    Router router;
    router.after_changes([&state] { state.wake_scheduler(); }); // "play" sounds at once
    add_account_routes(router, state);
    add_ambient_routes(router, state);
    add_challenge_routes(router, state);
    add_competition_routes(router, state);
    add_curriculum_routes(router, state);
    add_freeplay_routes(router, state);
    add_guitar_routes(router, state);
    add_hardware_routes(router, state);
    add_health_routes(router, state);
    add_library_routes(router, state);
    add_profile_routes(router, state);
    add_progress_routes(router, state);
    add_session_control_routes(router, state);
    add_session_finish_routes(router, state);
    add_session_start_routes(router, state);
    add_settings_routes(router, state);
    add_shop_routes(router, state);
    add_song_import_routes(router, state);
    add_telemetry_routes(router, state);
    return router;
}

} // namespace zorv

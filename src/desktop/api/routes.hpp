#pragma once
// All that the program can be asked. One file beside this one for each group of routes.

#include "desktop/app/state.hpp"
#include "desktop/http/router.hpp"

namespace zorv {

void add_health_routes(Router& router, AppState& state);
void add_telemetry_routes(Router& router, AppState& state);
void add_hardware_routes(Router& router, AppState& state);
void add_freeplay_routes(Router& router, AppState& state);
void add_ambient_routes(Router& router, AppState& state);

inline Router all_routes(AppState& state) {
    Router router;
    for (const auto add : {add_health_routes, add_telemetry_routes, add_hardware_routes, add_freeplay_routes,
                           add_ambient_routes})
        add(router, state);
    return router;
}

} // namespace zorv

// The interface tells which screen it shows, so that the music fits.

#include "desktop/api/routes.hpp"
#include "live/ambient_player.hpp"

namespace zorv {

namespace {

struct AmbientStateRequest {
    std::optional<bool> active;
    std::optional<std::string> scene;
    std::optional<InstrumentKind> instrument;
    std::optional<u32> phase_order;
};
JSON_RECORD(AmbientStateRequest, KEY(active), KEY(scene), KEY(instrument), KEY(phase_order))

/// A screen that has no music is silent.
AmbientScene parse_scene(std::string_view text) {
    const std::string name = lower_ascii(trim(text));
    return name == "title"   ? AmbientScene::Title
           : name == "learn" ? AmbientScene::Learn
                             : AmbientScene::Silent;
}

} // namespace

void add_ambient_routes(Router& router, LiveState& state) {
    router.post<AmbientStateRequest>("/api/ambient/state", [&](const Request&, AmbientStateRequest request) {
        AmbientWish wish{request.active, {}, request.instrument, request.phase_order};
        if (request.scene) wish.scene = parse_scene(*request.scene);
        return state.music.set_scene(wish);
    });
}

} // namespace zorv

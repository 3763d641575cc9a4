/*
 * Reduces a band request to one sustained chord part. It plans the whole band but takes from it
 * only the chords, the keys to avoid and the style's pad instrument, voices all chords in one
 * call, and pairs each voicing with the start and end of its chord.
 */
#include "band/finish.hpp"
#include "band/voicing.hpp"

#include <algorithm>

namespace zorv::band {

namespace {

// A style's pad on an instrument not named here is replaced by warm_pad, which the catalogue must
// hold, because the lookup is dereferenced untested.
constexpr std::string_view pad_instruments[] = {"organ",        "choir",        "strings",
                                                "warm_pad",     "slow_strings", "reed_organ",
                                                "church_organ", "oohs",         "accordion"};

/// That of the style's first pad, if it can hold a chord for long.
const BandInstrument& pad_instrument(const Style& style) {
    for (const Groove& groove : style.grooves)
        for (const Lane& lane : groove)
            if (lane.kind == LaneKind::Pad) {
                const bool holds =
                    std::ranges::find(pad_instruments, lane.instrument->name) != std::end(pad_instruments);
                return holds ? *lane.instrument : *find_instrument("warm_pad");
            }
    return *find_instrument("warm_pad");
}

} // namespace

BandResult<PadPart> render_pad(const BandRequest& request) {
    const BandPlan plan = TRY(plan_band(request));
    const BandInstrument& instrument = pad_instrument(plan.style);
    PadPart pad{.chords = {},
                .hold_ms = 4000,
                .fade_ms = 1500,
                .program = instrument.program,
                .channel = request.channels.front(),
                .volume = volume_at(-4 - reduction_db(request), request)};
    std::vector<VoicingRequest> requests;
    for (std::size_t i = 0; i < plan.chords.size(); ++i)
        requests.push_back({plan.chords[i], Voicing::Open, Register::Mid, instrument, plan.kept_free[i],
                            plan.taken_keys[i]});
    std::vector<std::vector<u8>> chords = voice_chords(requests);
    // The voicings must come back in the order of the requests, as index i also picks the chord's
    // start and end from the plan.
    for (std::size_t i = 0; i < chords.size(); ++i)
        pad.chords.push_back({std::move(chords[i]), plan.chords[i].tick, plan.chord_end(i), 70});
    return pad;
}

} // namespace zorv::band

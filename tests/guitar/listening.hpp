#pragma once
// Somebody plays, and the program listens: with a lesson, or freely.

#include "guitar/analyser.hpp"
#include "guitar/matcher.hpp"
#include "guitar/string_model.hpp"

namespace zorv::test {

/// What the player means to strike and when, and what the lesson expects.
struct PlayedStep {
    f64 at_ms;
    std::vector<u8> expected;
    bool scratched = false;
};

struct Heard {
    MatcherEvent event;
    f64 at_ms;               // when it was known
    std::optional<u64> step; // of the lesson
};

/// Steps appear and are missed as in a lesson that does not wait. Without steps it is free playing.
inline std::vector<Heard> listen(std::span<const f32> samples, InstrumentKind instrument,
                                 const std::vector<PlayedStep>& steps,
                                 Forgiveness forgiveness = Forgiveness::Standard) {
    constexpr f64 early_ms = 170, late_ms = 330;
    GuitarDsp analyser;
    StringMatcher matcher;
    matcher.set_instrument(instrument, default_tuning(instrument));
    matcher.set_forgiveness(forgiveness);
    std::vector<bool> played(steps.size());
    std::vector<Heard> heard;
    for (std::size_t i = 0; i + string_hop <= samples.size(); i += string_hop) {
        const auto& now = analyser.analyse(std::span<const f32, string_hop>(&samples[i], string_hop));
        std::vector<ChordTarget> targets;
        for (u64 k = 0; k < steps.size() && targets.size() < 3 && steps[k].at_ms - early_ms <= now.time_ms;
             ++k)
            if (!played[k] && steps[k].at_ms + late_ms >= now.time_ms)
                targets.push_back({steps[k].at_ms, steps[k].expected, k, steps[k].scratched});
        for (MatcherEvent& event : matcher.evaluate(now, targets)) {
            std::optional<u64> step;
            if (event.kind == MatcherEvent::Kind::target_played)
                step = std::ranges::find(targets, event.notes, &ChordTarget::pitches)->first_index;
            if (step) played[*step] = true;
            heard.push_back({std::move(event), now.time_ms, step});
        }
    }
    return heard;
}
inline std::vector<Heard> listen(const StringSound& sound, const std::vector<Stroke>& strokes, f64 length_ms,
                                 const std::vector<PlayedStep>& steps = {},
                                 Forgiveness forgiveness = Forgiveness::Standard) {
    return listen(StringModel(sound).play(strokes, length_ms), sound.instrument, steps, forgiveness);
}

} // namespace zorv::test

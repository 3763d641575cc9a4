#pragma once
// A session and its conductor, as the program runs them, and somebody who listens.

#include "engine/pieces.hpp"
#include "perform/conductor.hpp"

#include <gtest/gtest.h>
#include <set>

namespace zorv::test {

/// A synthesiser that knows which keys are down.
struct Ears {
    std::multiset<std::pair<int, int>> struck; // channel and pitch
    std::set<std::pair<int, int>> sounding;
    bool sustained = false;

    void hear(const SessionEvents& events) {
        using E = SessionEvent;
        for (const auto& [kind, channel, first, second] : events) {
            if (kind == E::NoteOn) {
                struck.emplace(channel, first);
                EXPECT_TRUE(sounding.emplace(channel, first).second) << "a key that is down already";
            }
            if (kind == E::NoteOff) sounding.erase({channel, first});
            if (kind == E::AllNotesOff) sounding.clear(), sustained = false;
            if (kind == E::Controller && first == 64) sustained = second >= 64;
        }
    }
};

struct Practice {
    Practice(const SongScore& piece, const SessionConfig& config, Performance performance)
        : session(piece, config), conductor(std::move(performance), {}) {
        prepare();
    }
    void rebuild(const SessionConfig& config) {
        session.restart(config);
        prepare();
    }
    /// Returns what sounded.
    SessionEvents advance(f64 ms) {
        if (running) session.advance(ms);
        SessionEvents due;
        conductor.advance(session, ms, running, due);
        ears.hear(due);
        return due;
    }
    void play_awaited() {
        if (!session.waiting()) return;
        for (const bool down : {true, false})
            for (const u8 pitch : session.status().waiting_pitches)
                session.handle_input({session.playhead_ms(), pitch, 80, down});
    }

    PracticeSession session;
    Conductor conductor;
    Ears ears;
    bool running = true;

private:
    void prepare() {
        conductor.set_count_in(session.config().count_in_bars);
        session.extend_duration(conductor.performance().duration_ms);
    }
};

} // namespace zorv::test

// How the program runs and what it is made of, and the request that ends it.

#include "base/text.hpp"
#include "curriculum/song_shelf.hpp"
#include "desktop/api/routes.hpp"
#include "desktop/app/version.hpp"
#include "live/audio/host.hpp"
#include "progress/courses.hpp"

namespace zorv {

namespace {

struct Credit {
    std::string name, license, usage;
};
JSON_RECORD(Credit, KEY(name), KEY(license), KEY(usage))

// clang-format off
const std::vector<Credit> credits = {
    {"Quillomere GM SoundFont", "CC0 / 1st-Party", "Programmatic procedural GM soundbank"},
    {"FluidSynth", "LGPL-2.1-or-later", "Real-time SoundFont 2.01 synthesizer"},
    {"Quillomere", "1st-Party", "Standard MIDI file parser and writer"},
    {"RtMidi", "MIT", "Cross-platform real-time MIDI I/O"},
    {"SDL", "Zlib", "Cross-platform low-latency audio I/O"},
    {"Quillomere", "1st-Party", "Real-time FFT pitch and chord DSP analysis"},
    {"Boost.Lockfree", "BSL-1.0", "Lock-free SPSC ring buffer for audio threads"},
    {"SQLite", "blessing", "Embedded SQLite persistence (bundled)"},
    {"Expat / libzip", "MIT / BSD-3-Clause", "MusicXML and compressed MXL archive parsing"},
    {"Boost.Beast / Boost.Asio", "BSL-1.0 / BSL-1.0", "Local HTTP REST API, WebSocket telemetry, and async runtime"},
    {"GTK / WebKitGTK", "LGPL-2.1-or-later / LGPL-2.1-or-later", "Native desktop windowing and WebView host"},
    {"Interface libraries", "see the interface's folder", "Desktop and web user interface and iconography"},
};
// clang-format on

struct HealthDto {
    std::string app_version{zorv::app_version};
    std::string mode;
    std::string data_root;
    u32 audio_sample_rate = 44100;
    bool audio_output_active{};
    std::string soundfont_loaded;
    u64 piano_lessons_count{}, guitar_lessons_count{}, bass_lessons_count{};
    u64 bundled_songs_count{};
    std::vector<Credit> license_summary = credits;
};
JSON_RECORD(HealthDto, KEY(app_version), KEY(mode), KEY(data_root), KEY(audio_sample_rate),
            KEY(audio_output_active), KEY(soundfont_loaded), KEY(piano_lessons_count),
            KEY(guitar_lessons_count), KEY(bass_lessons_count), KEY(bundled_songs_count),
            KEY(license_summary))

} // namespace

void add_health_routes(Router& router, AppState& state) {
    const auto health = [&](const Request&) {
        HealthDto health;
        health.mode = state.mode;
        health.data_root = lossy_utf8(state.progress.paths.data_root.string());
        health.audio_sample_rate = state.live.audio.sample_rate();
        health.audio_output_active = state.live.audio.is_live();
        health.soundfont_loaded = state.live.audio.soundfont();
        health.piano_lessons_count = state.progress.courses.lesson_count(InstrumentKind::Piano);
        health.guitar_lessons_count = state.progress.courses.lesson_count(InstrumentKind::Guitar);
        health.bass_lessons_count = state.progress.courses.lesson_count(InstrumentKind::Bass);
        health.bundled_songs_count = state.progress.shelf.entries().size();
        return health;
    };
    router.get("/api/health", health);
    router.get("/api/diagnostics", health);

    router.post("/api/app/exit", [&](const Request&) {
        state.shut_down();
        return json::Value{{"ok", true}};
    });
}

} // namespace zorv

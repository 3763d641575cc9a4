/*
 * Turns a piece and its band into a list of timed synthesiser commands and plays that list into
 * stereo samples, either to be saved as a WAV file or to be measured for loudness. The MIDI path
 * makes no sound: it merges the band into a copy of the learner's score and writes that. For the
 * level table, pieces are spread over worker threads, each piece gives one distance between band
 * and learner, and the distances of a style become one correction. Both sound paths need the
 * command list sorted by time, and the synthesiser is reset before each list, so one can serve
 * many pieces.
 */
#include "sound.hpp"

#include "band/catalogue.hpp"
#include "band/render.hpp"
#include "base/numbers.hpp"
#include "base/threads.hpp"
#include "core/finish.hpp"
#include "core/midi_file.hpp"
#include "perform/compose_backing.hpp"
#include "synth/builtin_soundfont.hpp"
#include "synth/soundfont_synth.hpp"

#include <algorithm>
#include <bit>
#include <ebur128.h>
#include <map>
#include <set>

namespace zorv::bandcheck {

namespace {

using namespace band;

constexpr u32 sample_rate = 44'100;
constexpr u8 learner_channel = 0;
// Later notes and controls are left out, so a long piece costs no more rendering than a minute and
// its tail.
constexpr f64 heard_ms = 60'000; // of a piece, to tell its loudness

struct Timed {
    // May be negative: set-up commands stand at -3 to -1 and so sort before a note at 0.
    f64 ms{};
    SynthCommand command;
};

/// All that the synthesiser is told, in time.
std::vector<Timed> commands(const TestPiece& piece, const BandRender& render, bool with_learner) {
    const auto ms = [&](u64 tick) { return piece.score.tempo_map.tick_to_ms(tick); };
    std::vector<Timed> list;
    // Program, volume and pan get times of their own below zero, so they reach the channel in this
    // order and before its first note, whatever else is in the list.
    const auto begin = [&](u8 channel, u8 program, u8 volume, u8 pan) {
        list.push_back({-3, SynthCommand::program_change(channel, program)});
        list.push_back({-2, SynthCommand::control_change(channel, 7, volume)});
        list.push_back({-1, SynthCommand::control_change(channel, 10, pan)});
    };
    const auto note = [&](f64 start, f64 end, u8 channel, u8 key, u8 velocity) {
        list.push_back({start, SynthCommand::note_on(channel, key, velocity)});
        // A note from 1000 to 1500 ms is let go at 1499.99, so if the key is struck again at 1500
        // the sort cannot put the release after the new stroke and silence it.
        list.push_back({end - 0.01, SynthCommand::note_off(channel, key)}); // before the next of this key
    };
    for (const BandChannel& channel : render.channels)
        begin(channel.channel, channel.program, 100, channel.pan);
    // A change at tick 0 lands at 0 ms, after the 100 that was set at -2, and so wins over it.
    for (const VolumeChange& change : render.volume_changes)
        list.push_back({ms(change.tick), SynthCommand::control_change(change.channel, 7, change.volume)});
    for (const BandEvent& event : render.events)
        note(ms(event.tick), ms(event.tick + event.duration), event.channel, event.key, event.velocity);
    // The learner's notes carry milliseconds already, while the band's ticks went through the
    // tempo map of the same score, so both share one clock.
    if (with_learner) {
        begin(learner_channel, piece.program, 100, 64);
        for (const NoteEvent& played : piece.score.notes)
            if (is_played(played))
                note(played.start_ms, played.start_ms + played.duration_ms, learner_channel,
                     played.pitch_midi, played.velocity);
    }
    // Stable, so commands of one moment keep the order in which they were added: a volume change
    // comes before a note that starts with it. The rendering only moves forward and relies on
    // rising times.
    std::ranges::stable_sort(list, {}, &Timed::ms);
    return list;
}

Result<Path, std::string> soundfont() {
    const Path folder = std::filesystem::temp_directory_path() / "bandcheck";
    std::error_code error;
    // With an error code this does not throw; the caller hears only what the next call reports.
    std::filesystem::create_directories(folder, error);
    auto file = ensure_builtin_soundfont(folder);
    if (!file) return fail(file.error().message());
    return *file;
}

/// Left and right in turn, with three seconds for the last notes.
std::vector<f32> sound_of(const std::vector<Timed>& list, SoundFontSynth& synth) {
    std::vector<f32> samples;
    // Takes an absolute time and renders just the frames still lacking, so rounding does not add
    // up over many commands. A command at 10 ms stands at frame 441; one at 10.01 ms gives
    // 441.441, adds no frame and is heard at the same place.
    const auto render_until = [&](f64 ms) {
        const auto frames = saturate<std::size_t>(ms * sample_rate / 1000);
        const std::size_t have = samples.size() / 2;
        if (frames <= have) return;
        samples.resize(2 * frames);
        // Two samples make a frame, so the new part begins at twice the old frame count. The
        // pointer is taken after the resize, which may move the buffer.
        synth.render(samples.data() + 2 * have, static_cast<int>(frames - have));
    };
    // Without this, notes and controls of the piece before would sound on in this one, as the
    // workers of the level table keep one synthesiser for all their pieces.
    synth.handle(SynthCommand::reset());
    for (const auto& [ms, command] : list) {
        render_until(ms);
        synth.handle(command);
    }
    // An empty list still gives three seconds, of silence.
    render_until((list.empty() ? 0 : list.back().ms) + 3000);
    return samples;
}

std::string wav(const std::vector<f32>& samples) {
    std::string data;
    // Copies the bytes as they lie in memory, so the type of the argument decides the width: four
    // bytes for the header's numbers, two for a sample. The assertion below is needed because WAV
    // wants the low byte first.
    const auto put = [&](auto value) { data.append(reinterpret_cast<const char*>(&value), sizeof value); };
    static_assert(std::endian::native == std::endian::little);
    // In bytes, two for each sample of either side: a second of stereo has 88,200 samples and
    // takes 176,400 bytes.
    const u32 size = static_cast<u32>(2 * samples.size());
    data += "RIFF";
    // RIFF counts what follows this number: 4 bytes of WAVE, 24 of the format chunk, 8 of the data
    // chunk's head, then the samples.
    put(36 + size);
    data += "WAVEfmt ";
    // Two 16-bit fields are packed into one number where the format has such pairs, the first in
    // the low half: PCM with two channels, and later 4 bytes a frame with 16 bits a sample.
    // Between them stand the frames and the bytes per second.
    for (const u32 value : {16u, 1u | 2u << 16, sample_rate, 4 * sample_rate, 4u | 16u << 16}) put(value);
    data += "data";
    put(size);
    for (const f32 sample : samples) put(round_to<i16>(sample * 32'767));
    return data;
}

// An empty result means success, as for the public functions that pass it on.
std::optional<std::string> write(const Path& file, const std::string& bytes) {
    const auto written = write_file(file, bytes);
    if (written) return {};
    return fmt::format("{}: {}", file.string(), written.error().message());
}

} // namespace

// Each step hands on its own error text, and the file is not touched until the whole sound is
// ready.
std::optional<std::string> write_wav(const Path& file, const TestPiece& piece, const BandRequest& request) {
    const auto render = render_band(request);
    if (!render) return render.error().text();
    const auto bank = soundfont();
    if (!bank) return bank.error();
    const auto synth = SoundFontSynth::load(*bank, sample_rate);
    if (!synth) return synth.error();
    return write(file, wav(sound_of(commands(piece, *render, true), **synth)));
}

std::optional<std::string> write_midi(const Path& file, const TestPiece& piece, const BandRequest& request) {
    const auto render = render_band(request);
    if (!render) return render.error().text();
    SongScore score = piece.score;
    std::erase_if(score.notes, [](const NoteEvent& note) { return !is_played(note); });
    // One track stays for the learner, at index 0. The band's tracks follow it, so the channel at
    // index 2 of the render gets track 3.
    score.tracks.resize(1);
    score.controls = {ProgramChange{0, 0, learner_channel, piece.program}};
    // The learner's channel is 0, which is the index of the remaining track too, so one value
    // serves for both.
    for (NoteEvent& note : score.notes) note.track_idx = note.channel = learner_channel;
    for (const BandChannel& channel : render->channels) {
        const bool drums = channel.family == ChannelFamily::Drums;
        // The size before the push is the index of the new track. The events below count on that
        // when they add one to their channel index.
        score.tracks.push_back({score.tracks.size(), channel.name, channel.channel, channel.program, drums,
                                Hand::Accompaniment, 0});
        score.controls.push_back(ProgramChange{0, 0, channel.channel, channel.program});
    }
    for (const BandEvent& event : render->events) {
        NoteEvent& note = score.notes.emplace_back();
        note.pitch_midi = event.key;
        note.start_tick = event.tick;
        note.duration_ticks = event.duration;
        note.velocity = event.velocity;
        note.channel = event.channel;
        note.track_idx = event.channel_index + 1u;
        note.hand = Hand::Accompaniment;
    }
    // The band's notes stand behind all of the learner's, whatever their ticks, and have been
    // given no milliseconds. Finishing therefore has to wait until the last one is in.
    finish_score(score);
    const auto bytes = write_midi_bytes(score);
    if (!bytes) return bytes.error().text();
    return write(file, *bytes);
}

namespace {

/// Levels that were settled by ear. They stay.
constexpr std::string_view settled[] = {"anthem", "anthemfull", "bagpipe", "bare", "boogietrain",
                                        "click",  "folkmetal",  "funk",    "jazz", "ragtrio"};
// Distances are negative when the band is quieter. The two limits leave a room 8 dB wide.
constexpr f64 nearest = -5, farthest = -13; // from the learner, in dB
constexpr f64 highest = 4;                  // sparse styles stay sparse

// Judges by the first bar of the first lane that has one. Three beats mean 3/4, two beats of three
// steps each mean 6/8, and anything else, also a style without bars, counts as 4/4.
Metre metre_of(const Style& style) {
    for (const Groove& groove : style.grooves)
        for (const Lane& lane : groove)
            if (!lane.bars.empty()) {
                const PatternBar& bar = lane.bars.front();
                if (bar.size() == 3) return {3, 4};
                if (bar.size() == 2 && std::ranges::all_of(bar, [](auto& beat) { return beat.size() == 3; }))
                    return {6, 8};
                return {4, 4};
            }
    return {4, 4};
}

/// In LUFS, of the learner's tracks or of the band's; none when they are silent.
std::optional<f64> loudness(const Performance& performance, bool of_band, SoundFontSynth& synth) {
    std::vector<Timed> list;
    std::set<u8> channels;
    for (const PerformanceTrack& track : performance.tracks) {
        // The comparison leans on the order of the enumerators: all from Drums on count as band. A
        // new role has to be placed with that in mind.
        const bool is_heard = of_band ? track.role >= TrackRole::Drums : track.role == TrackRole::Player;
        if (!is_heard) continue;
        channels.insert(track.channel);
        if (track.program) list.push_back({-3, SynthCommand::program_change(track.channel, *track.program)});
        list.push_back({-2, SynthCommand::control_change(track.channel, 7, track.gain)});
        list.push_back({-1, SynthCommand::control_change(track.channel, 10, track.pan)});
    }
    for (const PerformanceControl& control : performance.controls)
        if (channels.contains(control.channel))
            list.push_back({control.at_ms, SynthCommand::control_change(control.channel, control.controller,
                                                                        control.value)});
    // Tracks may be many, but the synthesiser knows channels, so each note goes through its track
    // to find one. A note that lasts beyond the minute is released just before its end.
    for (const PerformanceNote& note : performance.notes) {
        const u8 channel = performance.tracks[note.track].channel;
        if (note.start_ms > heard_ms || !channels.contains(channel)) continue;
        list.push_back({note.start_ms, SynthCommand::note_on(channel, note.pitch, note.velocity)});
        list.push_back(
            {std::min(note.end_ms(), heard_ms) - 0.01, SynthCommand::note_off(channel, note.pitch)});
    }
    // Controls were added without a look at their time. A late one would make the rendering run on
    // to it, since the last command decides the length.
    std::erase_if(list, [](const Timed& timed) { return timed.ms > heard_ms; });
    std::ranges::stable_sort(list, {}, &Timed::ms);
    const std::vector<f32> samples = sound_of(list, synth);
    ebur128_state* meter = ebur128_init(2, sample_rate, EBUR128_MODE_I);
    // The meter counts frames, not samples, hence the half.
    ebur128_add_frames_float(meter, samples.data(), samples.size() / 2);
    f64 lufs = 0;
    ebur128_loudness_global(meter, &lufs);
    ebur128_destroy(&meter);
    // libebur128 gives minus infinity when nothing is loud enough to measure. Such a value would
    // spoil every difference and mean made with it.
    if (!std::isfinite(lufs)) return {};
    return lufs;
}

/// Those that the program carries, and for each style that none of them asks for the practice piece.
std::vector<TestPiece> pieces_of_all_styles() {
    std::vector<TestPiece> pieces = carried_pieces();
    std::set<std::string_view> asked;
    for (const TestPiece& piece : pieces) asked.insert(piece.backing.style_id);
    for (const Style& style : catalogue()) {
        if (asked.contains(style.id)) continue;
        TestPiece& piece = pieces.emplace_back(practice_piece(InstrumentKind::Piano, metre_of(style)));
        // The metre has to fit the style's patterns, and the density is the style's own, so the
        // band is measured as it is meant to play.
        piece.backing.style_id = style.id;
        piece.backing.density = style.density;
    }
    return pieces;
}

/// How far the band lies above the learner, in dB.
std::optional<f64> distance(const TestPiece& piece, SoundFontSynth& synth) {
    const auto performance = compose_backing({.score = piece.score, .source = piece.source()});
    if (!performance) return {};
    // The same performance is rendered twice, once for each side. A band at -24 LUFS under a
    // learner at -16 gives -8.
    const auto band = loudness(*performance, true, synth), learner = loudness(*performance, false, synth);
    if (!band || !learner) return {};
    return *band - *learner;
}

/// What brings a band between the nearest and the farthest place that it may have.
f64 shift(const std::vector<f64>& distances) {
    if (distances.empty()) return 0;
    const auto [low, high] = std::ranges::minmax(distances);
    // Too wide a spread cannot fit, so its middle goes to the middle of the room, -9. Distances of
    // -20 and -6 give a shift of 4 and end at -16 and -2.
    if (high - low > nearest - farthest) return (nearest + farthest - low - high) / 2;
    // The smallest move that brings all inside, or 0 if they are there already. With -16 and -10
    // the bounds are 3 and 5, so the shift is 3. The test above keeps the lower bound from passing
    // the upper, which std::clamp requires.
    return std::clamp(0.0, farthest - low, nearest - high);
}

} // namespace

std::string level_table() {
    const auto bank = soundfont();
    if (!bank) return bank.error();
    const std::vector<TestPiece> pieces = pieces_of_all_styles();
    // Sized beforehand, so the workers write to separate elements and need no lock.
    std::vector<std::optional<f64>> distances(pieces.size());
    const std::size_t workers = std::thread::hardware_concurrency();
    parallel_for(workers, [&](std::size_t worker) {
        // A synthesiser changes its state with each command, so each worker loads one of its own.
        const auto synth = SoundFontSynth::load(*bank, sample_rate).value();
        // With four workers, the one numbered 1 takes pieces 1, 5, 9 and so on, and no piece is
        // taken twice.
        for (std::size_t i = worker; i < pieces.size(); i += workers)
            distances[i] = distance(pieces[i], *synth);
    });
    std::map<std::string_view, std::vector<f64>> by_style;
    for (std::size_t i = 0; i < pieces.size(); ++i)
        if (distances[i]) by_style[pieces[i].backing.style_id].push_back(*distances[i]);

    std::string table =
        "# Level correction per style in dB, so that every band sits about 7.5 dB below the player.\n"
        "# Sparse styles are not pushed up by more than 4 dB.\n";
    for (const Style& style : catalogue()) {
        const bool stays = std::ranges::find(settled, style.id) != std::end(settled);
        // The shift adds to the level that the style has now. At 2.0 dB with a shift of 3.5 the
        // cap makes 4.0 of 5.5. A style without a measured piece gets an empty list here, and thus
        // a shift of 0.
        const f64 level =
            stays ? style.level_db : std::min(style.level_db + shift(by_style[style.id]), highest);
        table += fmt::format("{} {:.1f}\n", style.id, level);
    }
    return table;
}

} // namespace zorv::bandcheck

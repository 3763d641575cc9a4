#include "core/finish.hpp"
#include "core/midi_file.hpp"

#include <gmock/gmock.h>

namespace zorv {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

std::string big_endian(std::size_t value, int bytes) {
    std::string text;
    while (bytes-- > 0) text += static_cast<char>(value >> 8 * bytes);
    return text;
}

std::string track(const std::string& events) { return "MTrk" + big_endian(events.size(), 4) + events; }

std::string file(int format, int division, const std::vector<std::string>& tracks) {
    std::string bytes =
        "MThd\0\0\0\6"s + big_endian(format, 2) + big_endian(tracks.size(), 2) + big_endian(division, 2);
    for (const std::string& events : tracks) bytes += track(events);
    return bytes;
}

SongScore read(const std::string& bytes) {
    auto score = read_midi_bytes(bytes, " Fallback ");
    if (score) return *std::move(score);
    ADD_FAILURE() << score.error().text();
    return {};
}

std::string error(const std::string& bytes) {
    const auto score = read_midi_bytes(bytes, "");
    return score ? "none" : score.error().text();
}

struct Note {
    int pitch;
    u64 start, duration;
    bool operator==(const Note&) const = default;
    friend void PrintTo(const Note& note, std::ostream* out) {
        *out << note.pitch << " at " << note.start << " for " << note.duration;
    }
};
std::vector<Note> notes(const SongScore& score) {
    std::vector<Note> list;
    for (const NoteEvent& note : score.notes)
        list.push_back({note.pitch_midi, note.start_tick, note.duration_ticks});
    return list;
}

constexpr char end_of_track[] = "\0\xFF\x2F\0";
const std::string stop(end_of_track, 4);

TEST(MidiReading, TellsWhyAFileIsRefused) {
    EXPECT_EQ(error(""), "MIDI parse error: empty MIDI input");
    EXPECT_THAT(error("RIFF and so on"), HasSubstr("MIDI parse error: invalid midi: "));
    EXPECT_EQ(error(file(2, 0, {stop})), "MIDI parse error: MIDI Format 2 (sequential) is not supported");
    EXPECT_EQ(error(file(1, 0xE728, {stop})),
              "MIDI parse error: SMPTE timecode MIDI timing is not supported");
    EXPECT_EQ(error(file(1, 0, {stop})), "MIDI parse error: MIDI header has zero ticks per quarter note");
    EXPECT_EQ(error(file(1, 96, {})), "MIDI parse error: MIDI file contains no tracks");
    for (const std::string& events : {"\0\x90\x3C"s, "\0\x3C\x40"s, "\0\x90\x3C\x90"s,
                                      "\xFF\xFF\xFF\xFF\xFF"s, "\0\xF5"s, "\0\xFF\x01\x70song"s})
        EXPECT_THAT(error(file(0, 96, {events})), HasSubstr("MIDI parse error: malformed midi: track 1"));
    const std::string whole = file(0, 96, {"\0\x90\x3C\x40\x60\x3C\0"s});
    EXPECT_THAT(error(whole.substr(0, whole.size() - 3)), HasSubstr("cut off"));
}

TEST(MidiReading, RefusesAFewBytesThatClaimHundredsOfMillionsOfBars) {
    const std::string far = "\xFF\xFF\xFF\x7F"s;
    EXPECT_EQ(error(file(0, 1, {"\0\x90\x3C\x40"s + far + "\x3C\0"s})),
              "MIDI parse error: the piece has too many bars");
}

TEST(MidiReading, PairsNotesFirstInFirstOut) {
    // Struck at 0 and 10, released at 20 and 30 (once by velocity 0); 64 has no length, 67 is never released.
    const SongScore score = read(file(0, 480,
                                      {"\0\x90\x3C\x40\x0A\x3C\x50\x0A\x80\x3C\x40\x0A\x90\x3C\0"
                                       "\0\x40\x40\0\x40\0\0\x43\x40\x05\x40\0"s +
                                       stop}));
    EXPECT_THAT(notes(score),
                ElementsAre(Note{60, 0, 20}, Note{60, 10, 20}, Note{64, 30, 0}, Note{67, 30, 5}));
    EXPECT_EQ(score.notes[1].velocity, 0x50);
    EXPECT_EQ(score.notes[1].id, 1u);
    EXPECT_EQ(score.notes[1].hand, Hand::Unassigned);
}

TEST(MidiReading, ToleratesWhatOtherProgramsWrite) {
    // A wrong track count, an own chunk, aftertouch, a meta event within running status, no end of track.
    std::string bytes = file(1, 96, {}) + "XFIH\0\0\0\3abc"s +
                        track("\0\xD0\x40\0\x90\x3C\x40\x60\xFF\x01\x01x\0\x3C\0"s) + "left over"s;
    EXPECT_THAT(notes(read(bytes)), ElementsAre(Note{60, 0, 96}));
}

TEST(MidiReading, NamesPieceAndTracks) {
    const std::string conductor =
        "\0\xFF\x03\x08 Prelude\0\xFF\x51\x03\x0F\x42\x40\0\xFF\x58\x04\x03\x02\x18\x08"
        "\0\xFF\x59\x02\xFD\x01"s;
    const std::string latin1 = "\0\xFF\x03\x05"
                               "Fl\xF6te\0\x91\x3C\x40\x60\x3C\0"s;
    const std::string drums = "\0\x99\x24\x40\x60\x24\0"s;
    const SongScore score = read(file(1, 96, {conductor + stop, latin1 + stop, drums + stop}));
    EXPECT_EQ(score.title, "Prelude");
    EXPECT_EQ(score.tempo_map.tempos, (std::vector<TempoEvent>{{0, 1'000'000, 0}}));
    EXPECT_EQ(score.tempo_map.time_sigs, (std::vector<TimeSigEvent>{{0, 3, 4}}));
    EXPECT_EQ(score.tempo_map.key_sigs, (std::vector<KeySigEvent>{{0, -3, true}}));
    EXPECT_THAT(score.tracks, ElementsAre(TrackInfo{0, "Flöte", 1, 0, false, Hand::Unassigned, 1},
                                          TrackInfo{1, "Track 2", 9, 0, true, Hand::Accompaniment, 1}));
    EXPECT_EQ(score.notes[1].hand, Hand::Accompaniment);

    // A part's own name is not the piece's, and "Track 1" is nobody's.
    EXPECT_EQ(read(file(1, 96, {latin1 + stop, drums + stop})).title, "Fallback");
    EXPECT_EQ(read(file(1, 96, {latin1 + stop})).title, "Flöte");
    EXPECT_EQ(read(file(1, 96, {"\0\xFF\x03\x07Track 1"s + stop, drums + stop})).title, "Fallback");

    const SongScore empty = read(file(1, 96, {stop}));
    EXPECT_EQ(empty.title, "Fallback");
    EXPECT_EQ(empty.duration_ms, 0);
    EXPECT_TRUE(empty.measures.empty());
    EXPECT_EQ(empty.difficulty, DifficultyProfile{});
}

TEST(MidiReading, MakesATrackOfEachChannelWhereTheBandIsInOne) {
    const std::string band = "\0\xFF\x03\x06"
                             "Boogie\0\xC0\x19\0\xC1\x21\0\x91\x28\x40\0\x90\x3C\x40\0\x99\x24\x40"
                             "\x60\x24\0\0\x80\x3C\0\0\x81\x28\0"s;
    const SongScore score = read(file(0, 96, {band + stop}));
    EXPECT_EQ(score.title, "Boogie");
    EXPECT_THAT(score.tracks, ElementsAre(TrackInfo{0, "Track 1", 0, 25, false, Hand::Unassigned, 1},
                                          TrackInfo{1, "Track 2", 1, 33, false, Hand::Unassigned, 1},
                                          TrackInfo{2, "Track 3", 9, 0, true, Hand::Accompaniment, 1}));
    EXPECT_EQ(score.notes[1].channel, 1);
    // In format 1 they belong together. The program is that of the channel that plays, wherever it is set.
    const SongScore setup =
        read(file(1, 96, {"\0\xC0\x19\0\xC1\x21"s + stop, "\0\xC2\x05\0\x91\x28\x40\x60\x28\0"s + stop}));
    EXPECT_EQ(setup.tracks.at(1).program, 33);
}

TEST(MidiReading, GivesLyricsToTheNotesTheyStandAt) {
    const std::string events = "\0\xFF\x05\x02la\0\x90\x3C\x40\x10\xFF\x05\x04lost\x10\xFF\x05\x03 li\0\x3C\0"
                               "\0\x3E\x40\0\x40\x40\x20\x3E\0\0\x40\0"s;
    const SongScore score = read(file(0, 96, {events + stop}));
    EXPECT_EQ(score.notes[0].lyric, "la");
    EXPECT_EQ(score.notes[1].lyric, "li");
    EXPECT_EQ(score.notes[2].lyric, std::nullopt);
}

TEST(MidiReading, FindsTheInstrumentFromThePrograms) {
    const auto instrument = [](std::vector<int> programs) {
        std::vector<std::string> tracks;
        for (const int program : programs)
            tracks.push_back("\0\xC0"s + static_cast<char>(program) + "\0\x90\x3C\x40\x60\x3C\0"s + stop);
        return read(file(1, 96, tracks)).instrument;
    };
    EXPECT_EQ(instrument({25, 0}), InstrumentKind::Guitar);
    EXPECT_EQ(instrument({33, 34}), InstrumentKind::Bass);
    EXPECT_EQ(instrument({25, 33}), InstrumentKind::Piano);
    EXPECT_EQ(instrument({0}), InstrumentKind::Piano);
    EXPECT_EQ(read(file(0, 96, {"\0\x99\x24\x40"s})).instrument, InstrumentKind::Piano);
}

SongScore sample() {
    SongScore score{.title = "Waltz", .ppqn = 480};
    score.tempo_map = make_tempo_map(480, {{0, 400'000, 0}, {960, 600'000, 0}}, {{0, 3, 4}}, {{0, -1, true}});
    score.tracks = {{.index = 0, .name = "Lead", .channel = 0, .program = 33},
                    {.index = 1,
                     .name = "Drums",
                     .channel = 9,
                     .is_percussion = true,
                     .default_hand = Hand::Accompaniment}};
    const auto add = [&](u64 track, u8 pitch, u64 start, u64 duration, u8 velocity = 80) {
        score.notes.push_back({.pitch_midi = pitch,
                               .start_tick = start,
                               .duration_ticks = duration,
                               .velocity = velocity,
                               .channel = score.tracks[track].channel,
                               .track_idx = track,
                               .hand = score.tracks[track].default_hand});
        ++score.tracks[track].note_count;
    };
    add(0, 40, 0, 480);
    add(0, 40, 480, 480); // struck again just as it ends
    add(0, 45, 960, 0);
    add(1, 36, 0, 120, 127);
    score.controls = {ProgramChange{0, 0, 0, 33}, SustainPedal{240, 0, 0, 127, true},
                      SustainPedal{960, 0, 0, 0, false}};
    score.instrument = InstrumentKind::Bass;
    score.tuning = default_tuning(InstrumentKind::Bass);
    finish_score(score, ScoreEnd::LastNoteOrControl);
    return score;
}

TEST(MidiWriting, ReadsBackAsTheSameScore) {
    const SongScore score = sample();
    const auto bytes = write_midi_bytes(score);
    ASSERT_TRUE(bytes);
    EXPECT_EQ(read(*bytes), score);
}

// Players are sensitive to the order at one tick, and to the running status after a meta event.
TEST(MidiWriting, PutsEventsInPlayingOrder) {
    SongScore score = sample();
    std::erase_if(score.notes, [](const NoteEvent& note) { return note.track_idx == 1; });
    score.notes[0].velocity = 0;
    score.tracks.resize(1);
    const std::string bytes = *write_midi_bytes(score);
    EXPECT_THAT(bytes, HasSubstr("\0\xFF\x03\x05Waltz\0\xFF\x51\x03\x06\x1A\x80\0\xFF\x58\x04\x03\x02\x18\x08"
                                 "\0\xFF\x59\x02\xFF\x01"s));
    EXPECT_THAT(bytes, HasSubstr("\0\xFF\x03\x04Lead\0\xC0\x21\0\x90\x28\x01\x81\x70\xB0\x40\x7F"
                                 "\x81\x70\x80\x28\0\0\x90\x28\x50\x83\x60\x80\x28\0\0\xB0\x40\0"
                                 "\0\x90\x2D\x50\0\x80\x2D\0\0\xFF\x2F\0"s));
}

TEST(MidiWriting, GivesStrayNotesATrackAndRefusesImpossibleResolutions) {
    SongScore score{.ppqn = 32767};
    score.notes = {{.pitch_midi = 60, .duration_ticks = 10, .velocity = 1, .track_idx = 4}};
    EXPECT_THAT(*write_midi_bytes(score), HasSubstr("Track 5"));
    score.ppqn = 0;
    EXPECT_EQ(write_midi_bytes(score).error().text(), "MIDI encode error: invalid PPQN 0 for SMF encoding");
}

} // namespace
} // namespace zorv

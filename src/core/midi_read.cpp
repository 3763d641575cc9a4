/*
 * Reads a Standard MIDI File into a score. read_midi_bytes checks the header, walks through the
 * chunks and gives each track to a TrackReader of its own, which pairs strikes with releases and
 * adds notes, controls, tempo changes and tracks straight to the shared score. Bytes reads the
 * events and remembers the first fault, so that a damaged track ends the whole import with a
 * message. Notes are added in the order they end, with ticks alone; finish_imported_score sorts
 * them and works out the clock times.
 */
#include "core/midi_file.hpp"

#include "base/platform.hpp"
#include "base/text.hpp"
#include "core/finish.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>

namespace zorv {
namespace {

/// For all notes that so many bytes can hold. A large file would else spend most of its time on fresh memory.
template <class Note> void reserve_notes(std::vector<Note>& notes, std::size_t bytes) {
    // With running status either one takes three bytes: a delta time, a key and a velocity. So 600
    // bytes reserve room for 100 notes.
    constexpr std::size_t shortest = 6; // to strike and to release it
    notes.reserve(bytes / shortest);
    platform::use_large_pages(notes.data(), notes.capacity() * sizeof(Note));
}

/// The bytes of a chunk. What goes wrong is remembered and ends it; reads then give 0.
class Bytes {
public:
    explicit Bytes(std::string_view bytes) : rest_(bytes) {}

    bool done() const { return rest_.empty(); }
    std::size_t size() const { return rest_.size(); }
    const char* fault() const { return fault_; }
    void fail(const char* fault) {
        // The first fault is the cause and is kept. Dropping the rest makes done() true, which
        // ends the loop that reads events.
        if (!fault_) fault_ = fault;
        rest_ = {};
    }

    std::string_view take(std::size_t count) {
        if (count > rest_.size()) {
            fail("an event is cut off");
            return {};
        }
        const std::string_view taken = rest_.substr(0, count);
        rest_.remove_prefix(count);
        return taken;
    }

    // Looking past the end is no fault, unlike reading there.
    u8 peek() const { return done() ? 0 : static_cast<u8>(rest_.front()); }
    u8 byte() {
        const std::string_view taken = take(1);
        return taken.empty() ? 0 : static_cast<u8>(taken.front());
    }

    /// Seven bits a byte, the last one without the high bit.
    u32 length() {
        // The bytes 0x81 0x48 give 1 * 128 + 72 = 200. If the bytes run out, byte() records the
        // fault and its 0 ends the number.
        u32 value = 0;
        for (int i = 0; i < 4; ++i) {
            const u8 next = byte();
            value = value << 7 | (next & 0x7F);
            if (next < 0x80) return value;
        }
        fail("a number is longer than four bytes");
        return 0;
    }

private:
    std::string_view rest_;
    const char* fault_ = nullptr;
};

// For at most four bytes; of more, the first would be shifted out. 07 A1 20 gives 500000.
u32 big_endian(std::string_view bytes) {
    u32 value = 0;
    for (const char byte : bytes) value = value << 8 | static_cast<u8>(byte);
    return value;
}

/// Text of an age that did not name its encoding: what isn't UTF-8 is taken as Windows-1252.
std::string legacy_text(std::string_view bytes) {
    // Where Windows-1252 differs from Latin-1; what it leaves open is kept as the control character.
    static constexpr char32_t from_0x80[32] = {
        0x20AC, 0x81,   0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
        0x2039, 0x0152, 0x8D,   0x017D, 0x8F,   0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
        0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D,   0x017E, 0x0178};
    // The text is judged as a whole: one invalid sequence and all its bytes are taken one by one.
    if (is_utf8(bytes)) return std::string(bytes);
    std::string text;
    for (const char byte : bytes) {
        const u8 code = static_cast<u8>(byte);
        append_char(text, code >= 0x80 && code < 0xA0 ? from_0x80[code - 0x80] : code);
    }
    return text;
}

std::string clean_text(std::string_view bytes) { return std::string(trim(legacy_text(bytes))); }

struct Held {
    // The two ends of a queue that runs through Struck::next. A `first` of 0 means that nothing is
    // held, and `last` then has no meaning.
    u32 first = 0, last = 0; // places in TrackReader::struck_, from 1
};

using Programs = std::array<std::optional<u8>, 16>; // by channel, the first one given to it

/// What the tracks of a file share.
struct File {
    bool is_one_track{};               // format 0: the whole band in one
    std::array<Held, 16 * 128> held{}; // by channel and key; nothing is held between two tracks
    Programs programs{};
};

// Reads one track and is then done with. What lies in the score from first_note_ and
// first_control_ on is this track's; the notes get their track index in finish(), when it is known
// which channels were played.
class TrackReader {
public:
    TrackReader(SongScore& score, File& file)
        : score_(score), file_(file), first_note_(score.notes.size()), first_control_(score.controls.size()) {
    }

    void read(Bytes& events) {
        reserve_notes(struck_, events.size());
        u8 status = 0;
        while (!events.done()) {
            // Events carry the time since the one before, so the tick is a running sum.
            tick_ += events.length();
            // Some programs go on with the running status after a meta event, so it is kept.
            if (events.peek() >= 0xF0) {
                // False stands for the end of the track as well as for a fault; the test after the
                // loop tells them apart. A track that just runs out of bytes is finished too.
                if (!read_other(events)) break;
                continue;
            }
            // A data byte here means that the last status goes on, and it is left unread for `a`.
            if (events.peek() >= 0x80) status = events.byte();
            if (status == 0) return events.fail("an event has no status");
            const u8 a = events.byte();
            // Program changes and channel pressure have a single data byte. Reading a second would
            // take the next event's delta time.
            const u8 b = status >> 4 == 0xC || status >> 4 == 0xD ? 0 : events.byte();
            // The high bit of either byte shows in the combined value.
            if ((a | b) >= 0x80) return events.fail("a status byte stands in place of data");
            // A cut-off event reads as zeros, which must not become a message.
            if (!events.fault()) read_message(status, a, b);
        }
        if (!events.fault()) finish();
    }

    const std::string& name() const { return name_; }

private:
    struct Struck {
        u64 tick;
        u32 next; // struck later on the same key, if it is still held then; 0 for none
        u8 channel, key, velocity;
        bool released;
    };
    struct Lyric {
        u64 tick;
        std::string text;
    };

    void read_message(u8 status, u8 a, u8 b) {
        const u8 channel = status & 0xF;
        switch (status >> 4) {
        case 0x8: release(channel, a); break;
        case 0x9:
            // A strike with velocity 0 is the usual way to write a release under running status.
            if (b > 0)
                strike(channel, a, b);
            else
                release(channel, a);
            break;
        case 0xB:
            // The pedal counts as down from 64 up. The clock time is filled in by number_and_time.
            if (a == 64) score_.controls.push_back(SustainPedal{tick_, 0, channel, b, b >= 64});
            break;
        case 0xC:
            score_.controls.push_back(ProgramChange{tick_, 0, channel, a});
            // Later changes stay in the controls but don't alter the program by which a track is
            // known.
            for (Programs* programs : {&programs_, &file_.programs})
                if (auto& first = (*programs)[channel]; !first) first = a;
            break;
        }
    }

    /// A meta or system-exclusive event; false at the end of the track.
    bool read_other(Bytes& events) {
        const u8 status = events.byte();
        if (status != 0xFF && status != 0xF0 && status != 0xF7) {
            events.fail("an event has an unknown status");
            return false;
        }
        // System-exclusive data has no type byte. It gets one that none of the tests below looks
        // for, so it is read over.
        const u8 type = status == 0xFF ? events.byte() : 0x7F;
        const std::string_view data = events.take(events.length());
        // Whatever follows the end event in the chunk is left unread.
        if (type == 0x2F || events.fault()) return false;

        TempoMap& map = score_.tempo_map;
        if (type == 0x03 && name_.empty()) name_ = clean_text(data);
        if (type == 0x05)
            if (std::string text = clean_text(data); !text.empty())
                lyrics_.push_back({tick_, std::move(text)});
        // Three bytes of microseconds per quarter note: 500000 is 120 beats a minute.
        if (type == 0x51 && data.size() >= 3) map.tempos.push_back({tick_, big_endian(data.substr(0, 3)), 0});
        if (type == 0x58 && data.size() >= 2) {
            const u8 numerator = static_cast<u8>(data[0]), power = static_cast<u8>(data[1]);
            // The denominator is written as a power of two: 6 and 3 mean 6/8. From 8 on the result
            // would not fit a u8, and 4 is taken instead.
            const u8 denominator = power < 8 ? 1 << power : 4;
            map.time_sigs.push_back({tick_, std::max<u8>(numerator, 1), denominator});
        }
        // The first byte is signed, sharps above zero and flats below; the second tells minor from
        // major.
        if (type == 0x59 && data.size() >= 2)
            map.key_sigs.push_back({tick_, static_cast<i8>(data[0]), data[1] != 0});
        return true;
    }

    void strike(u8 channel, u8 key, u8 velocity) {
        ++strikes_[channel];
        struck_.push_back({tick_, 0, channel, key, velocity, false});
        Held& held = file_.held[channel << 7 | key];
        // Taken after the push, so places count from 1 and 0 is free to mean none.
        const u32 place = static_cast<u32>(struck_.size());
        if (held.first == 0)
            held.first = place;
        else
            struck_[held.last - 1].next = place;
        held.last = place;
    }

    /// Of several strikes of one key the oldest ends first.
    void release(u8 channel, u8 key) {
        // Strikes at 0 and 100 with releases at 150 and 300 give notes from 0 to 150 and from 100
        // to 300. A release with nothing held is ignored.
        Held& held = file_.held[channel << 7 | key];
        if (held.first == 0) return;
        Struck& note = struck_[held.first - 1];
        held.first = note.next;
        add_note(note, tick_);
    }

    void add_note(Struck& struck, u64 end) {
        struck.released = true;
        NoteEvent note{.pitch_midi = struck.key,
                       .start_tick = struck.tick,
                       .duration_ticks = end - struck.tick,
                       .velocity = struck.velocity,
                       .channel = struck.channel,
                       .hand = struck.channel == percussion_channel ? Hand::Accompaniment : Hand::Unassigned};
        while (next_lyric_ < lyrics_.size() && lyrics_[next_lyric_].tick < struck.tick) ++next_lyric_;
        // The text is moved out and the place goes on, so a single syllable under a chord goes to
        // one of its notes.
        if (next_lyric_ < lyrics_.size() && lyrics_[next_lyric_].tick == struck.tick)
            note.lyric = std::move(lyrics_[next_lyric_++].text);
        score_.notes.push_back(std::move(note));
    }

    void finish() {
        for (Struck& note : struck_) {
            if (note.released) continue;
            // A key that is never released sounds until the track ends, but for at least one tick:
            // struck at 960 in a track that ends at 960, it ends at 961.
            add_note(note, std::max(tick_, note.tick + 1));
            // The places refer to this reader's struck_, so the next track must find the table
            // empty.
            file_.held[note.channel << 7 | note.key] = {};
        }

        const bool has_notes = score_.notes.size() > first_note_;
        // A track that brings only tempo, bars or text, such as a conductor track, doesn't become
        // a part.
        if (!has_notes && score_.controls.size() == first_control_) return;

        std::array<u64, 16> track_of{}; // by channel
        // Counts the channels that were struck at all. Each of them becomes a part, while channels
        // without strikes stay at 0, which no note looks up.
        if (file_.is_one_track && std::ranges::count_if(strikes_, std::identity{}) > 1) {
            for (u8 channel = 0; channel < 16; ++channel)
                if (strikes_[channel] > 0)
                    track_of[channel] = add_track(channel, ""); // the name is the piece's
        } else {
            // Here all channels share one part. Without notes there is at least one control, or
            // the function would have returned above.
            const u8 channel = has_notes ? busiest_channel() : score_.controls[first_control_].channel();
            track_of.fill(add_track(channel, name_));
        }
        for (std::size_t i = first_note_; i < score_.notes.size(); ++i) {
            NoteEvent& note = score_.notes[i];
            note.track_idx = track_of[note.channel];
            ++score_.tracks[note.track_idx].note_count;
        }
    }

    u8 busiest_channel() const {
        u8 busiest = 0;
        // On a tie the higher channel wins. This also moves on from channel 0 when it has no
        // strikes.
        for (u8 channel = 1; channel < 16; ++channel)
            if (strikes_[channel] >= strikes_[busiest]) busiest = channel;
        return busiest;
    }

    u64 add_track(u8 channel, std::string_view name) {
        const u64 index = score_.tracks.size();
        const bool drums = channel == percussion_channel;
        // Many files set up all channels in their first track.
        const std::optional<u8> program = programs_[channel] ? programs_[channel] : file_.programs[channel];
        score_.tracks.push_back(
            {.index = index,
             .name = name.empty() ? fmt::format("Track {}", index + 1) : std::string(name),
             .channel = channel,
             .program = program.value_or(0),
             .is_percussion = drums,
             .default_hand = drums ? Hand::Accompaniment : Hand::Unassigned});
        return index;
    }

    SongScore& score_;
    File& file_;
    const std::size_t first_note_, first_control_;
    u64 tick_ = 0;
    std::string name_;
    Programs programs_{};
    std::array<u32, 16> strikes_{}; // by channel
    std::vector<Struck> struck_;
    std::vector<Lyric> lyrics_;
    std::size_t next_lyric_ = 0;
};

// Program 0 also stands for tracks that named none, so it doesn't speak against a guitar: 25 and 0
// make a guitar piece. 25 and 33, a guitar with a bass, make a piano piece, and so does a file
// with nothing but drums.
InstrumentKind instrument_of(const std::vector<TrackInfo>& tracks) {
    std::size_t pitched = 0, piano = 0, guitar = 0, bass = 0;
    for (const TrackInfo& track : tracks) {
        if (track.is_percussion) continue;
        ++pitched;
        piano += track.program == 0;
        guitar += track.program / 8 == 3;
        bass += track.program / 8 == 4;
    }
    if (guitar > 0 && guitar + piano == pitched) return InstrumentKind::Guitar;
    if (bass > 0 && bass == pitched) return InstrumentKind::Bass;
    return InstrumentKind::Piano;
}

auto midi_error(std::string message) { return fail(ScoreError{ScoreError::MidiParse, std::move(message)}); }

} // namespace

Result<SongScore, ScoreError> read_midi_bytes(std::string_view bytes, std::string_view fallback_title) {
    if (bytes.empty()) return midi_error("empty MIDI input");
    // The size is tested before the header's length is read, as substr throws when it starts past
    // the end.
    if (!bytes.starts_with("MThd") || bytes.size() < 14 || big_endian(bytes.substr(4, 4)) < 6)
        return midi_error("invalid midi: the file does not begin with a MIDI header");
    const u32 header = big_endian(bytes.substr(4, 4));
    const u32 format = big_endian(bytes.substr(8, 2)), division = big_endian(bytes.substr(12, 2));

    SongScore score;
    reserve_notes(score.notes, bytes.size());
    File file{.is_one_track = format == 0};
    std::size_t tracks = 0;
    bool names_one_part = false; // the first track: its name is that part's, not the piece's
    // Other programs count their tracks wrongly and add chunks of their own.
    for (std::string_view rest = bytes.substr(std::min<std::size_t>(8 + u64{header}, bytes.size()));
         rest.size() >= 8;) {
        const u32 size = big_endian(rest.substr(4, 4));
        // Gives fewer bytes than asked for if the file ends early. For a track that is an error; a
        // foreign chunk is just skipped.
        const std::string_view chunk = rest.substr(8, size);
        if (rest.starts_with("MTrk")) {
            ++tracks;
            if (chunk.size() < size)
                return midi_error(fmt::format("malformed midi: track {} is cut off", tracks));
            Bytes events(chunk);
            TrackReader track(score, file);
            track.read(events);
            if (events.fault())
                return midi_error(fmt::format("malformed midi: track {}: {}", tracks, events.fault()));
            // Later tracks name their own parts; the first may name the piece.
            if (tracks == 1) {
                score.title = track.name();
                names_one_part = !score.notes.empty();
            }
        }
        // By the bytes that are there, not by the size the chunk claims, which may be more than is
        // left.
        rest.remove_prefix(8 + chunk.size());
    }
    if (format == 2) return midi_error("MIDI Format 2 (sequential) is not supported");
    // The high bit marks time in frames instead of ticks per quarter note.
    if (division & 0x8000) return midi_error("SMPTE timecode MIDI timing is not supported");
    if (division == 0) return midi_error("MIDI header has zero ticks per quarter note");
    if (tracks == 0) return midi_error("MIDI file contains no tracks");

    // An empty title lets finish_imported_score take the fallback. In a file with a single track
    // the name stays, even if that track has notes.
    if ((names_one_part && tracks > 1) || equal_ignoring_case(score.title, "Track 1")) score.title.clear();
    score.ppqn = static_cast<u16>(division);
    score.instrument = instrument_of(score.tracks);
    if (!finish_imported_score(score, fallback_title, ScoreEnd::LastNoteOrControl))
        return midi_error("the piece has too many bars");
    return score;
}

} // namespace zorv

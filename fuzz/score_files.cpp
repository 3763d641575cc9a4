// Whatever a score file holds, it is refused or becomes a score that every later step can take.

#include "base/json/json.hpp"
#include "core/hands.hpp"
#include "core/midi_file.hpp"
#include "core/musicxml.hpp"
#include "core/parts.hpp"

#include <cstdlib>

using namespace zorv;

namespace {

// Aborting is what the fuzzer records as a failure, and unlike `assert` it stays in builds with
// NDEBUG.
void require(bool holds) {
    if (!holds) std::abort();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    auto score = READ({reinterpret_cast<const char*>(data), size}, "title");
    if (!score || score->measures.size() > 100) return 0; // longer ones only take longer

    // Nothing may be lost on the way through JSON, whereas the MIDI file below only has to keep
    // the number of notes.
    const auto copy = json::parse<SongScore>(json::compact(*score));
    require(copy && *copy == *score);

    const auto file = write_midi_bytes(*score);
    require(file.has_value());
    const auto played = read_midi_bytes(*file, "");
    require(played && played->notes.size() == score->notes.size());

    for (const InstrumentKind instrument : all_instruments)
        for (const u64 track : choose_parts(*score, instrument)) require(track < score->tracks.size());
    // This may change the score, so it follows the comparisons with it. The pointers below are
    // into `score->notes`, which must not grow while they are in use.
    apply_hand_config(*score, {});
    std::vector<const NoteEvent*> notes;
    for (const NoteEvent& note : score->notes) notes.push_back(&note);
    assign_string_frets(*score, tuning_for(*score, notes, InstrumentKind::Guitar));
    // A score without notes need not be readable again as MusicXML.
    require(read_musicxml_str(write_musicxml_str(*score), "").has_value() || score->notes.empty());
    return 0;
}

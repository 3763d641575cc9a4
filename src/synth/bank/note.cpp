/*
 * Turns a described note into a zone whose sound is rendered later, when the bank is written.
 */
#include "synth/bank/note.hpp"

#include "synth/bank/level.hpp"

namespace zorv::bank {

static Sample record(const Note& note) {
    Wave wave = render(note.recipe, note.drive);
    // Comes before finish, which has to measure the level that the amplifier leaves.
    if (note.amplifier) note.amplifier(wave);
    return finish(std::move(wave), note.recipe.sample_rate, note.recipe.fade_db_s, note.level_db);
}

Zone make_zone(Note note, int key) {
    Playback playback = note.playback;
    if (note.recipe.fade_db_s > 0) { // the player lets it die away
        // A fade of 22 dB per second gives 3.64 s.
        playback.decay_s = static_cast<f32>(80.13 / note.recipe.fade_db_s);
        playback.sustain_db = 100;
    }
    // Copied before the closure takes the note over.
    std::string name = note.name;
    auto render = [note = std::move(note)] { return record(note); };
    return {std::make_shared<Sound>(std::move(name), static_cast<u8>(key), std::move(render)), playback};
}

} // namespace zorv::bank

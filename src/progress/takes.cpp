/*
 * Keeps free-play takes in memory, backed by a takes.json in each account's folder, and turns a
 * take into a playable score. The constructor loads the folders; after that list() and find()
 * answer from memory alone. add() completes a take, merges it and calls save(), which merges the
 * file's content again before rewriting it. An account stays in unsaved_ until a write succeeds or
 * the account is forgotten. The public methods take the mutex; merge() and save() don't, so their
 * caller must hold it once the object is shared.
 */
#include "progress/takes.hpp"

#include "base/log.hpp"
#include "base/numbers.hpp"
#include "base/platform.hpp"
#include "base/random.hpp"
#include "base/text.hpp"
#include "base/time.hpp"

#include <algorithm>

namespace zorv {

namespace {

constexpr std::string_view log_target = "zorv_desktop::takes";
constexpr std::string_view file_name = "takes.json";

// In MIDI a note-on with velocity 0 is a release, so it is no strike.
bool is_struck(const PlayedInputEvent& event) { return event.is_note_on && event.velocity > 0; }

std::vector<FreeplayTake> read_takes(const Path& file) {
    std::error_code error;
    if (!std::filesystem::is_regular_file(file, error)) return {};
    std::string reason;
    if (const auto text = read_file(file); !text)
        reason = text.error().message();
    else if (auto takes = json::parse<std::vector<FreeplayTake>>(*text))
        return std::move(*takes);
    else
        reason = takes.error().text_with_path();

    // Moved out of the way, since the next save() would write over it. The UUID keeps files that
    // were set aside earlier.
    const Path aside = file.parent_path() / fmt::format("takes-damaged-{}.json", new_uuid());
    std::filesystem::rename(file, aside, error);
    log::warn(log_target, "Free-play takes could not be read ({}); the file is kept as {}", reason,
              aside.string());
    return {};
}

/// One number that JSON has no form for would make the whole file unreadable.
void keep_finite(FreeplayTake& take) {
    take.meta.duration_ms = clamp_finite(take.meta.duration_ms, 0.0, 1e12, 0.0);
    for (PlayedInputEvent& event : take.events) {
        event.timestamp_ms = clamp_finite(event.timestamp_ms, 0.0, 1e12, 0.0);
        if (event.cents_offset && !std::isfinite(*event.cents_offset)) event.cents_offset.reset();
    }
}

} // namespace

Takes::Takes(Path folder) : folder_(std::move(folder)) {
    std::error_code error;
    // With the error code, a missing folder gives an empty loop instead of an exception. Takes are
    // filed under their own account_id, not under the folder's name.
    for (const auto& entry : std::filesystem::directory_iterator(folder_, error))
        merge(read_takes(entry.path() / file_name));
}

void Takes::merge(std::vector<FreeplayTake> takes) {
    const auto is_newer = [](const FreeplayTake& a, const FreeplayTake& b) {
        return parse_instant(a.meta.created_at) > parse_instant(b.meta.created_at);
    };
    for (FreeplayTake& take : takes) {
        auto& known = takes_[take.account_id];
        // Skipping known ids lets save() merge the same file repeatedly without duplicates.
        if (std::ranges::any_of(known, [&](const auto& other) { return other.meta.id == take.meta.id; }))
            continue;
        // Keeps the newest first: with takes from 12:00 and 10:00, one from 11:00 goes between
        // them.
        known.insert(std::ranges::upper_bound(known, take, is_newer), std::move(take));
    }
}

Result<FreeplayTakeDto, std::string> Takes::add(FreeplayTake take) {
    std::lock_guard lock(mutex_);
    take.meta.id = new_uuid();
    take.meta.created_at = answer_text(now());
    take.meta.note_count = std::ranges::count_if(take.events, is_struck);
    take.meta.title = trim(take.meta.title);
    if (take.meta.title.empty()) {
        // Starts at 1 for the new take and adds those of all accounts: after two of one account
        // and three of another comes "Take 6".
        std::size_t count = 1;
        for (const auto& [account, takes] : takes_) count += takes.size();
        take.meta.title = fmt::format("Take {}", count);
    }
    keep_finite(take);
    const FreeplayTakeDto meta = take.meta;
    const std::string account_id = take.account_id;
    merge({std::move(take)});
    // Marked before the attempt, because TRY leaves the method on failure and only a successful
    // save() clears the mark.
    unsaved_.insert(account_id);
    TRY(save(account_id));
    return meta;
}

void Takes::save_rest() {
    std::lock_guard lock(mutex_);
    // Loops over a copy, as save() erases from unsaved_ and would invalidate the iterator.
    for (const std::string& account_id : std::set(unsaved_))
        if (const auto saved = save(account_id); !saved)
            log::warn(log_target, "Free-play takes could not be saved: {}", saved.error());
}

std::optional<Path> Takes::folder_of(const std::string& account_id) const {
    const auto folder = join_relative(folder_, account_id);
    // Only a direct child will do: "a/b" has a deeper parent. A lone dot passes that test but
    // names the whole folder, which forget_account() would then delete.
    if (!folder || folder->parent_path() != folder_ || folder->filename() == ".") return {};
    return *folder;
}

Result<void, std::string> Takes::save(const std::string& account_id) {
    const auto folder = folder_of(account_id);
    if (!folder) return fail<std::string>("unsafe account_id for takes directory");
    std::error_code error;
    std::filesystem::create_directories(*folder, error);
    if (error) return fail(error.message());
    // Another program may work on the same data: what it added since is kept.
    const auto lock = platform::lock_file(*folder / "takes.lock");
    merge(read_takes(*folder / file_name));
    const auto written = write_file(*folder / file_name, json::pretty(takes_[account_id]));
    if (!written) return fail(written.error().message());
    unsaved_.erase(account_id);
    return {};
}

std::vector<FreeplayTakeDto> Takes::list(const std::string& account_id) const {
    std::lock_guard lock(mutex_);
    std::vector<FreeplayTakeDto> list;
    if (const auto takes = takes_.find(account_id); takes != takes_.end())
        for (const FreeplayTake& take : takes->second) list.push_back(take.meta);
    return list;
}

std::optional<FreeplayTake> Takes::find(std::string_view id) const {
    std::lock_guard lock(mutex_);
    for (const auto& [account, takes] : takes_)
        for (const FreeplayTake& take : takes)
            if (take.meta.id == id) return take;
    return {};
}

void Takes::forget_account(const std::string& account_id) {
    std::lock_guard lock(mutex_);
    takes_.erase(account_id);
    // Otherwise save_rest() would create the folder again.
    unsaved_.erase(account_id);
    std::error_code ignored;
    if (const auto folder = folder_of(account_id)) std::filesystem::remove_all(*folder, ignored);
}

Result<SongScore, std::string> take_score(const FreeplayTake& take) {
    SongScore score;
    score.title = take.meta.title;
    score.composer = "Freeplay";
    score.instrument = take.meta.instrument;
    score.ppqn = 480;
    score.tempo_map = make_tempo_map(score.ppqn, {}, {}, {});
    score.tuning = default_tuning(score.instrument);
    // 480 ticks in 500 ms make 0.96 ticks per ms, so a strike at 250 ms lands on tick 240.
    const f64 ticks_per_ms = score.ppqn / 500.0;

    const auto add_note = [&](const PlayedInputEvent& on, f64 end_ms, f64 shortest_ms) {
        NoteEvent note;
        note.pitch_midi = on.pitch_midi;
        note.velocity = on.velocity;
        note.hand = Hand::Right;
        note.start_ms = on.timestamp_ms;
        // A tap released after 30 ms still sounds for 80 ms, which is 77 ticks.
        note.duration_ms = std::max(end_ms - on.timestamp_ms, shortest_ms);
        note.start_tick = round_to<u64>(note.start_ms * ticks_per_ms);
        note.duration_ticks = std::max<u64>(round_to<u64>(note.duration_ms * ticks_per_ms), 1);
        score.notes.push_back(note);
    };
    std::map<u8, PlayedInputEvent> held;
    for (const PlayedInputEvent& event : take.events) {
        if (is_struck(event))
            held.insert_or_assign(event.pitch_midi, event);
        else if (const auto on = held.extract(event.pitch_midi))
            add_note(on.mapped(), event.timestamp_ms, 80);
    }
    score.duration_ms = std::max(take.meta.duration_ms, 500.0);
    // Keys still down at the end are released there, but last at least 120 ms.
    for (const auto& [pitch, on] : held) add_note(on, std::max(take.meta.duration_ms, 500.0), 120);

    // Notes were added in order of release; ids have to follow the order of their starts.
    std::ranges::stable_sort(score.notes, {}, &NoteEvent::start_ms);
    u64 end = 0;
    for (u32 id = 0; NoteEvent & note : score.notes) {
        note.id = id++;
        score.duration_ms = std::max(score.duration_ms, note.start_ms + note.duration_ms);
        end = std::max(end, end_tick(note));
    }
    // Without notes the piece still gets one quarter.
    if (end == 0) end = score.ppqn;
    // Checked before measures() works through the whole length: a timestamp may be as late as 1e12
    // ms, or 9.6e11 ticks.
    if (!has_sane_length(score.tempo_map, end))
        return fail(fmt::format("take '{}' is too long to play", take.meta.id));
    score.measures = score.tempo_map.measures(end);
    score.tracks = {{.name = "Recorded Take",
                     .program = take.program,
                     .default_hand = Hand::Right,
                     .note_count = score.notes.size()}};
    return score;
}

} // namespace zorv

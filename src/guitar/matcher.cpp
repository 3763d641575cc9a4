#include "guitar/matcher.hpp"

#include "base/biquad.hpp"
#include "core/note_names.hpp"
#include "guitar/bass_pitch.hpp"
#include "guitar/judge_bass.hpp"
#include "guitar/judge_guitar.hpp"

#include <cmath>

namespace zorv {

namespace {

constexpr std::size_t most_targets = 3, most_plucks = 3;
constexpr f64 reported_ms = 4000; // is remembered so long
constexpr f64 spent_after_note_ms = 85, spent_after_chord_ms = 95;
// Since a step is among the targets: what was struck before is not meant for it, least of all while an
// earlier step is open.
constexpr f64 meant_after_ms = -120, meant_after_open_ms = 80;
constexpr f64 infinity = std::numeric_limits<f64>::infinity();

/// What was measured of a pluck serves all targets of a hop.
template <class Measure> class Measured {
public:
    template <class... Args>
    const Measure* operator()(const PluckRecord& pluck, const ThinnedSignal& signal, const Args&... args) {
        auto place = std::ranges::find_if(entries_, [&](const Entry& e) {
            return e.touched == pluck.touched && e.released == pluck.released;
        });
        if (place == entries_.end()) {
            place = entries_.begin() + static_cast<std::ptrdiff_t>(next_++ % most_plucks);
            place->touched = pluck.touched;
            place->released = pluck.released;
            place->is_new = true;
        }
        if (std::exchange(place->is_new, false))
            place->is_enough = place->measure.measure(signal, pluck, args...);
        return place->is_enough ? &place->measure : nullptr;
    }
    void forget() {
        for (Entry& entry : entries_) entry.is_new = true;
    }

private:
    struct Entry {
        std::optional<u64> touched;
        u64 released = 0;
        bool is_new = true, is_enough = false;
        Measure measure;
    };
    std::array<Entry, most_plucks> entries_;
    std::size_t next_ = 0;
};

} // namespace

/// What differs between the instruments, apart from how they are judged.
struct StringMatcher::Rules {
    f64 clear_pitch;       // least confidence
    u64 judged_every;      // so many hops
    int needed_in_row;     // positive judgements
    int slur_hops;         // a new note without a pluck must hold so long …
    f64 slur_gap_ms;       // … and follow the old one so soon
    f64 wrong_clear_pitch; // least confidence to call a note wrong
    f64 fading_ms;         // until a note has ended
};

/// Hears one instrument and judges its plucks.
class StringMatcher::Ear {
public:
    Ear(const Rules& rules, const OnsetRules& onsets) : rules(rules), finder(onsets) {}
    virtual ~Ear() = default;
    virtual void follow(const GuitarDetection& now, Forgiveness forgiveness) = 0;
    virtual Hearing judge(const PluckRecord& pluck, std::span<const u8> pitches, std::span<const u8> ringing,
                          Forgiveness forgiveness) = 0;

    /// Notes that a pluck may have sounded.
    virtual std::vector<u8> candidates(const PluckRecord& pluck) = 0;

    const Rules rules;
    PluckFinder finder;
    std::optional<PitchEstimate> pitch;

protected:
    std::optional<u8> clear_note() const {
        return pitch && pitch->confidence >= rules.clear_pitch ? std::optional(pitch->midi_note)
                                                               : std::nullopt;
    }
};

class StringMatcher::GuitarEar : public Ear {
public:
    GuitarEar() : Ear({0.62, 1, 3, 6, 60, 0.8, 55}, guitar_onsets) {}

    void follow(const GuitarDetection& now, Forgiveness forgiveness) override {
        signal_.push(now.filtered);
        finder.follow(now.time_ms, now.filtered, signal_, guitar_params(forgiveness).onset_strength_db,
                      clear_note());
        pitch = now.pitch;
        measured_.forget();
    }

    Hearing judge(const PluckRecord& pluck, std::span<const u8> pitches, std::span<const u8> ringing,
                  Forgiveness forgiveness) override {
        const PluckSpectra* spectra = measure(pluck);
        if (!spectra) return {};
        const GuitarParams& params = guitar_params(forgiveness);
        return pitches.size() == 1 ? judge_guitar_note(*spectra, finder, pluck, pitches[0], params)
                                   : judge_guitar_chord(*spectra, finder, pluck, pitches, ringing, params);
    }

    std::vector<u8> candidates(const PluckRecord& pluck) override {
        const PluckSpectra* spectra = measure(pluck);
        if (!spectra) return {};
        const auto notes = spectra->likely_notes(lowest_, highest_);
        return {notes.begin(), notes.end()};
    }

private:
    static constexpr u8 lowest_ = 38, highest_ = 88;

    const PluckSpectra* measure(const PluckRecord& pluck) { return measured_(pluck, signal_); }

    ThinnedSignal signal_{4300, 4};
    Measured<PluckSpectra> measured_;
};

class StringMatcher::BassEar : public Ear {
public:
    explicit BassEar(const GuitarTuning& tuning)
        : Ear({0.8, 2, 2, 8, 120, 0.88, 40}, bass_onsets),
          lowest_hz_(midi_to_frequency(std::ranges::min(tuning.open_midi) - 1.5)) {}

    void follow(const GuitarDetection& now, Forgiveness forgiveness) override {
        signal_.push(now.raw);
        std::array<f64, string_hop> strings;
        std::ranges::transform(now.raw, strings.begin(), std::ref(without_thump_));
        low_signal_.push(strings);
        measured_.forget();
        finder.follow(now.time_ms, now.raw, signal_, bass_params(forgiveness).onset_strength_db,
                      clear_note());
        pitch.reset();
        if (finder.level_db() < finder.gate_db()) return;
        const f64 per_ms = low_signal_.rate() / 1000;
        u64 begin = low_signal_.end() - std::min(low_signal_.end(), static_cast<u64>(130 * per_ms));
        if (!finder.plucks.empty())
            begin = std::max(begin, low_signal_.position_of(finder.plucks.back().touched) +
                                        static_cast<u64>(5 * per_ms));
        if (begin < low_signal_.end())
            pitch = bass_pitch(low_signal_.between(begin, low_signal_.end()), low_signal_.rate(), lowest_hz_);
    }

    Hearing judge(const PluckRecord& pluck, std::span<const u8> pitches, std::span<const u8> ringing,
                  Forgiveness forgiveness) override {
        const BassPluck* sound = measured_(pluck, low_signal_, lowest_hz_);
        return sound
                   ? judge_bass_note(*sound, pluck, pitches[0], ringing, lowest_hz_, bass_params(forgiveness))
                   : Hearing{};
    }

    std::vector<u8> candidates(const PluckRecord& pluck) override {
        const BassPluck* sound = measured_(pluck, low_signal_, lowest_hz_);
        return sound && sound->pitch ? std::vector{sound->pitch->midi_note} : std::vector<u8>();
    }

private:
    const f64 lowest_hz_;
    // The body of a double bass rings as loud as the lowest partial of its strings, and for as long as a note
    // is judged.
    Biquad without_thump_ = Biquad::high_pass(200, 0.5, string_rate);
    ThinnedSignal signal_{4300, 4}, low_signal_{900, 16};
    Measured<BassPluck> measured_;
};

StringMatcher::StringMatcher() : ear_(std::make_unique<GuitarEar>()) {}
StringMatcher::StringMatcher(StringMatcher&&) noexcept = default;
StringMatcher& StringMatcher::operator=(StringMatcher&&) noexcept = default;
StringMatcher::~StringMatcher() = default;

std::optional<PitchEstimate> StringMatcher::pitch() const { return ear_->pitch; }

void StringMatcher::set_instrument(InstrumentKind instrument, const GuitarTuning& tuning) {
    if (instrument == instrument_) return;
    StringMatcher fresh;
    fresh.instrument_ = instrument;
    if (instrument == InstrumentKind::Bass) fresh.ear_ = std::make_unique<BassEar>(tuning);
    fresh.set_forgiveness(forgiveness_);
    fresh.set_gate_db(gate_db_);
    *this = std::move(fresh);
}
void StringMatcher::set_forgiveness(Forgiveness forgiveness) { forgiveness_ = forgiveness; }
void StringMatcher::set_gate_db(f64 gate_db) {
    gate_db_ = gate_db;
    ear_->finder.set_gate_db(gate_db);
}

std::vector<MatcherEvent> StringMatcher::evaluate(const GuitarDetection& now,
                                                  std::span<const ChordTarget> targets) {
    now_ms_ = now.time_ms;
    ++calls_;
    ear_->follow(now, forgiveness_);
    follow_run();
    std::erase_if(reported_, [&](const Reported& note) { return now_ms_ - note.time_ms > reported_ms; });
    notice(targets);

    for (std::size_t i = 0; i < std::min(targets.size(), most_targets); ++i)
        if (auto played = match(targets[i], i)) return {report(*std::move(played))};
    if (auto played = targets.empty() ? free_note() : wrong_note(targets))
        return {report(*std::move(played))};
    std::vector<MatcherEvent> events;
    if (auto failed = failed_pluck()) events.push_back(*std::move(failed));
    if (const auto faded_ms = faded_at())
        events.push_back({.kind = MatcherEvent::Kind::release, .onset_ms = *faded_ms});
    return events;
}

void StringMatcher::follow_run() {
    const auto& pitch = ear_->pitch;
    const bool clear = pitch && pitch->confidence >= ear_->rules.clear_pitch;
    if (clear && run_.note == pitch->midi_note) {
        ++run_.hops;
    } else {
        if (run_.note && run_.hops >= 4) ended_ = {*run_.note, now_ms_};
        run_ = {clear ? std::optional(pitch->midi_note) : std::nullopt, now_ms_, 1};
    }
    if (!clear) return;
    for (PluckRecord& pluck : ear_->finder.plucks)
        if (now_ms_ - pluck.time_ms > 20) pluck.pitched = true;
}

void StringMatcher::notice(std::span<const ChordTarget> targets) {
    const auto first = targets.empty() ? std::nullopt : std::optional(targets.front().first_index);
    if (std::exchange(first_step_, first) != first)
        for (PluckRecord& pluck : ear_->finder.plucks) pluck.rejected = false;
    std::erase_if(seen_, [&](const Seen& seen) {
        return !std::ranges::count(targets, seen.step, &ChordTarget::first_index);
    });
    for (const ChordTarget& target : targets)
        if (!std::ranges::count(seen_, target.first_index, &Seen::step))
            seen_.push_back({target.first_index, now_ms_});
    if (played_step_ && !std::ranges::count(targets, *played_step_, &ChordTarget::first_index))
        played_step_.reset();
}

std::optional<MatcherEvent> StringMatcher::match(const ChordTarget& target, std::size_t place) {
    const bool chord = target.pitches.size() > 1 && instrument_ != InstrumentKind::Bass;
    if (target.pitches.empty() || target.first_index == played_step_) return {};
    const auto played = [&](f64 onset_ms, f64 cents) {
        played_step_ = target.first_index;
        return MatcherEvent{MatcherEvent::Kind::target_played, target.pitches, onset_ms, cents};
    };
    const f64 expected_since_ms = std::ranges::find(seen_, target.first_index, &Seen::step)->since_ms +
                                  (place == 0 ? meant_after_ms : meant_after_open_ms);
    auto plucks = open_plucks(std::max(played_until_ms_, expected_since_ms));
    if (chord || target.scratched) // no strum or scratch is soft on each of its strings
        std::erase_if(plucks, [](const PluckRecord* pluck) { return pluck->is_soft(); });
    if (target.scratched)
        return plucks.empty() ? std::nullopt : std::optional(played(plucks.back()->first.touched_ms, 0));
    if (calls_ % (chord ? 1 : ear_->rules.judged_every) == 0) {
        if (chord && is_strumming()) return {};
        if (chord) std::ranges::reverse(plucks); // a strum begins with its first string
        for (PluckRecord* pluck : plucks) {
            const auto [verdict, cents] = ear_->judge(chord ? ear_->finder.strum(*pluck) : *pluck,
                                                      target.pitches, ringing_before(*pluck), forgiveness_);
            auto& [step, positive] = pluck->counts[place];
            if (std::exchange(step, target.first_index) != target.first_index) positive = 0;
            positive = verdict == Verdict::positive ? positive + 1 : 0;
            pluck->rejected = verdict == Verdict::negative;
            if (positive >= (chord ? 2 : ear_->rules.needed_in_row))
                return played(chord ? ear_->finder.strum_began_ms(target.pitches.size(), played_until_ms_)
                                    : pluck->time_ms,
                              cents);
        }
    }
    if (target.pitches.size() == 1)
        if (const auto onset_ms = slurred_at(target.pitches[0]); onset_ms && *onset_ms > expected_since_ms)
            return played(*onset_ms, 0);
    return {};
}

/// While strings still follow, the one that tells major from minor may be to come.
bool StringMatcher::is_strumming() const {
    constexpr f64 at_once_ms = 30, next_string_ms = 75;
    const auto& plucks = ear_->finder.plucks;
    return !plucks.empty() && plucks.back().latest_ms - plucks.back().first.touched_ms > at_once_ms &&
           now_ms_ - plucks.back().latest_ms < next_string_ms;
}

/// A note reached without a pluck: hammered on, pulled off or slid to.
std::optional<f64> StringMatcher::slurred_at(u8 note) const {
    if (run_.note != note || run_.hops < ear_->rules.slur_hops || !ended_ || ended_->note == note) return {};
    int up = note - ended_->note;
    if (instrument_ == InstrumentKind::Bass) up = std::abs(up); // deep notes are misread both ways
    if (up == 12 || up == 19 || up == 24) return {};            // partials of the old note
    const f64 last_onset_ms = ear_->finder.plucks.empty() ? -infinity : ear_->finder.plucks.back().time_ms;
    if (run_.since_ms - ended_->time_ms >= ear_->rules.slur_gap_ms || run_.since_ms <= played_until_ms_)
        return {};
    if (played_until_ms_ < last_onset_ms && run_.since_ms - last_onset_ms <= 600) return {};
    if (was_reported(note, run_.since_ms - 20)) return {};
    return run_.since_ms;
}

bool StringMatcher::was_reported(u8 note, f64 before_ms) const {
    return std::ranges::any_of(reported_,
                               [&](const Reported& r) { return r.note == note && r.time_ms < before_ms; });
}

std::optional<MatcherEvent> StringMatcher::free_note() {
    if (calls_ % ear_->rules.judged_every) return {};
    for (PluckRecord* pluck : open_plucks(played_until_ms_)) {
        auto& [step, positive] = pluck->counts.back();
        const auto ringing = ringing_before(*pluck);
        bool is_note = false;
        for (const u8 note : ear_->candidates(*pluck)) {
            const auto [verdict, cents] = ear_->judge(*pluck, std::array{note}, ringing, forgiveness_);
            if (verdict != Verdict::positive || (pluck->note_before == note && !is_struck_again(*pluck)))
                continue;
            if (std::exchange(step, note) != note) positive = 0;
            if (++positive >= ear_->rules.needed_in_row)
                return MatcherEvent{MatcherEvent::Kind::note_played, {note}, pluck->time_ms, cents};
            is_note = true;
            break;
        }
        if (!is_note) positive = 0;
    }
    return {};
}

/// A note that sounds already grows louder when it is struck again, or stops for a moment. In a vibrato it
/// does neither.
bool StringMatcher::is_struck_again(const PluckRecord& pluck) const {
    const auto& finder = ear_->finder;
    if (&pluck != &finder.plucks.back()) return false; // what came since may be louder
    return finder.level_db() > pluck.highest_before_db + 1 || pluck.lowest_db < pluck.lowest_before_db - 3;
}

/// The newest plucks that nobody has explained yet, newest first.
std::vector<PluckRecord*> StringMatcher::open_plucks(f64 after_ms) {
    std::vector<PluckRecord*> open;
    auto& plucks = ear_->finder.plucks;
    for (auto pluck = plucks.rbegin(); pluck != plucks.rend() && open.size() < most_plucks; ++pluck)
        if (pluck->time_ms > after_ms && pluck->first.touched_ms > strum_spent_ms_) open.push_back(&*pluck);
    return open;
}

/// Notes that may still ring, newest first.
std::vector<u8> StringMatcher::ringing_before(const PluckRecord& pluck) const {
    std::vector<u8> notes;
    for (auto note = reported_.rbegin(); note != reported_.rend(); ++note)
        if (note->time_ms < pluck.time_ms - 20) notes.push_back(note->note);
    return notes;
}

/// Only what is certain: a clear note that no target has in any octave.
std::optional<MatcherEvent> StringMatcher::wrong_note(std::span<const ChordTarget> targets) {
    auto& plucks = ear_->finder.plucks;
    const auto pluck = std::find_if(plucks.rbegin(), plucks.rend(), [&](const PluckRecord& p) {
        return !p.judged && p.time_ms > played_until_ms_;
    });
    if (pluck == plucks.rend() || !run_.note || run_.hops < 6) return {};
    const u8 note = *run_.note;
    for (const ChordTarget& target : targets) {
        if (target.pitches.size() > 1) return {};
        for (const u8 pitch : target.pitches)
            if (pitch % 12 == note % 12) return {};
    }
    if (!pluck->rejected || now_ms_ - pluck->time_ms < 110 || pluck->note_before == note ||
        ear_->pitch->confidence < ear_->rules.wrong_clear_pitch || was_reported(note, pluck->time_ms - 20))
        return {};
    return MatcherEvent{MatcherEvent::Kind::note_played, {note}, pluck->time_ms, ear_->pitch->cents_offset};
}

MatcherEvent StringMatcher::report(MatcherEvent event) {
    played_until_ms_ = event.onset_ms + (event.notes.size() > 1 ? spent_after_chord_ms : spent_after_note_ms);
    if (event.notes.size() > 1) strum_spent_ms_ = event.onset_ms;
    for (const u8 note : event.notes) reported_.push_back({note, event.onset_ms});
    for (PluckRecord& pluck : ear_->finder.plucks) pluck.judged |= pluck.time_ms <= played_until_ms_;
    sounding_db_ = lately_db_ = ear_->finder.level_db();
    fading_since_ms_.reset();
    return event;
}

std::optional<MatcherEvent> StringMatcher::failed_pluck() {
    const f64 level_db = ear_->finder.level_db();
    for (PluckRecord& pluck : ear_->finder.plucks) {
        if (pluck.judged || pluck.pitched || now_ms_ - pluck.time_ms <= 170) continue;
        pluck.judged = true;
        if (pluck.highest_db < ear_->finder.gate_db() + 6 || pluck.time_ms <= played_until_ms_) return {};
        return MatcherEvent{pluck.highest_db - 11 > level_db ? MatcherEvent::Kind::muted
                                                             : MatcherEvent::Kind::buzz};
    }
    return {};
}

/// When what was reported last fell silent, once that is sure.
std::optional<f64> StringMatcher::faded_at() {
    if (!sounding_db_) return {};
    const f64 level_db = ear_->finder.level_db();
    // A hand stops a string at once. One that dies away by itself is held for as long as it can be told from
    // the room, though it is too soft by then to begin.
    constexpr f64 dying_db = 40 * hop_ms / 1000, stopped_db = 8, quiet_db = 22, lost_db = 8;
    sounding_db_ = std::max(*sounding_db_, level_db);
    lately_db_ = std::max(lately_db_ - dying_db, level_db);
    const bool is_stopped = level_db < lately_db_ - stopped_db && level_db < *sounding_db_ - quiet_db;
    if (level_db >= ear_->finder.gate_db() - lost_db && !is_stopped) {
        fading_since_ms_.reset();
        return {};
    }
    if (!fading_since_ms_) fading_since_ms_ = now_ms_;
    if (now_ms_ - *fading_since_ms_ < ear_->rules.fading_ms) return {};
    sounding_db_.reset();
    return *fading_since_ms_ - ear_->finder.level_lag_ms();
}

} // namespace zorv

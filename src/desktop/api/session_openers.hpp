#pragma once
// Each kind of practice has an opener: it turns the learner's wish into a session that waits for its player.

#include "desktop/api/errors.hpp"
#include "engine/duel.hpp"
#include "live/session_slot.hpp"
#include "perform/compose_backing.hpp"
#include "progress/settings.hpp"
#include "progress/state.hpp"

namespace zorv {

struct MatchSetupRequest {
    DuelKind mode{};
    Stakes stakes{};
    OpponentChoice opponent{};
    bool weekly{};
};
JSON_RECORD(MatchSetupRequest, KEY(mode), KEY(stakes, Dflt), KEY(opponent, Dflt), KEY(weekly, Dflt))

struct StartSessionRequest {
    std::string account_id, source_type, source_id;
    InstrumentKind instrument{};
    SessionConfig config;
    std::optional<std::string> bot_id;
    std::optional<u64> passage_seed;
    std::optional<bool> ranked;
    std::optional<std::string> practice_difficulty;
    std::optional<u32> wave_index;
    std::optional<std::vector<f64>> recent_accuracies;
    std::optional<std::vector<u8>> weak_pitches;
    std::optional<std::string> practice_focus;
    std::optional<MatchSetupRequest> match_setup;
    std::optional<u64> variant;
    bool ghost{};
    std::optional<Checkpoint> checkpoint;
};
JSON_RECORD(StartSessionRequest, KEY(account_id), KEY(source_type), KEY(source_id), KEY(instrument),
            KEY(config, Dflt), KEY(bot_id), KEY(passage_seed), KEY(ranked, Dflt),
            KEY(practice_difficulty, Dflt), KEY(wave_index, Dflt), KEY(recent_accuracies, Dflt),
            KEY(weak_pitches, Dflt), KEY(practice_focus, Dflt), KEY(match_setup, Dflt), KEY(variant, Dflt),
            KEY(ghost, Dflt), KEY(checkpoint, Dflt))

struct Wish {
    const Account& account;
    const AccountSettingsDto& settings;
    const StartSessionRequest& request;
    u64 seed; // of all that is drawn for this session
};
using Opened = Result<std::unique_ptr<LiveSession>, ApiError>;
using OpenSession = Opened(ProgressState& state, const Wish& wish);

OpenSession open_lesson;
OpenSession open_song;
OpenSession open_free_play;
OpenSession open_duel;
OpenSession open_skill_practice;
OpenSession open_endless_practice;

/// Who plays a concert against the learner. None when neither lesson nor interface names anybody; whom they
/// name does not matter: the piece tells how strong he is, and so do the last losses in a row.
std::optional<Duel> rival_of(const Wish& wish, const LessonDef& lesson, const SongScore& score, u32 losses);

/// What all openers begin with: a session over the score, in the learner's voice. `start_session` adds
/// account and source type.
std::unique_ptr<LiveSession> open(const Wish& wish, SongScore score, InstrumentKind instrument,
                                  const SessionConfig& config);

/// Puts a band around the piece, and may give the learner a voice that suits it. What fails is logged: the
/// piece can be practised without a band.
void try_to_accompany(LiveSession& live, const Wish& wish, const BackingSource& source);

} // namespace zorv

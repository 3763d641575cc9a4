#pragma once
// Which sound and which band suit a piece that names neither: the moods of content/band/moods.txt, and how
// one is chosen.

#include "base/enum_table.hpp"
#include "base/result.hpp"
#include "curriculum/records.hpp"

#include <array>

namespace zorv {

enum class MetreClass : u8 { Common, Waltz, Compound };

struct Mood {
    std::string_view name;
    std::vector<std::string_view> tags;
    EnumTable<InstrumentKind, std::vector<u8>> programs; // of the learner
    EnumTable<MetreClass, std::vector<std::string_view>> styles;
    bool calm{}; // never any drums
};

class Moods {
public:
    /// The text must outlive what is read from it. An error tells what is wrong with it.
    static Result<Moods, std::string> read(std::string_view text);
    static const Result<Moods, std::string>& built_in();

    const std::vector<Mood>& all() const { return moods_; }
    /// By a name that this program uses: `read` has made sure that there is one.
    const Mood& operator[](std::string_view name) const;

private:
    std::vector<Mood> moods_;
};

/// What is known of a piece that brings no band.
struct Piece {
    std::string id{}, unit_id{};
    u32 order_in_unit{};
    ChallengeFormat format{};
    std::vector<std::string> tags{};
    std::string genre{};
    std::string title{}, composer{}; // of a song: they stand for a missing genre
    std::optional<u8> recommended_program{};
};

Piece piece_of(const LessonDef& lesson);

/// 10 for "p_u10".
std::optional<u32> unit_number(const Piece& piece);
/// Neighbouring lessons have neighbouring numbers, so that what is chosen by them changes.
u64 piece_number(const Piece& piece);

const Mood& mood_for(const Moods& moods, const Piece& piece);

/// Programs for the learner's instrument.
u8 tone_for_piece(const Moods& moods, const Piece& piece, const SongScore& score);
u8 tone_for_style(const Moods& moods, std::string_view style_id, const SongScore& score, u64 seed);

} // namespace zorv

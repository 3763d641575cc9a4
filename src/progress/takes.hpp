#pragma once
// What players recorded in free play: one file for each account below the recordings folder.

#include "base/files.hpp"
#include "core/score.hpp"
#include "engine/session.hpp"

#include <map>
#include <mutex>
#include <set>

namespace zorv {

struct FreeplayTakeDto {
    std::string id, title;
    InstrumentKind instrument{};
    u64 note_count{};
    f64 duration_ms{};
    std::string created_at;
};
JSON_RECORD(FreeplayTakeDto, KEY(id), KEY(title), KEY(instrument), KEY(note_count), KEY(duration_ms),
            KEY(created_at))

struct FreeplayTake {
    FreeplayTakeDto meta;
    std::string account_id;
    u8 program{}; // the voice that it was played with
    std::vector<PlayedInputEvent> events;
};
JSON_RECORD(FreeplayTake, KEY(meta), KEY(account_id), KEY(program), KEY(events))

class Takes {
public:
    /// Reads what is there. A file that can't be read is set aside for the user to mend.
    explicit Takes(Path folder);

    /// Completes id, time, number of notes and an empty title. When the file can't be written the take is
    /// kept nevertheless, and written with the next one or by save_rest(); the error is the reason.
    Result<FreeplayTakeDto, std::string> add(FreeplayTake take);
    /// Before the program ends: tries again to write what could not be written.
    void save_rest();
    /// Newest first.
    std::vector<FreeplayTakeDto> list(const std::string& account_id) const;
    std::optional<FreeplayTake> find(std::string_view id) const;
    /// With an account goes everything that it recorded.
    void forget_account(const std::string& account_id);

private:
    /// None when the id could lead out of the takes' folder.
    std::optional<Path> folder_of(const std::string& account_id) const;
    Result<void, std::string> save(const std::string& account_id);
    void merge(std::vector<FreeplayTake> takes);

    const Path folder_;
    mutable std::mutex mutex_;                               // guards the next lines and the files
    std::map<std::string, std::vector<FreeplayTake>> takes_; // by account, newest first
    std::set<std::string> unsaved_;                          // accounts with takes that no file has
};

/// The take as a piece to listen to. It fails when the piece would be endless.
Result<SongScore, std::string> take_score(const FreeplayTake& take);

} // namespace zorv

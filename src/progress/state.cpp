/*
 * Owns the shared parts of the learner's record and exposes them as references.
 */
#include "progress/state.hpp"

#include "progress/active_account.hpp"
#include "progress/contents.hpp"
#include "progress/takes.hpp"

namespace zorv {

struct ProgressState::Parts {
    Contents contents;
    ActiveAccount active_account;
    Takes takes;
};

// parts_ is declared first, so it exists before the references bind to it and reads data_paths
// before the move.
ProgressState::ProgressState(DataPaths data_paths, Contents contents)
    : parts_(new Parts{std::move(contents), {}, Takes(data_paths.recordings_dir())}),
      paths(std::move(data_paths)), store(*parts_->contents.store), courses(parts_->contents.courses),
      shelf(parts_->contents.shelf), active_account(parts_->active_account), takes(parts_->takes) {}

// Defined here, where Parts is complete and can be deleted.
ProgressState::~ProgressState() = default;

} // namespace zorv

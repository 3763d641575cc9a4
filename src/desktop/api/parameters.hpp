#pragma once
// What handlers are told by an address, and the paths that they make files of.

#include "base/files.hpp"
#include "core/instrument.hpp"
#include "desktop/http/router.hpp"

namespace zorv {

struct InstrumentQuery : FromQuery {
    std::optional<std::string> instrument;
};
JSON_RECORD(InstrumentQuery, KEY(instrument))

struct AccountQuery : FromQuery {
    std::optional<std::string> account_id;
};
JSON_RECORD(AccountQuery, KEY(account_id))

struct StopQuery : FromQuery {
    std::optional<std::string> reason;
};
JSON_RECORD(StopQuery, KEY(reason))

/// Takes the exact names only.
struct InstrumentFilterQuery : FromQuery {
    std::optional<InstrumentKind> instrument;
};
JSON_RECORD(InstrumentFilterQuery, KEY(instrument))

/// Forgives letter case and blanks.
Result<InstrumentKind, ApiError> instrument_param(std::string_view text);

/// A stored path below a folder of ours. It may not lead out of it.
Result<Path, ApiError> stored_file(const Path& folder, std::string_view relative_path);
/// A file that no row names any more. What can't be removed stays.
void remove_stored_file(const Path& folder, std::string_view relative_path);

} // namespace zorv

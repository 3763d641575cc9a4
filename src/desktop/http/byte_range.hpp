#pragma once
// Players of sound and video jump by asking for a part of the file.

#include "desktop/http/message.hpp"

namespace zorv {

/// Cuts the answer with a whole file down to what the header "Range" asks for. Only a single range is cut
/// out: for any other wish the whole file is a right answer, too.
Response cut_to_range(Response whole, std::string_view range);

} // namespace zorv

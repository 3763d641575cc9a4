#pragma once
// Which ports of the ALSA sequencer have ended. An instrument that is gone for a moment comes back under the
// same name and numbers, but the old connection stays dead. Only the sequencer's announcements tell.

#include "base/result.hpp"
#include "base/types.hpp"

#include <array>
#include <map>
#include <memory>
#include <string>

using snd_seq_t = struct _snd_seq;

namespace zorv {

struct PortAddress {
    u8 client{}, port{};
    auto operator<=>(const PortAddress&) const = default;
};

class PortEnds {
public:
    /// Hears of every port that ends from now on. Fails with the reason.
    static Result<std::shared_ptr<PortEnds>, std::string> listen();

    /// How many ports with these numbers have ended so far.
    int count(PortAddress address);

private:
    struct Close {
        void operator()(snd_seq_t* sequencer) const;
    };

    void hear_news();

    std::unique_ptr<snd_seq_t, Close> sequencer_;
    std::map<PortAddress, int> ports_;
    std::array<int, 256> clients_{}; // a program or driver that ends takes all its ports along
    int lost_news_ = 0;              // any port may have been among them
};

} // namespace zorv

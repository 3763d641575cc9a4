/*
 * Counts the ends of ALSA sequencer ports from the system's announcements, so that two readings of
 * `count` for one address tell whether the port may have ended in between, even if it is back by
 * now. The news is fetched only when `count` is called.
 */
#include "midi/port_ends.hpp"

#include <alsa/asoundlib.h>
#include <cerrno>

namespace zorv {

void PortEnds::Close::operator()(snd_seq_t* sequencer) const { snd_seq_close(sequencer); }

Result<std::shared_ptr<PortEnds>, std::string> PortEnds::listen() {
    snd_seq_t* sequencer = nullptr;
    // Nonblocking, so that `hear_news` stops at -EAGAIN instead of waiting for more.
    int error = snd_seq_open(&sequencer, "default", SND_SEQ_OPEN_INPUT, SND_SEQ_NONBLOCK);
    if (error < 0) return fail<std::string>(snd_strerror(error));
    auto ends = std::make_shared<PortEnds>();
    // Owned from here on, so that the failures below close it, too.
    ends->sequencer_.reset(sequencer);
    snd_seq_set_client_name(sequencer, "Quillomere");
    error = snd_seq_create_simple_port(sequencer, "announcements",
                                       SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_NO_EXPORT,
                                       SND_SEQ_PORT_TYPE_APPLICATION);
    if (error >= 0)
        error = snd_seq_connect_from(sequencer, error, SND_SEQ_CLIENT_SYSTEM, SND_SEQ_PORT_SYSTEM_ANNOUNCE);
    if (error < 0) return fail<std::string>(snd_strerror(error));
    return ends;
}

int PortEnds::count(PortAddress address) {
    hear_news();
    // A client's end takes its ports along, and lost news may have been about any port, so both
    // count for this address.
    return ports_[address] + clients_[address.client] + lost_news_;
}

void PortEnds::hear_news() {
    snd_seq_event_t* event = nullptr;
    for (int result = 0; (result = snd_seq_event_input(sequencer_.get(), &event)) != -EAGAIN;) {
        if (result == -ENOSPC) {
            ++lost_news_;
        } else if (result < 0) {
            return;
        } else if (event->type == SND_SEQ_EVENT_PORT_EXIT) {
            ++ports_[{event->data.addr.client, event->data.addr.port}];
        } else if (event->type == SND_SEQ_EVENT_CLIENT_EXIT) {
            ++clients_[event->data.addr.client];
        }
    }
}

} // namespace zorv

#pragma once

#include <mutex>
#include <optional>
#include <span>

#include "net/online.h"
#include "promotion/publishing/network.h"

namespace publishing {

// Sends what the person has approved, each post at its time and once. One that was cut off is never sent
// again by itself: it may be out.
class Publisher {
  public:
    using Wait = bool (*)(const std::stop_token& stop);
    Publisher(store::Profile& profile, std::span<const Network> networks,
              Wait wait_for_network = net::wait_for_network)
        : profile_(profile), networks_(networks), wait_for_network_(wait_for_network) {}

    // One post after the other, until nothing is due any more; at once nothing while somebody else does so.
    // Takes the minutes that the person's clock is from UTC, where they are known. Gives {id, status} of each
    // post.
    Json send_due(std::optional<std::int64_t> minutes_from_utc, const std::stop_token& stop = {});

    // Signs in to a channel's network and gives the account's name.
    std::string check(std::string_view channel, const std::stop_token& stop = {});

  private:
    const Network& network_of(const Json& channel) const;
    std::string deliver(const Posting& posting) const;
    std::string deliver_once_online(const Json& channel, const Json& post, const std::stop_token& stop,
                                    bool& may_wait) const;
    std::string open_and_deliver(const Json& channel, const Json& post, const std::stop_token& stop) const;
    void tell_cut_off();
    void save(const Json& post);
    void notify(const Json& channel, const Json& post);

    store::Profile& profile_;
    const std::span<const Network> networks_;
    const Wait wait_for_network_;
    std::mutex sending_;
};

}  // namespace publishing

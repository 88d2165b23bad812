#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <span>

#include "base/guarded.h"
#include "net/online.h"
#include "promotion/publishing/network.h"

namespace publishing {

// Sends what the person has approved, each post at its time and once. What failed or was cut off is never
// sent again by itself. So nothing is begun that can't work: while the computer is offline, or the channel
// signed out, its posts stay approved and wait.
class Publisher {
  public:
    Publisher(store::Profile& profile, std::span<const Network> networks,
              bool (*is_online)() = net::is_online)
        : profile_(profile), networks_(networks), is_online_(is_online) {}

    // Sends until nothing is due any more: the posts of a channel one after the other, beside those of all
    // others, as a network may stay silent for minutes. Gives {id, status} of each post. While somebody does
    // so already, that one looks at once what else is due, and this gives nothing. Takes the minutes that the
    // person's clock is from UTC, where they are known.
    Json send_due(std::optional<std::int64_t> minutes_from_utc, const std::stop_token& stop = {});

    // Signs in to a channel's network and gives the account's name.
    std::string check(std::string_view channel, const std::stop_token& stop = {});

  private:
    class Round;
    const Network& network_of(const Json& channel) const;
    std::string deliver(const Posting& posting) const;
    std::string open_and_deliver(const Json& channel, const Json& post, const std::stop_token& stop) const;
    void prepare(std::optional<std::int64_t> minutes_from_utc);
    std::vector<std::string> channels_with_posts();
    std::optional<Json> send_next(const std::string& channel, const std::stop_token& stop);
    void tell_cut_off();
    void tell_run_out_sign_ins();
    void save(const Json& post);
    void notify(const Json& channel, const Json& post);

    store::Profile& profile_;
    const std::span<const Network> networks_;
    bool (*const is_online_)();
    std::mutex mutex_;
    std::condition_variable changed_;
    bool is_sending_ GUARDED_BY(mutex_) = false;
    bool look_again_ GUARDED_BY(mutex_) = false;
};

}  // namespace publishing

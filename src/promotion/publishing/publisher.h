#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <span>

#include "base/guarded.h"
#include "net/online.h"
#include "promotion/publishing/network.h"

namespace publishing {

// Sends approved posts, each at its time and only once. Posts that failed or were interrupted are never sent
// again automatically. Therefore nothing is started that can't succeed: while the computer is offline or the
// channel is signed out, posts stay approved and wait.
class Publisher {
  public:
    Publisher(store::Profile& profile, std::span<const Network> networks,
              bool (*is_online)() = net::is_online)
        : profile_(profile), networks_(networks), is_online_(is_online) {}

    // Sends posts until none is due and returns {id, status} of each. Channels are served in parallel, each
    // with one post at a time, since a network may not respond for minutes. If another call is already
    // sending, it checks for due posts at once, and this one returns an empty list. `utc_offset_minutes` is
    // the user's offset from UTC, nullopt if unknown.
    Json send_due_posts(std::optional<std::int64_t> utc_offset_minutes, const std::stop_token& stop = {});

    // Signs in to a channel's network and returns the account's name.
    std::string check(std::string_view channel, const std::stop_token& stop = {});

  private:
    class Round;
    const Network& network_of(const Json& channel) const;
    std::string deliver(const Posting& posting) const;
    std::string open_and_deliver(const Json& channel, const Json& post, const std::stop_token& stop) const;
    void prepare(std::optional<std::int64_t> utc_offset_minutes);
    std::vector<std::string> channels_with_posts();
    std::optional<Json> send_next(const std::string& channel, const std::stop_token& stop);
    void mark_interrupted_posts();
    void notify_expired_sign_ins();
    void save(const Json& post);
    void notify(const Json& channel, const Json& post);

    store::Profile& profile_;
    const std::span<const Network> networks_;
    bool (*const is_online_)();
    std::mutex mutex_;
    std::condition_variable changed_;
    bool is_sending_ GUARDED_BY(mutex_) = false;
    bool recheck_ GUARDED_BY(mutex_) = false;
};

}  // namespace publishing

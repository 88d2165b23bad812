#include "promotion/publishing/publisher.h"

#include <algorithm>
#include <set>
#include <thread>

#include "base/failure.h"
#include "base/guarded.h"
#include "base/localize.h"
#include "base/text.h"
#include "base/time.h"
#include "promotion/media_store.h"
#include "promotion/publishing/channel.h"
#include "promotion/publishing/due_posts.h"
#include "promotion/publishing/limits.h"
#include "promotion/publishing/posts.h"
#include "promotion/publishing/sign_in.h"
#include "promotion/utc_offset.h"
#include "runs/notification.h"
#include "store/settings.h"

namespace publishing {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr const char* interrupted_message =
    "Tavrel se zavřelo během odesílání. Zkontrolujte, jestli příspěvek vyšel, a případně ho schvalte znovu.";

void set_failed(Json& post, std::string_view reason, bool may_be_published) {
    post["status"] = "failed";
    post["error"] = reason;
    if (may_be_published) post["mayBeOut"] = true;
}

bool is_approved(const Json& post, const std::vector<MediaItem>& media) {
    const std::string_view approved = base::text(post, "mediaDigest");
    if (approved.empty()) return true;
    const MediaDigest now = digest_media(media);
    const Json& sizes = base::member(post, "mediaSizes");
    return now.digest == approved && (!sizes.is_array() || sizes == Json(now.sizes));
}

// Returns the media as they are sent. Fails if they differ from what the user has approved.
std::vector<MediaItem> approved_media(const std::filesystem::path& profile, const Json& channel,
                                      const Json& post) {
    std::vector<MediaItem> media = prepare_outgoing_media(profile, channel, post);
    // Migration: earlier versions stored the digest of the original files.
    if (!is_approved(post, media) && !is_approved(post, open_media(profile, base::texts(post, "media"))))
        throw Failure{"A file of this post changed after approval. Approve the post again."};
    return media;
}

// Gives attachments their names from the library, since the files of copies are named by id.
void name_attachments(Connection& db, std::vector<MediaItem>& media) {
    for (MediaItem& item : media) {
        const Record copy = load_record(db, Table::attachments, item.path.stem().string());
        if (!promotion::is_library_copy(copy)) continue;
        const std::string extension = item.path.extension();
        item.display_name = base::text(*copy, "name");
        if (!base::ascii_lower(item.display_name).ends_with(extension)) item.display_name += extension;
    }
}

void set_sent(Json& post, std::string url) {
    post["url"] = std::move(url);
    post["status"] = "sent";
    post["sentAt"] = base::now_seconds();
}

// Whether the channel has an approved post whose time has come.
bool has_post_to_send(const std::vector<Record>& posts, const Json& channel) {
    return std::ranges::any_of(posts, [&](const Record& post) {
        return base::text_equals(*post, "status", "approved") &&
               base::member(*post, "channelId") == base::member(channel, "id") &&
               base::integer(*post, "at") <= base::now_seconds();
    });
}

// Marks the channel's next due post as "sending" and returns it. From then on, it can't be changed.
std::optional<std::pair<Record, Json>> claim_next(Connection& db, std::string_view channel) {
    for (const DuePost& due : find_due_posts(db, base::now_seconds())) {
        if (!base::text_equals(*due.channel, "id", channel)) continue;
        Json post = *due.post;
        post["status"] = "sending";
        for (const char* const member : {"tries", "error"})  // Migration: left by automatic retries
            post.erase(member);
        save_record(db, Table::attachments, post);
        return std::pair{due.channel, std::move(post)};
    }
    return std::nullopt;
}

}  // namespace

// Sends everything that is due, with one thread for each channel.
class Publisher::Round {
  public:
    Round(Publisher& publisher, const std::stop_token& stop) : publisher_(publisher), stop_(stop) {}

    Json send(std::optional<std::int64_t> utc_offset_minutes) {
        constexpr std::chrono::seconds poll_interval{10};  // while posts are being sent
        attempt([&] { publisher_.prepare(utc_offset_minutes); });
        std::unique_lock lock{publisher_.mutex_};
        while (std::exchange(publisher_.recheck_, false) || !active_channels_.empty()) {
            lock.unlock();
            attempt([&] { serve_waiting_channels(); });
            lock.lock();
            publisher_.changed_.wait_for(lock, poll_interval, [&]() NEEDS_LOCK(publisher_.mutex_) {
                return publisher_.recheck_ || active_channels_.empty();
            });
        }
        publisher_.is_sending_ = false;
        if (failure_) std::rethrow_exception(failure_);
        return std::move(outcomes_);
    }

  private:
    // Keeps the failure for send(). Only the workspace can fail here; then no further channels are served.
    void attempt(const std::function<void()>& work) {
        try {
            work();
        } catch (...) {
            const std::lock_guard lock{publisher_.mutex_};
            failure_ = std::current_exception();
        }
    }

    void serve_waiting_channels() {
        for (const std::string& channel : publisher_.channels_with_posts()) {
            const std::lock_guard lock{publisher_.mutex_};
            if (stop_.stop_requested() || failure_) return;
            if (active_channels_.contains(channel)) continue;
            threads_.emplace_back([=, this] { serve(channel); });
            active_channels_.insert(channel);
        }
    }

    void serve(const std::string& channel) {
        attempt([&] {
            while (const auto post = publisher_.send_next(channel, stop_)) {
                const std::lock_guard lock{publisher_.mutex_};
                outcomes_.push_back({{"id", (*post)["id"]}, {"status", (*post)["status"]}});
            }
        });
        const std::lock_guard lock{publisher_.mutex_};
        active_channels_.erase(channel);
        publisher_.recheck_ = true;  // another post may have been approved just now
        publisher_.changed_.notify_all();
    }

    Publisher& publisher_;
    const std::stop_token& stop_;
    std::set<std::string> active_channels_;
    Json outcomes_ = Json::array();
    std::exception_ptr failure_;
    std::vector<std::jthread> threads_;  // last, because they use the members above
};

Json Publisher::send_due_posts(std::optional<std::int64_t> utc_offset_minutes, const std::stop_token& stop) {
    {
        const std::lock_guard lock{mutex_};
        recheck_ = true;
        changed_.notify_all();
        if (std::exchange(is_sending_, true)) return Json::array();
    }
    return Round{*this, stop}.send(utc_offset_minutes);
}

void Publisher::prepare(std::optional<std::int64_t> utc_offset_minutes) {
    if (utc_offset_minutes)
        promotion::set_utc_offset_minutes(*profile_.workspace.lock(), *utc_offset_minutes);
    mark_interrupted_posts();
    notify_expired_sign_ins();
}

// Returns the channels whose next post can go out now.
std::vector<std::string> Publisher::channels_with_posts() {
    const std::vector<DuePost> all = find_due_posts(*profile_.workspace.lock(), base::now_seconds());
    std::vector<std::string> channels;
    if (all.empty() || !is_online_()) return channels;
    for (const DuePost& due : all)
        if (const std::string_view channel = base::text(*due.channel, "id");
            channels.empty() || channels.back() != channel)
            channels.emplace_back(channel);
    return channels;
}

// Sends the channel's next post and returns it with its outcome, nullopt if nothing more can go out now.
std::optional<Json> Publisher::send_next(const std::string& channel, const std::stop_token& stop) {
    if (stop.stop_requested() || !is_online_()) return std::nullopt;
    auto next = claim_next(*profile_.workspace.lock(), channel);
    if (!next) return std::nullopt;
    auto& [record, post] = *next;
    notify_posts_changed(profile_);
    try {
        set_sent(post,
                 run_signed_in(profile_, *record, [&] { return open_and_deliver(*record, post, stop); }));
    } catch (const std::exception& failure) {
        if (stop.stop_requested()) return std::nullopt;  // the next start marks it as interrupted
        const auto* const publishing_failure = dynamic_cast<const Failure*>(&failure);
        set_failed(post, failure.what(), publishing_failure && publishing_failure->kind == may_be_published);
    }
    save(post);
    notify(*record, post);
    return std::move(post);
}

std::string Publisher::check(std::string_view channel, const std::stop_token& stop) {
    const Record record = load_channel(*profile_.workspace.lock(), channel);
    std::string name =
        run_signed_in(profile_, *record, [&] { return network_of(*record).check(profile_, *record, stop); });
    set_signed_out(profile_, *record, false);
    return name;
}

const Network& Publisher::network_of(const Json& channel) const {
    const auto network = std::ranges::find(networks_, base::text(channel, "platform"), &Network::platform);
    if (network == networks_.end()) throw Failure{"Unknown platform"};
    return *network;
}

std::string Publisher::open_and_deliver(const Json& channel, const Json& post,
                                        const std::stop_token& stop) const {
    std::vector<MediaItem> media = approved_media(profile_.folder, channel, post);
    if (platform_of(channel).isMail) name_attachments(*profile_.workspace.lock(), media);
    return deliver({profile_, channel, post, media, stop});
}

std::string Publisher::deliver(const Posting& posting) const {
    const bool is_story = base::text_equals(posting.post, "placement", "story");
    if (is_story && !platform_of(posting.channel).hasStories)
        throw Failure{"Stories exist only on Instagram and Facebook"};
    const Network& network = network_of(posting.channel);
    if (is_posted_manually(posting.channel))
        throw Failure{"Reddit posts are submitted by you; open the draft on Reddit"};
    return is_story ? network.post_story(posting) : network.post(posting);
}

// Marks interrupted posts as failed. Nothing is being sent at this point, so posts with the status "sending"
// are left from when the app ended or could not save their outcome.
void Publisher::mark_interrupted_posts() {
    {
        const auto db = profile_.workspace.lock();
        std::vector<Record> posts = unsent_posts(*db);
        std::erase_if(posts,
                      [](const Record& post) { return !base::text_equals(*post, "status", "sending"); });
        if (posts.empty()) return;
        for (const Record& record : posts) {
            Json post = *record;
            set_failed(post, interrupted_message, true);
            save_record(*db, Table::attachments, post);
        }
    }
    notify_posts_changed(profile_);
}

// Notifies the user of expired sign-ins. The posts only wait, so no failure would tell the user.
void Publisher::notify_expired_sign_ins() {
    std::vector<Record> expired;
    std::string language;
    {
        const auto db = profile_.workspace.lock();
        const std::vector<Record> posts = unsent_posts(*db);
        expired = load_channels(*db);
        std::erase_if(expired, [&](const Record& channel) {
            return !base::flag(*channel, "enabled") || !has_post_to_send(posts, *channel) ||
                   !record_new_expiry(*db, *channel);
        });
        language = store::interface_language(*db);
    }
    for (const Record& channel : expired) {
        runs::notify(profile_,
                     base::localize_text(language, "posts-need-sign-in",
                                         {std::string{base::text(*channel, "name", "Tavrel")}}),
                     base::localize_text(language, "post-details"), {{"screen", "promo"}});
    }
}

void Publisher::save(const Json& post) {
    save_record(*profile_.workspace.lock(), Table::attachments, post);
    notify_posts_changed(profile_);
}

void Publisher::notify(const Json& channel, const Json& post) {
    const std::string language = store::interface_language(*profile_.workspace.lock());
    const std::vector<std::string> name = {std::string{base::text(channel, "name", "Tavrel")}};
    const auto notify_user = [&](const char* title, std::string_view body) {
        runs::notify(profile_, base::localize_text(language, title, name), std::string{body},
                     {{"screen", "promo"}});
    };
    const Platform& platform = platform_of(channel);
    if (!base::text_equals(post, "status", "sent"))
        notify_user("post-failed", base::first_characters(base::text(post, "error"), 180));
    else if (platform.isMail && platform.isAccount)
        notify_user("draft-saved", base::localize_text(language, "draft-saved-body"));
    else
        notify_user("post-sent", base::collapse_spaces(base::text(post, "text"), 120));
}

}  // namespace publishing

#include "promotion/publishing/publisher.h"

#include <algorithm>

#include "base/failure.h"
#include "base/localize.h"
#include "base/text.h"
#include "base/time.h"
#include "promotion/clock.h"
#include "promotion/publishing/channel.h"
#include "promotion/publishing/due.h"
#include "promotion/publishing/posts.h"
#include "promotion/publishing/reply.h"
#include "runs/notification.h"
#include "store/settings.h"

namespace publishing {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr const char* cut_off =
    "Tavrel se zavřelo během odesílání. Zkontrolujte, jestli příspěvek vyšel, a případně ho schvalte znovu.";

void set_failed(Json& post, std::string_view why, bool may_be_out) {
    post["status"] = "failed";
    post["error"] = why;
    if (may_be_out) post["mayBeOut"] = true;
}

void check_unchanged(const Json& post, const std::vector<MediaItem>& media) {
    const std::string_view approved = base::text(post, "mediaDigest");
    if (approved.empty()) return;
    const MediaDigest now = digest_media(media);
    const Json& sizes = base::member(post, "mediaSizes");
    if (now.digest != approved || (sizes.is_array() && sizes != Json(now.sizes)))
        throw Failure{"A file of this post changed after approval. Approve the post again."};
}

// The next post that is due, marked as on its way. Whoever changes it from now on comes too late.
std::optional<std::pair<Record, Json>> claim_next(Connection& db) {
    const std::vector<Due> due = find_due_posts(db, base::now_seconds());
    if (due.empty()) return std::nullopt;
    Json post = *due.front().post;
    post["status"] = "sending";
    save_record(db, Table::attachments, post);
    return std::pair{due.front().channel, std::move(post)};
}

}  // namespace

Json Publisher::send_due(std::optional<std::int64_t> minutes_from_utc, const std::stop_token& stop) {
    const std::unique_lock alone{sending_, std::try_to_lock};
    if (!alone) return Json::array();
    if (minutes_from_utc) promotion::set_minutes_from_utc(*profile_.workspace.lock(), *minutes_from_utc);
    tell_cut_off();
    Json outcomes = Json::array();
    bool may_wait = true;  // for the network
    while (!stop.stop_requested()) {
        auto next = claim_next(*profile_.workspace.lock());
        if (!next) break;
        auto& [channel, post] = *next;
        tell_of_posts(profile_);
        try {
            post["url"] = deliver_once_online(*channel, post, stop, may_wait);
            post["status"] = "sent";
            post["sentAt"] = base::now_seconds();
        } catch (const std::exception& failure) {
            if (stop.stop_requested()) break;  // the next start says that it was cut off
            const auto* const known = dynamic_cast<const Failure*>(&failure);
            set_failed(post, failure.what(), known && known->kind == may_be_out);
        }
        save(post);
        notify(*channel, post);
        outcomes.push_back({{"id", post["id"]}, {"status", post["status"]}});
    }
    return outcomes;
}

std::string Publisher::check(std::string_view channel, const std::stop_token& stop) {
    const Record record = load_channel(*profile_.workspace.lock(), channel);
    return network_of(*record).check(profile_, *record, stop);
}

const Network& Publisher::network_of(const Json& channel) const {
    const auto network = std::ranges::find(networks_, base::text(channel, "platform"), &Network::platform);
    if (network == networks_.end()) throw Failure{"Unknown platform"};
    return *network;
}

// A computer that has just woken up isn't online yet: what reached nobody goes again once it is.
std::string Publisher::deliver_once_online(const Json& channel, const Json& post, const std::stop_token& stop,
                                           bool& may_wait) const {
    try {
        return open_and_deliver(channel, post, stop);
    } catch (const Failure& failure) {
        if (failure.kind != reached_nobody || !std::exchange(may_wait, false) || !wait_for_network_(stop))
            throw;
    }
    return open_and_deliver(channel, post, stop);
}

std::string Publisher::open_and_deliver(const Json& channel, const Json& post,
                                        const std::stop_token& stop) const {
    const std::vector<MediaItem> media = open_media(profile_.folder, base::texts(post, "media"));
    check_unchanged(post, media);
    return deliver({profile_, channel, post, media, stop});
}

std::string Publisher::deliver(const Posting& posting) const {
    const bool is_story = base::is_text(posting.post, "placement", "story");
    if (is_story && !platform_of(posting.channel).has_stories)
        throw Failure{"Stories exist only on Instagram and Facebook"};
    const Network& network = network_of(posting.channel);
    if (network.platform == "reddit" && !can_post_to_reddit(posting.credentials()))
        throw Failure{"Reddit posts are submitted by you; open the draft on Reddit"};
    return is_story ? network.post_story(posting) : network.post(posting);
}

// Nobody else sends now, so what is on its way has been since the app ended, or since its outcome could not
// be saved.
void Publisher::tell_cut_off() {
    {
        const auto db = profile_.workspace.lock();
        std::vector<Record> posts = unsent_posts(*db);
        std::erase_if(posts, [](const Record& post) { return !base::is_text(*post, "status", "sending"); });
        if (posts.empty()) return;
        for (const Record& record : posts) {
            Json post = *record;
            set_failed(post, cut_off, true);
            save_record(*db, Table::attachments, post);
        }
    }
    tell_of_posts(profile_);
}

void Publisher::save(const Json& post) {
    save_record(*profile_.workspace.lock(), Table::attachments, post);
    tell_of_posts(profile_);
}

void Publisher::notify(const Json& channel, const Json& post) {
    const std::string language = store::interface_language(*profile_.workspace.lock());
    const std::vector<std::string> name = {std::string{base::text(channel, "name", "Tavrel")}};
    const auto say = [&](const char* title, std::string_view body) {
        runs::notify(profile_, base::localize_text(language, title, name), std::string{body},
                     {{"screen", "promo"}});
    };
    const Platform& platform = platform_of(channel);
    if (base::is_text(post, "status", "failed"))
        say("post-failed", base::first_characters(base::text(post, "error"), 180));
    else if (platform.is_mail && platform.is_account)
        say("draft-saved", base::localize_text(language, "draft-saved-body"));
    else
        say("post-sent", base::collapse(base::text(post, "text"), 120));
}

}  // namespace publishing

// Commands for posts and for the channels on which they are published, including mailboxes.
#include "app/commands/areas.h"
#include "app/services.h"
#include "base/failure.h"
#include "mail/inbox.h"
#include "promotion/connected_accounts/accounts.h"
#include "promotion/publishing/channel.h"
#include "promotion/publishing/posts.h"
#include "store/settings_rows.h"

namespace app {

namespace {

std::string id_in(const Json& payload) {
    return std::string{base::text(payload, "id")};
}

// Posts

Json send_due_posts(Services& services, const Json& payload) {
    const Json& minutes = base::member(payload, "utcOffsetMinutes");
    return services.publisher.send_due_posts(
        minutes.is_number_integer() ? std::optional{minutes.get<std::int64_t>()} : std::nullopt);
}

Json list_posts(store::Connection& db, const Json&) {
    return publishing::newest_posts(db);
}

Json update_post(Services& services, const Json& payload) {
    return publishing::update_post(services.profile, payload);
}

Json show_media(Services& services, const Json& payload) {
    const std::string path{base::text(payload, "path")};
    publishing::check_post_media(*services.workspace->lock(), id_in(payload), path);
    services.profile.desktop.allow_for_page(path);
    return true;
}

// Channels

Json list_channels(store::Connection& db, const Json&) {
    Json list = Json::array();
    for (const store::Record& channel : publishing::load_channels(db))
        if (const store::Record shown = store::visible_setting(channel)) list.push_back(*shown);
    return list;
}

Json save_channel(store::Connection& db, const Json& payload) {
    return publishing::save_channel(db, base::member(payload, "value"));
}

Json test_channel(Services& services, const Json& payload) {
    return {{"account", services.publisher.check(id_in(payload))}};
}

Json delete_channel(store::Connection& db, const Json& payload) {
    const std::string id = id_in(payload);
    const store::Record channel = load_record(db, store::Table::settings, id);
    store::Savepoint savepoint{db, "delete_channel"};
    publishing::remove_channel(db, id);
    if (channel) connected_accounts::sign_out_if_unused(db, *channel);
    savepoint.release();
    return true;
}

// Lists the newest messages of a mailbox, as an agent sees them.
Json newest_messages(Services& services, const Json& payload) {
    const store::Record channel = publishing::load_channel(*services.workspace->lock(), id_in(payload));
    if (!base::text_equals(*channel, "platform", "email")) throw Failure{"Channel not found"};
    const mail::Mailbox mailbox = mail::read_mailbox(base::member(*channel, "credentials"));
    Json list = Json::array();
    for (const mail::InboxEntry& listed : mail::newest_messages(mailbox, 10)) {
        list.push_back({{"id", listed.id}});
        if (!listed.message) continue;  // the message is unreadable
        list.back().update({{"date", listed.message->date},
                            {"from", listed.message->sender},
                            {"subject", listed.message->subject.value_or("")}});
    }
    return list;
}

}  // namespace

std::vector<Command> publishing_commands() {
    return {
        {"publish_action", action_and_payload,
         Actions{"Unknown publishing action",
                 {
                     {"tick", send_due_posts},
                     {"posts", list_posts},
                     {"updatePost", update_post},
                     {"showMedia", show_media},
                     {"channels", list_channels},
                     {"saveChannel", save_channel},
                     {"testChannel", test_channel},
                     {"deleteChannel", delete_channel},
                     {"newestMessages", newest_messages},
                 }}},
    };
}

}  // namespace app

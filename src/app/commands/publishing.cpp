// Where agents publish to: for now the mailboxes among it.
#include "app/commands/areas.h"
#include "app/services.h"
#include "mail/channels.h"
#include "mail/inbox.h"

namespace app {

namespace {

std::string channel_of(const Json& payload) {
    return std::string{base::text(payload, "id")};
}

Json channels(store::Connection& db, const Json&) {
    return mail::list_channels(db);
}

Json save_channel(store::Connection& db, const Json& payload) {
    return mail::save_channel(db, base::member(payload, "value"));
}

Json delete_channel(store::Connection& db, const Json& payload) {
    mail::remove_channel(db, channel_of(payload));
    return true;
}

mail::Mailbox mailbox_of(Services& services, const Json& payload) {
    return mail::load_mailbox(*services.workspace->lock(), channel_of(payload));
}

Json test_channel(Services& services, const Json& payload) {
    return {{"account", mail::describe_mailbox(mailbox_of(services, payload))}};
}

// What an agent sees when it looks into the mailbox.
Json newest_messages(Services& services, const Json& payload) {
    Json list = Json::array();
    for (const mail::Listed& listed : mail::newest_messages(mailbox_of(services, payload), 10)) {
        list.push_back({{"id", listed.id}});
        if (!listed.message) continue;  // it can't be read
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
                     {"channels", channels},
                     {"saveChannel", save_channel},
                     {"testChannel", test_channel},
                     {"deleteChannel", delete_channel},
                     {"newestMessages", newest_messages},
                 }}},
    };
}

}  // namespace app

#include "mail/channels.h"

#include "base/failure.h"
#include "store/records.h"
#include "store/settings_rows.h"

namespace mail {

namespace {

using store::Record;
using store::Table;

constexpr std::string_view prefix = "publish-channel:";

}  // namespace

Json list_channels(store::Connection& db) {
    Json list = Json::array();
    for (const Record& channel : store::find_records(db, Table::settings, {.kind = "publish-channel"}))
        if (const Record shown = store::visible_setting(channel)) list.push_back(*shown);
    return list;
}

Mailbox load_mailbox(store::Connection& db, std::string_view channel) {
    const Record row = store::load_record(db, Table::settings, channel);
    if (!row) throw Failure{"Channel not found"};
    if (!base::is_text(*row, "platform", "email")) throw Failure{"This cannot be set up in this version yet"};
    return read_mailbox(base::member(*row, "credentials"));
}

Json save_channel(store::Connection& db, const Json& channel) {
    const std::string_view id = base::text(channel, "id");
    if (!id.starts_with(prefix)) throw Failure{"Invalid channel"};
    const Record stored = store::load_record(db, Table::settings, id);
    if (!stored)
        throw Failure{"New password-based connections are not supported. Use provider authorization instead"};
    Json changed = *stored;
    changed["enabled"] = base::flag(channel, "enabled", true);
    const Record shown = store::visible_setting(std::make_shared<const Json>(changed));
    if (!shown || *shown != channel) throw Failure{"This cannot be set up in this version yet"};
    store::save_record(db, Table::settings, changed);
    return *shown;
}

void remove_channel(store::Connection& db, std::string_view channel) {
    if (!channel.starts_with(prefix)) throw Failure{"Invalid channel"};
    store::Savepoint savepoint{db, "remove_channel"};
    store::delete_record(db, Table::settings, channel);
    for (const Record& agent : store::load_records(db, Table::agents)) {
        const Json& given = base::array(*agent, "publishChannels");
        Json kept = Json::array();
        for (const Json& id : given)
            if (id != channel) kept.push_back(id);
        if (kept.size() == given.size()) continue;
        Json changed = *agent;
        changed["publishChannels"] = std::move(kept);
        store::save_record(db, Table::agents, changed);
    }
    savepoint.release();
}

}  // namespace mail

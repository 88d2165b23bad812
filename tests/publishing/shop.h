#pragma once

#include "base/ids.h"
#include "base/time.h"
#include "promotion/publishing/channel.h"
#include "promotion/publishing/publisher.h"
#include "runs/test_profile.h"
#include "store/failure_of.h"

// Profile of a shop with the channel "publish-channel:x". The test stands in for its network.
class Shop : public testing::Test {
  protected:
    Shop() { save(Table::settings, channel("x")); }

    using Table = store::Table;
    void save(Table table, const Json& record) { save_record(*test.lock(), table, record); }
    Json load(Table table, std::string_view id) {
        const store::Record record = load_record(*test.lock(), table, id);
        return record ? *record : Json();
    }

    static Json channel(const std::string& name, const Json& more = Json::object()) {
        Json record = {{"id", "publish-channel:" + name},
                       {"kind", "publish-channel"},
                       {"name", name},
                       {"platform", "discord"},
                       {"mode", "approve"},
                       {"enabled", true},
                       {"dailyLimit", 3}};
        record["credentials"] = {{"webhook", "https://discord.com/api/webhooks/1/key"}};
        record.update(more);
        return record;
    }
    Json post(const std::string& id, const Json& more = Json::object()) {
        Json record = {{"id", "post-" + id},  {"kind", "post"},         {"channelId", "publish-channel:x"},
                       {"text", id},          {"media", Json::array()}, {"at", 0},
                       {"status", "approved"}};
        record.update(more);
        save(Table::attachments, record);
        return record;
    }
    Json stored(const std::string& id) { return load(Table::attachments, "post-" + id); }

    std::string file(const std::string& name, std::string_view bytes = "bread") const {
        const std::filesystem::path path = files.path / name;
        base::write_file(path, bytes);
        return path;
    }

    TestProfile test;
    const TestFolder files;
};

#include "promotion/tools/server.h"

#include <algorithm>

#include "base/failure.h"
#include "promotion/tools/catalogue.h"
#include "promotion/tools/tools.h"
#include "store/change_log.h"
#include "store/record_index.h"
#include "store/schema.h"
#include "tools/server.h"

namespace media_tools {

namespace {

namespace fs = std::filesystem;

using Function = Json (*)(const Call& call);

using Tool = std::pair<std::string_view, Function>;
constexpr Tool functions[] = {
    {"list_cloud_media", list_cloud_media},
    {"import_cloud_media", import_cloud_media},
    {"list_media", list_media},
    {"view_media", view_media},
    {"prepare_media", prepare_media},
    {"make_cover", make_cover},
    {"make_backdrop", make_backdrop},
    {"set_brand", set_brand},
    {"get_brand", get_brand},
    {"check_post", check_post},
    {"get_insights", get_insights},
    {"audit_library", audit_library},
    {"rename_media", rename_media},
    {"clean_product_photo", clean_product_photo},
    {"preview_post", preview_post},
    {"repurpose_video", repurpose_video},
    {"set_rhythm", set_rhythm},
    {"get_rhythm", get_rhythm},
    {"save_reference", save_reference},
    {"list_references", list_references},
    {"make_newsletter", make_newsletter},
    {"media_job", media_job},
};

// Opens the workspace, which the app has created and may be using.
std::unique_ptr<store::Connection> open(const fs::path& workspace) {
    if (!fs::is_regular_file(workspace)) throw Failure{store::database_failure};
    auto db = std::make_unique<store::Connection>(workspace, store::Connection::read_write);
    if (store::schema_version(*db) != store::newest_schema)
        throw Failure{"Open this workspace in Tavrel before using media tools"};
    db->run_script("PRAGMA foreign_keys=ON; PRAGMA secure_delete=ON;");
    store::open_record_index(*db);
    store::enable_change_log(*db);
    return db;
}

Json call_function(const Call& call, Function function) {
    Json value = function(call);
    if (base::member(value, "content").is_array()) return value;
    return {{"content", Json::array({{{"type", "text"}, {"text", base::serialize_json(value)}}})}};
}

}  // namespace

void serve(const fs::path& workspace, const std::string& task) {
    const fs::path profile = workspace.parent_path();
    if (profile.empty()) throw Failure{"Missing workspace directory"};
    const auto db = open(workspace);
    const auto run = [&](Function function, const Json& arguments) {
        const store::Record record = store::load_record_strict(*db, store::Table::tasks, task);
        if (!record || !base::text_equals(*record, "status", "running") ||
            !base::flag(*record, "mediaPreparation"))
            throw Failure{"This media run is no longer active"};
        return call_function({*db, profile, *record, arguments}, function);
    };
    std::vector<tools::Tool> served;
    for (const Json& descriptor : catalogue()) {
        const Function function =
            std::ranges::find(functions, base::text(descriptor, "name"), &Tool::first)->second;
        served.push_back({descriptor, [=](const Json& arguments) { return run(function, arguments); }});
    }
    tools::serve(tools::media_server, served);
}

}  // namespace media_tools

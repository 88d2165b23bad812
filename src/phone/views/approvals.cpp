#include "phone/views/approvals.h"

#include "accounts/methods.h"
#include "accounts/run_pictures.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/members.h"
#include "phone/views/records.h"
#include "store/task_members.h"

namespace phone {

namespace {

constexpr std::size_t digest_length = 32;

Json with_digest(Json approval, const Json& subject) {
    const std::string seen = base::serialize_json({subject, approval});
    approval["shown"] = base::sha256_hex(seen).substr(0, digest_length);
    return approval;
}

// Includes the modification time: an agent may replace the picture, and phones cache what they have shown.
Json shown_file(const std::string& path) {
    std::error_code ignored;
    const std::string written =
        std::to_string(std::filesystem::last_write_time(path, ignored).time_since_epoch().count());
    const std::string link = image_link(path) + "&written=" + written;
    return {{"name", path.substr(path.rfind('/') + 1)},
            {"written", written},
            {"image", accounts::is_image_file_name(path) ? Json(link) : Json()}};
}

// Returns everything that the agent will read, not shortened: others may have written it so that a part looks
// like the whole.
std::string_view request_of(const Json& task) {
    const std::string_view written = base::text(task, "chatPrompt");
    return written.empty() ? base::text(task, "prompt") : written;
}

}  // namespace

Json run_to_approve(const Json& task) {
    Json rights = base::members(task, {store::task::access, "accessNote", store::task::mode, "isolated",
                                       "mediaPreparation", store::task::work_folder});
    rights["byProgram"] = accounts::method_of(base::member(task, store::task::account)).decides == "program";
    return with_digest({{"text", request_of(task)}, {"rights", std::move(rights)}}, base::member(task, "id"));
}

Json post_to_approve(const Json& post) {
    Json approval =
        base::members(post, {"text", "title", "subject", "to", "placement", "at", "exact", "channelId"});
    approval["media"] = Json::array();
    for (const std::string& path : base::texts(post, "media"))
        approval["media"].push_back(shown_file(path));
    return with_digest(std::move(approval), base::member(post, "id"));
}

void check_shown(const Json& approval, std::string_view shown) {
    if (!base::text_equals(approval, "shown", shown)) throw Failure{changed_message};
}

}  // namespace phone

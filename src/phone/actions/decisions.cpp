#include "phone/actions/decisions.h"

#include "base/failure.h"
#include "phone/views/approvals.h"
#include "promotion/publishing/posts.h"
#include "runs/decision.h"
#include "store/records.h"
#include "store/task_members.h"

namespace phone {

Json decide_run(Computer& computer, const Request& request) {
    const bool approve = base::flag(request.body, "approve");
    const std::string_view shown = base::text(request.body, "shown");
    Json task = runs::decide(computer.profile, computer.queue, base::text(request.body, "taskId"), approve,
                             [&](const Json& waiting) {
                                 if (approve) check_shown(run_to_approve(waiting), shown);
                             });
    task.erase(store::task::messages);
    task.erase(store::task::earlier_messages);
    return task;
}

Json decide_post(Computer& computer, const Request& request) {
    const bool approve = base::flag(request.body, "approve");
    const std::string_view id = base::text(request.body, "postId");
    const store::Record post =
        store::load_record_strict(*computer.profile.workspace.lock(), store::Table::attachments, id);
    if (!post || !base::text_equals(*post, "kind", "post") || !base::text_equals(*post, "status", "draft"))
        throw Failure{"This post is no longer waiting"};
    if (approve) check_shown(post_to_approve(*post), base::text(request.body, "shown"));
    return publishing::update_post(
        computer.profile, {{"id", id}, {"status", approve ? "approved" : "rejected"}}, [&](const Json& now) {
            if (now != *post) throw Failure{changed_message};
        });
}

}  // namespace phone

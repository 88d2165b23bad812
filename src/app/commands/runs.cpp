// Commands for runs, and for the context that they receive.
#include "app/commands/areas.h"
#include "app/services.h"
#include "base/failure.h"
#include "providers/generated_images.h"
#include "runs/decision.h"
#include "runs/folder_commands.h"
#include "runs/new_run.h"
#include "runs/summary.h"
#include "store/records.h"

namespace app {

namespace {

runs::NewRun read_new_run(const Arguments& arguments) {
    const auto text = [&](const char* key) { return arguments.optional_text(key).value_or(""); };
    const auto texts = [&](const char* key) {
        return arguments.optional_texts(key).value_or(std::vector<std::string>{});
    };
    const auto flag = [&](const char* key) { return arguments.optional_boolean(key).value_or(false); };
    return {
        .request = {.conversation = arguments.text("conversationId"),
                    .account = arguments.text("accountId"),
                    .agent = arguments.text("agentId"),
                    .model = arguments.text("model"),
                    .prompt = arguments.text("prompt"),
                    .include_context = arguments.boolean("includeContext"),
                    .branch = arguments.optional_text("branch"),
                    .depends_on = texts("dependsOn"),
                    .role = arguments.optional_text("routeRole"),
                    .include_history = flag("includeHistory"),
                    .files = texts("attachments"),
                    .effort = text("effort"),
                    .plugins = texts("plugins"),
                    .continued = flag("continued"),
                    .restarted_for_task = flag("forTask")},
        .language = text("language"),
        .continue_from = text("continueFrom"),
        .retry_of = text("again"),
        .quick = flag("quick"),
    };
}

Json create_run(Services& services, const Arguments& arguments) {
    return runs::create_run(services.profile, services.queue, read_new_run(arguments));
}

Json decide_run(Services& services, const Arguments& arguments) {
    return runs::decide(services.profile, services.queue, arguments.text("id"), arguments.boolean("approve"));
}

Json cancel_run(Services& services, const Arguments& arguments) {
    runs::cancel(services.profile, services.queue, arguments.text("id"), "user");
    return nullptr;
}

Json merge_run(Services& services, const Arguments& arguments) {
    return runs::merge_run(services.profile, arguments.text("id"), arguments.boolean("apply"));
}

Json revert_run(Services& services, const Arguments& arguments) {
    return runs::revert_run(services.profile, arguments.text("id"),
                            arguments.optional_boolean("undo").value_or(false));
}

// Returns how much of a conversation its next run receives.
Json context_status(store::Connection& db, const Json& payload) {
    return runs::context_status(db, base::text(payload, "conversation"));
}

Json summarize(Services& services, const Json& payload) {
    if (runs::summarize(services.profile, base::text(payload, "conversation"))) services.queue.start_next();
    return context_status(*services.workspace->lock(), payload);
}

Json generated_image(Services& services, const Arguments& arguments) {
    store::Record task;
    {
        const auto db = services.workspace->lock();
        task = store::load_record_strict(*db, store::Table::tasks, arguments.text("id"));
    }
    if (!task) throw Failure{"Task not found"};
    return providers::load_generated_image(services.profile.folder, *task, arguments.uint64("index"));
}

}  // namespace

std::vector<Command> run_commands() {
    return {
        {"create_run",
         {{"conversationId", Kind::text},
          {"accountId", Kind::text},
          {"agentId", Kind::text},
          {"model", Kind::text},
          {"prompt", Kind::text},
          {"includeContext", Kind::boolean},
          {"branch", Kind::optional_text},
          {"dependsOn", Kind::optional_texts},
          {"routeRole", Kind::optional_text},
          {"includeHistory", Kind::optional_boolean},
          {"attachments", Kind::optional_texts},
          {"effort", Kind::optional_text},
          {"quick", Kind::optional_boolean},
          {"plugins", Kind::optional_texts},
          {"forTask", Kind::optional_boolean},
          {"continued", Kind::optional_boolean},
          {"language", Kind::optional_text},
          {"continueFrom", Kind::optional_text},
          {"again", Kind::optional_text}},
         create_run},
        {"decide_run", {{"id", Kind::text}, {"approve", Kind::boolean}}, decide_run},
        {"cancel_run", {{"id", Kind::text}}, cancel_run},
        {"context_action",
         {{"conversation", Kind::text}, {"action", Kind::text}},
         Actions{"Unknown context action", {{"status", context_status}, {"summarize", summarize}}}},
        {"generated_image", {{"id", Kind::text}, {"index", Kind::uint64}}, generated_image},
        {"merge_run", {{"id", Kind::text}, {"apply", Kind::boolean}}, merge_run},
        {"revert_run", {{"id", Kind::text}, {"undo", Kind::optional_boolean}}, revert_run},
    };
}

}  // namespace app

// Commands that import conversations: exports of other services, and sessions of agent programs on this
// computer.
#include "app/commands/areas.h"
#include "app/services.h"
#include "import/chat_files.h"
#include "import/inspection.h"
#include "import/local_work.h"

namespace app {

namespace {

Json inspect_import_files(Session&, const Arguments& arguments) {
    return imports::inspect_files(arguments.texts("paths"));
}

Json begin_import(Services& services, const Arguments& arguments) {
    return services.imports.begin({.path = arguments.text("path"),
                                   .provider = arguments.text("provider"),
                                   .sessions = arguments.optional_texts("sessionEntries")},
                                  arguments.text("accountId"));
}

Json cancel_import(Services& services, const Arguments& arguments) {
    services.imports.cancel(arguments.text("id"));
    return nullptr;
}

Json finish_import(Services& services, const Arguments& arguments) {
    return services.imports.finish(arguments.text("id"), arguments.optional_text("projectId").value_or(""));
}

Json import_chat_files(Services& services, const Arguments& arguments) {
    return imports::import_chat_files(services.profile, arguments.text("path"));
}

Json local_work(Services& services, const Arguments&) {
    return imports::list_local_work(*services.workspace);
}

Json adopt_local_work(Services& services, const Arguments& arguments) {
    return services.imports.adopt(imports::load_local_work(arguments.text("folder")), arguments.text("name"));
}

}  // namespace

std::vector<Command> import_commands() {
    return {
        {"inspect_import_files", {{"paths", Kind::texts}}, inspect_import_files},
        {"begin_import",
         {{"path", Kind::text},
          {"provider", Kind::text},
          {"accountId", Kind::text},
          {"sessionEntries", Kind::optional_texts}},
         begin_import},
        {"cancel_import", {{"id", Kind::text}}, cancel_import},
        {"finish_import", {{"id", Kind::text}, {"projectId", Kind::optional_text}}, finish_import},
        {"import_chat_files", {{"path", Kind::text}}, import_chat_files},
        {"local_work", {}, local_work},
        {"adopt_local_work", {{"folder", Kind::text}, {"name", Kind::text}}, adopt_local_work},
    };
}

}  // namespace app

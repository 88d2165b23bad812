#include "promotion/kit/server.h"

#include "base/failure.h"
#include "promotion/kit/kit.h"
#include "tools/server.h"

namespace marketing {

namespace {

Json read_playbook(const Json& arguments) {
    const Guide* const guide = find_guide(base::text(arguments, "topic"));
    if (!guide || arguments.size() != 1) {
        throw Failure{
            "Choose exactly one listed marketing topic. Paths, code and extra arguments are not accepted."};
    }
    return tools::plain_text(guide->text);
}

}  // namespace

void serve() {
    Json topics = Json::array();
    for (const Guide& guide : guides())
        topics.push_back(guide.topic);
    tools::ServerProfile profile = tools::marketing_playbook_server;
    profile.version = base::text(manifest(), "version");
    tools::serve(profile, {{tools::describe("read_playbook",
                                            "Read one built-in Tavrel marketing guide. No external access, "
                                            "rendering, installation or publishing.",
                                            {{"topic", {{"type", "string"}, {"enum", topics}}}}, {"topic"}),
                            read_playbook}});
}

}  // namespace marketing

#include "promotion/tools/run_tools.h"

#include <fmt/format.h>

#include "media_tools_texts.h"
#include "promotion/tools/catalogue.h"
#include "providers/tool_servers.h"

namespace media_tools {

namespace {

bool has_media(const providers::AgentRun& agent) {
    return agent.purpose.has_tools && base::flag(agent.task(), "mediaPreparation") &&
           !base::flag(agent.task(), "quick");
}

}  // namespace

std::optional<providers::ToolServer> offer_media(const providers::AgentRun& agent) {
    if (!has_media(agent)) return std::nullopt;
    return providers::make_app_server("tavrel_media", tool_names(),
                                      {"--promotion-media-mcp", agent.run.profile().workspace.file().string(),
                                       std::string{base::text(agent.task(), "id")}});
}

std::string media_note(const providers::AgentRun& agent) {
    if (!has_media(agent)) return {};
    const Json& task = agent.task();
    const char* const guides = base::member(task, "promotionKit").is_null()
                                   ? ""
                                   : " Read the matching guide with read_playbook before using them.";
    return fmt::format(
        "{}{}{}\nProjects (brands) you serve in this run, with their ids: {}\n"
        "Granted cloud media sources: {}",
        texts::extras, guides, texts::instructions,
        base::serialize_json(base::member(task, "mediaProjectNames")),
        base::serialize_json(base::member(task, "mediaSources")));
}

}  // namespace media_tools

#include "base/text.h"
#include "providers/codex/codex.h"

namespace providers {

std::vector<std::string> codex_one_shot_arguments(const std::string& model) {
    std::vector<std::string> all = {"exec",
                                    "--json",
                                    "--ephemeral",
                                    "--skip-git-repo-check",
                                    "--ignore-user-config",
                                    "--ignore-rules",
                                    "--disable",
                                    "plugins",
                                    "--disable",
                                    "apps",
                                    "--disable",
                                    "hooks",
                                    "-c",
                                    "mcp_servers={}",
                                    "-c",
                                    R"(web_search="disabled")",
                                    "-c",
                                    "analytics.enabled=false",
                                    "--sandbox",
                                    "read-only"};
    if (!model.empty()) all.insert(all.end(), {"-m", model});
    all.emplace_back("-");
    return all;
}

std::string parse_codex_answer(std::string_view output) {
    std::string answer;
    std::string error_message;  // returned if there is no answer
    for (const std::string_view line : base::lines(output)) {
        const auto event = base::parse_json(line);
        const Json& item = event ? base::member(*event, "item") : Json();
        if (base::text_equals(item, "type", "agent_message")) answer = base::text(item, "text", answer);
        if (event && base::text_equals(*event, "type", "error"))
            error_message = base::text(*event, "message", error_message);
    }
    return answer.empty() ? error_message : answer;
}

}  // namespace providers

#include "base/text.h"
#include "providers/codex/codex.h"

namespace providers {

std::vector<std::string> codex_question(const std::string& model) {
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

std::string codex_answer(std::string_view output) {
    std::string answer;
    std::string complaint;  // error message, in case there is no answer
    for (const std::string_view line : base::lines(output)) {
        const auto event = base::read_json(line);
        const Json& item = event ? base::member(*event, "item") : Json();
        if (base::is_text(item, "type", "agent_message")) answer = base::text(item, "text", answer);
        if (event && base::is_text(*event, "type", "error"))
            complaint = base::text(*event, "message", complaint);
    }
    return answer.empty() ? complaint : answer;
}

}  // namespace providers

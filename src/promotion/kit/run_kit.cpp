#include "promotion/kit/run_kit.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/text.h"
#include "promotion/kit/kit.h"
#include "providers/tool_servers.h"
#include "store/agent_record.h"

namespace marketing {

namespace {

constexpr const char* kit_member = "promotionKit";

std::string describe_kit(std::string_view how_to_read) {
    return fmt::format("\nTavrel marketing kit {} (built in, automatically assigned):\n{}\n{}\n",
                       base::text(manifest(), "version"), base::trim(general_instructions()), how_to_read);
}

bool has_kit(const providers::AgentRun& agent) {
    return agent.purpose.has_tools && !base::member(agent.task(), kit_member).is_null();
}

}  // namespace

bool does_marketing(const runs::Preparation& preparation) {
    return base::member(preparation.task, "teamRunId").is_string()
               ? base::flag(preparation.task, "mediaAgent")
               : store::does_promotion(preparation.db, *preparation.agent);
}

void add_kit(runs::Preparation& preparation) {
    if (!does_marketing(preparation)) return;
    preparation.task[kit_member] = signature();
    // Agent programs get the text when they start (kit_note()).
    if (preparation.method().agent) return;
    preparation.add_context(
        describe_kit("This request has no playbook tool or other execution tools attached. Apply the shared "
                     "marketing guidance to the supplied facts; do not claim to read references or create "
                     "media through unavailable tools."));
}

void check_kit(store::Connection&, const Json& task) {
    const Json& kit = base::member(task, kit_member);
    if (kit.is_null()) return;
    for (const auto& [name, expected] : signature().items()) {
        if (base::member(kit, name) != expected) {
            throw Failure{
                "The marketing kit changed after this request was prepared. Prepare the request again."};
        }
    }
}

std::optional<providers::ToolServer> offer_guides(const providers::AgentRun& agent) {
    if (!has_kit(agent)) return std::nullopt;
    return providers::make_app_server("tavrel_marketing", {"read_playbook"}, {"--marketing-playbook-mcp"});
}

std::string kit_note(const providers::AgentRun& agent) {
    if (!has_kit(agent)) return {};
    std::vector<std::string> topics;
    for (const Guide& guide : guides())
        topics.emplace_back(guide.topic);
    return describe_kit(
        fmt::format("The built-in tavrel_marketing MCP read_playbook tool returns exactly one guide by "
                    "topic: {}. Read the relevant guide when needed, not the entire library. It cannot "
                    "capture, render, browse, authenticate or publish.",
                    base::join(topics, ", ")));
}

}  // namespace marketing

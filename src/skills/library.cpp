#include "skills/library.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/text.h"
#include "skills/servers.h"
#include "skills_texts.h"

namespace skills {

namespace {

constexpr BuiltInSkill all[] = {
    {"code-review", texts::code_review},
    {"security-review", texts::security_review},
    {"bug-fix", texts::bug_fix},
    {"web-qa", texts::web_qa},
    {"release-notes", texts::release_notes},
    {"accessibility-audit", texts::accessibility_audit},
    {"daily-brief", texts::daily_brief},
    {"spend-audit", texts::spend_audit},
    {"invoice-check", texts::invoice_check},
    {"offer-writing", texts::offer_writing},
    {"customer-reply", texts::customer_reply},
    {"meeting-notes", texts::meeting_notes},
    {"contract-review", texts::contract_review},
    {"data-quality", texts::data_quality},
};

}  // namespace

std::string_view BuiltInSkill::description() const {
    constexpr std::string_view key = "\ndescription:";
    const std::string_view rest = text.substr(text.find(key) + key.size());
    return base::trim(rest.substr(0, rest.find('\n')));
}

std::span<const BuiltInSkill> library() {
    return all;
}

const BuiltInSkill* find_built_in_skill(std::string_view name) {
    const auto* const found = std::ranges::find(all, name, &BuiltInSkill::name);
    return found == std::end(all) ? nullptr : found;
}

std::vector<std::string> selected_built_ins(const Json& record) {
    const std::vector<std::string> names = base::texts(record, "tavrelSkills");
    std::vector<std::string> chosen;
    for (const BuiltInSkill& skill : all) {
        if (std::ranges::count(names, skill.name) > 0) chosen.emplace_back(skill.name);
    }
    return chosen;
}

std::string built_in_skills_note(const providers::AgentRun& agent) {
    if (!has_library(agent)) return {};
    std::string text =
        "\nTavrel skills for you (built into Tavrel). When a task matches one, first read the whole skill "
        "with "
        "the read_skill tool of tavrel_skills and follow it; do not read skills the task does not need:\n";
    for (const std::string& name : selected_built_ins(agent.task()))
        text += fmt::format("- {}: {}\n", name, find_built_in_skill(name)->description());
    return text;
}

}  // namespace skills

#include "providers/prompt_additions.h"

#include "accounts/methods.h"
#include "base/sanitize.h"
#include "base/text.h"
#include "providers/agent_process.h"
#include "providers_texts.h"
#include "store/task_members.h"

namespace providers {

namespace {

constexpr std::size_t max_name_characters = 120;

std::span<const Paragraph> paragraphs;

}  // namespace

std::string asking_agent_note(const AgentRun& agent) {
    const auto given = base::optional_text(base::member(agent.task(), "askedBy"), "agentName");
    if (!given) return {};
    const std::string name = base::sanitize_input(*given, max_name_characters);
    return "\nThis message comes from agent " + name + ", not from the user. Answer " + name +
           "; your answer is passed on to them. Never pass on passwords, tokens or .env contents.";
}

std::string temporary_tools_note(const AgentRun& agent) {
    if (!base::flag(agent.task(), store::task::restarted_for_task)) return {};
    if (base::flag(agent.task(), "pluginsForTask")) {
        return "\nYou switched the plugin(s) of this run on for this task only. When the task is done, end "
               "with one short sentence that you are switching them off again so the next messages cost "
               "fewer tokens, and that you will switch them on again when needed.";
    }
    return "\nYou switched your tools on for this task only. When the task is done, end with one short "
           "sentence that you are switching them off again so the next messages cost fewer tokens.";
}

std::string generated_images_note(const AgentRun& agent) {
    if (!agent.program.generates_images || !may_leave_its_folder(agent.rights)) return {};
    const auto folder = agent_home(agent.profile_folder(), agent.account) / "generated_images";
    return "\nA picture you make with your image generation tool is saved as a .png in " + folder.string() +
           " (the newest file in its newest subfolder): copy it with cp to where the user wants it and "
           "convert or resize it there if needed. Never write a picture out as base64 text.";
}

std::string missing_setup_note(const AgentRun& agent) {
    const Json& task = agent.task();
    const bool could_have_it = agent.purpose.may_continue && !base::flag(task, "quick");
    if (!agent.program.setup_note || !could_have_it || base::flag(task, store::task::personal_setup))
        return {};
    return agent.program.setup_note(agent);
}

std::string chat_formatting_note(const AgentRun& agent) {
    if (!agent.purpose.answers_in_chat) return {};
    return std::string{texts::chat_formatting};
}

void set_paragraphs(std::span<const Paragraph> all) {
    paragraphs = all;
}

std::string build_prompt_additions(const AgentRun& agent) {
    std::string text;
    for (const Paragraph& paragraph : paragraphs) {
        text += paragraph.of_run ? paragraph.of_run(agent)
                                 : paragraph.of_records(*agent.run.profile().workspace.lock(), agent.task());
    }
    return text;
}

std::string build_record_additions(store::Connection& db, const Json& task) {
    if (!accounts::method_of(base::member(task, store::task::account)).agent) return {};
    std::string text;
    for (const Paragraph& paragraph : paragraphs)
        if (paragraph.of_records) text += paragraph.of_records(db, task);
    return text;
}

}  // namespace providers

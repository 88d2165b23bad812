#include "runs/messages.h"

#include <algorithm>
#include <fmt/format.h>

#include "accounts/methods.h"
#include "base/local_time.h"
#include "base/sanitize.h"
#include "base/text.h"
#include "base/time.h"
#include "providers/agent_programs.h"
#include "runs/request_text.h"
#include "runs/work_settings.h"
#include "runs_texts.h"
#include "store/chats/messages.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace runs {

namespace {

using base::text;
using base::text_equals;

template <class... Values>
std::string fill(std::string_view pattern, const Values&... values) {
    return fmt::format(fmt::runtime(pattern), values...);
}

const accounts::Method& method_of(const Json& request) {
    return accounts::method_of(base::member(request, store::task::account));
}

// Whether the agent gets Tavrel's tools. Only agent programs do, and not for quick answers.
bool has_tools(const Json& request) {
    return method_of(request).agent && !base::flag(request, "quick");
}

std::string folder_of(const Json& request) {
    return base::to_single_line(
        text(request, store::task::work_copy, text(request, store::task::work_folder, "of this project")));
}

std::string setup(const Json& request) {
    if (!base::flag(request, store::task::personal_setup)) return std::string{texts::own_setup};
    std::string description{texts::personal_setup};
    const std::string_view instructions = text(request, "userInstructions");
    if (!base::trim(instructions).empty()) {
        description += fill(texts::user_instructions, fmt::arg("file", method_of(request).instructions),
                            fmt::arg("instructions", instructions));
    }
    return description;
}

std::string browser(const Json& request, bool full) {
    const std::string_view availability = method_of(request).browser;
    if (!base::flag(request, store::task::browser) || (availability == "needed" && !needs_browser(request)))
        return {};
    return fill(texts::browser,
                fmt::arg("downloads", text(request, "downloadsDir", default_downloads_folder())),
                fmt::arg("table", full ? texts::browser_table : ""));
}

std::string interactive_mode(const Json& request) {
    const bool full = store::rights_of_run(request) == store::Rights::everything;
    const bool decides = method_of(request).decides == "program";
    const std::string_view ask = decides ? texts::approve_for_me : texts::ask;
    return fill(texts::interactive, fmt::arg("mode", full ? texts::full_access : ask),
                fmt::arg("folder", folder_of(request)),
                fmt::arg("setup", setup(request) + browser(request, full)));
}

std::string work_mode(const Json& request) {
    const std::vector<std::string> allowed = base::texts(request, store::task::allowed_programs);
    std::string programs{texts::no_programs};
    if (!allowed.empty()) {
        const bool confined = store::rights_of_run(request) == store::Rights::files;
        programs = fill(confined ? texts::confined_programs : texts::named_programs,
                        fmt::arg("programs", base::join(allowed, ", ")));
    }
    return fill(texts::work, fmt::arg("folder", folder_of(request)), fmt::arg("programs", programs));
}

std::string mode(const Json& request) {
    if (base::flag(request, "quick")) return std::string{texts::quick};
    const store::Rights rights = store::rights_of_run(request);
    if (store::may_leave_its_folder(rights)) return interactive_mode(request);
    if (store::may_change_files(rights)) return work_mode(request);
    return std::string{texts::read_only};
}

std::string projects(const Json& request) {
    if (!has_tools(request) || base::array(base::member(request, store::task::sources), "allowed").empty())
        return {};
    const bool work = store::may_change_files(store::rights_of_run(request));
    return fill(texts::projects, fmt::arg("copy", work ? ", copy_project" : ""),
                fmt::arg("work", work ? texts::projects_work : ""));
}

std::string history(const Json& request) {
    const auto scope = base::optional_text(request, store::task::history);
    if (!scope || !has_tools(request) || !method_of(request).recalls) return {};
    const char* const description = scope->empty()  ? "conversations without a project"
                                    : *scope == "*" ? "all projects"
                                                    : "this project";
    return fill(texts::history, fmt::arg("scope", description),
                fmt::arg("date", base::local_date(base::now_seconds())));
}

std::string form_of_address(const Json& agent) {
    const std::string_view name = base::trim(text(agent, "addressAs"));
    return name.empty() ? std::string{} : fill(texts::address, fmt::arg("name", name));
}

std::string rules(const Json& request) {
    if (!has_tools(request)) return std::string{texts::no_tool_rules};
    const auto* const program = providers::find_agent_program(method_of(request).name);
    const bool has_own = program && !program->steps_instructions.empty();
    return fill(texts::tool_rules, fmt::arg("steps", has_own ? program->steps_instructions : texts::steps)) +
           std::string{texts::this_system};
}

// Returns the language of the user's latest earlier message in which one can be detected.
std::optional<std::string_view> language_of_chat(const Json& request) {
    if (base::member(request, "languageText").is_string()) return std::nullopt;
    const Json& messages = base::array(request, store::task::earlier_messages);
    for (auto message = messages.rbegin(); message != messages.rend(); ++message) {
        if (!text_equals(*message, "role", "user") || !base::member(*message, "content").is_string())
            continue;
        const auto language = detect_language(
            {{"prompt", (*message)["content"]}, {"language", base::member(request, "language")}});
        if (language) return language;
    }
    return std::nullopt;
}

std::string language_rule(const Json& request) {
    const auto rule = [](std::string_view pattern, std::string_view language) {
        return fill(pattern, fmt::arg("language", language)) + std::string{texts::other_languages};
    };
    if (const auto detected = detect_language(request)) return rule(texts::language_detected, *detected);
    auto own = interface_language_name(request);
    if (own == "Polish") own = "Polish (formal address)";
    const bool by_user = !base::member(request, "languageText").is_string();
    if (!by_user && own) return rule(texts::language_not_by_user, *own);
    if (const auto chat = language_of_chat(request)) return rule(texts::language_of_chat, *chat);
    return own ? rule(texts::language_of_interface, *own) : rule(texts::language_unknown, "");
}

bool is_mostly_not_latin(std::string_view message) {
    int letters = 0;
    while (!message.empty() && letters < 10) {
        const char32_t c = base::next_character(message);
        letters += c >= 0x250 && base::is_letter(c);
    }
    return letters == 10;
}

// Returns the language rule in short, to be added to the message: agents that have worked for long forget the
// one in the system message.
std::string reply_note(const Json& request) {
    const auto note = [](std::string_view language) {
        return fmt::format("(Reply in {}, also in your notes while you work.)", language);
    };
    if (const auto detected = detect_language(request)) return note(*detected);
    const auto own = interface_language_name(request);
    if (base::member(request, "languageText").is_string()) return own ? note(*own) : std::string{};
    if (const auto chat = language_of_chat(request)) return note(*chat);
    if (!own) return {};
    if (!is_mostly_not_latin(original_request(request))) return note(*own);
    return fmt::format(
        "(Reply in the language of this message, also in your notes while you work; if unclear, in {}.)",
        *own);
}

std::string earlier_summary(const Json& request) {
    const std::string_view summary = text(request, "earlierSummary");
    if (base::trim(summary).empty()) return {};
    return fill(texts::earlier_summary, fmt::arg("summary", summary));
}

std::string system_text(const Json& agent, const Json& request) {
    std::string description =
        fill(texts::system, fmt::arg("name", text(agent, "name", "Tavrel")),
             fmt::arg("role", text(agent, "role", "assistant")),
             fmt::arg("personality", text(agent, "personality", "Be accurate and concise.")),
             fmt::arg("address", form_of_address(agent)), fmt::arg("mode", mode(request) + projects(request)),
             fmt::arg("history", history(request)),
             fmt::arg("publishing", has_tools(request) ? text(request, "publishing") : ""),
             fmt::arg("rules", rules(request)), fmt::arg("language", language_rule(request)));
    return description.append(text(request, "projectContext")).append(earlier_summary(request));
}

Json user_message(const Json& request) {
    const std::string note = has_tools(request) ? reply_note(request) : std::string{};
    if (note.empty()) return {{"role", "user"}, {"content", base::member(request, "prompt")}};
    return {{"role", "user"}, {"content", fmt::format("{}\n\n{}", text(request, "prompt"), note)}};
}

Json summary_request(const Json& request) {
    Json messages = Json::array({{{"role", "system"}, {"content", texts::summary}}});
    for (const Json& message : base::array(request, store::task::earlier_messages)) {
        if (store::is_turn(message)) messages.push_back(message);
    }
    messages.push_back({{"role", "user"}, {"content", base::member(request, "prompt")}});
    return messages;
}

}  // namespace

Json assemble_messages(const Json& agent, const Json& request) {
    if (base::member(request, "memorySummary").is_string()) return summary_request(request);
    Json messages = Json::array({{{"role", "system"}, {"content", system_text(agent, request)}}});
    for (const Json& message : base::array(request, store::task::earlier_messages))
        messages.push_back(message);
    messages.push_back(user_message(request));
    return messages;
}

}  // namespace runs

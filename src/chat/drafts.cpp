#include "chat/drafts.h"

#include <algorithm>
#include <fmt/format.h>

#include "accounts/limits.h"
#include "base/failure.h"
#include "base/redact.h"
#include "base/text.h"
#include "chat_texts.h"
#include "platform/child.h"
#include "providers/agent_process.h"
#include "providers/agent_programs.h"
#include "providers/user_sign_in.h"
#include "runs/failure_cause.h"
#include "runs/request_text.h"
#include "runs/routing.h"
#include "store/records.h"
#include "store/rights.h"

namespace chat {

namespace {

constexpr std::size_t max_input_length = 6000;
constexpr std::chrono::seconds timeout{120};

std::string prompt_for(const DraftRequest& request, std::string_view input) {
    if (request.kind != "agent" && request.kind != "voice") throw Failure{"Unknown draft"};
    std::string prompt{request.kind == "agent" ? texts::agent_draft : texts::voice_draft};
    const auto language = runs::interface_language_name({{"language", request.language}});
    prompt = base::replace_all(std::move(prompt), "[LANGUAGE]", language.value_or("English"));
    return base::replace_all(std::move(prompt), "[INPUT]", input);  // last: it may contain placeholders
}

bool can_draft(const Json& account) {
    const auto* const program = providers::find_agent_program(base::text(account, "method"));
    return base::text_equals(account, "status", "connected") && program && program->one_shot_arguments;
}

Json choose_account(store::Connection& db, const std::string& id) {
    store::Record used_up;  // used if all accounts report that they are used up
    for (const store::Record& account : store::load_records(db, store::Table::accounts)) {
        if (!can_draft(*account) || (!id.empty() && !base::text_equals(*account, "id", id))) continue;
        if (accounts::read_limits(db, *account).accepts_work) return *account;
        if (!used_up) used_up = account;
    }
    if (!used_up) throw Failure{"Connect a Claude or Codex account first"};
    return *used_up;
}

std::string run_agent_program(const store::Profile& profile, const Json& account, const std::string& prompt) {
    const providers::AgentProgram& kind = providers::agent_program_of(account);
    platform::Program program = providers::prepare_agent(profile.folder, account);
    const std::vector<std::string> arguments = kind.one_shot_arguments(runs::economy_model(account));
    program.arguments.insert(program.arguments.end(), arguments.begin(), arguments.end());
    providers::add_user_sign_in(program, account);
    program.folder = profile.folder / "readonly-runs";
    base::or_fail("Cannot prepare the draft", [&] { base::make_private_folder(program.folder); });
    const platform::Outcome outcome = base::or_fail("Cannot start the CLI for the draft", [&] {
        return platform::run_program(program, prompt, {.timeout = timeout, .output = 8 << 20});
    });
    if (outcome.end_reason == platform::Outcome::timed_out)
        throw Failure{"The draft took too long; try again"};
    if (outcome.end_reason != platform::Outcome::exited) throw Failure{"The CLI did not answer"};
    return kind.parse_one_shot_answer(base::valid_utf8(outcome.output));
}

// Fails with the reason for an unusable answer. Some programs return the account's usage limit or expired
// sign-in as the answer, and then another try doesn't help.
[[noreturn]] void throw_unusable_answer(std::string_view answer) {
    constexpr std::size_t max_notice_length = 400;
    const runs::FailureCause cause = runs::classify_failure(answer.size() < max_notice_length ? answer : "");
    if (cause.is_limit) throw Failure{"The account hit its usage limit: " + base::redacted_summary(answer)};
    if (cause.is_signed_out) throw Failure{"Sign-in expired: renew the sign-in, then check the connection."};
    throw Failure{"The model gave no usable answer; try again"};
}

Json parse_object(std::string_view answer) {
    const std::size_t start = answer.find('{'), end = answer.rfind('}');
    std::optional<Json> object;
    if (start < end && end != answer.npos) object = base::parse_json(answer.substr(start, end - start + 1));
    if (!object || !object->is_object()) throw_unusable_answer(answer);
    return *object;
}

std::string read_text(const Json& answer, const char* name, std::size_t max_length) {
    return std::string{base::first_characters(base::trim(base::text(answer, name)), max_length)};
}

Json parse_agent(const Json& answer) {
    const store::Rights rights = std::min(store::rights_of_agent(answer), store::Rights::asks);
    Json agent = {{"name", read_text(answer, "name", 40)},
                  {"role", read_text(answer, "role", 120)},
                  {"personality", read_text(answer, "instructions", 1500)},
                  {"permission", store::agent_permission_value(rights)},
                  {"browser", base::flag(answer, "browser")}};
    if (agent["name"] == "" || agent["personality"] == "")
        throw Failure{"The model gave no usable agent; try a longer description"};
    return agent;
}

Json parse_voice(const Json& answer) {
    const std::string_view formality = base::text(answer, "formality");
    return {{"tone", read_text(answer, "tone", 1200)},
            {"voiceWords", read_text(answer, "words", 800)},
            {"voiceAvoid", read_text(answer, "avoid", 800)},
            {"formality", formality == "formal" || formality == "informal" ? formality : ""}};
}

}  // namespace

Json write_draft(const store::Profile& profile, const DraftRequest& request) {
    const std::string_view input = base::first_characters(base::trim(request.input), max_input_length);
    if (base::count_characters(input) < 3) throw Failure{"Write a few words first"};
    const std::string prompt = prompt_for(request, input);
    const Json account = choose_account(*profile.workspace.lock(), request.account);
    const Json answer = parse_object(run_agent_program(profile, account, prompt));
    return request.kind == "agent" ? parse_agent(answer) : parse_voice(answer);
}

}  // namespace chat

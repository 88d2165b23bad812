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
#include "providers/persons_sign_in.h"
#include "runs/request_text.h"
#include "runs/routing.h"
#include "runs/why_failed.h"
#include "store/records.h"
#include "store/rights.h"

namespace chat {

namespace {

constexpr std::size_t longest_input = 6000;
constexpr std::chrono::seconds longest_wait{120};

std::string prompt_for(const DraftWish& wish, std::string_view input) {
    if (wish.kind != "agent" && wish.kind != "voice") throw Failure{"Unknown draft"};
    std::string prompt{wish.kind == "agent" ? texts::agent_draft : texts::voice_draft};
    const auto language = runs::interface_language_name({{"language", wish.language}});
    prompt = base::replace_all(std::move(prompt), "[LANGUAGE]", language.value_or("English"));
    return base::replace_all(std::move(prompt), "[INPUT]", input);  // last: it may contain placeholders
}

bool can_draft(const Json& account) {
    const auto* const program = providers::find_agent_program(base::text(account, "method"));
    return base::is_text(account, "status", "connected") && program && program->ask_once;
}

Json choose_account(store::Connection& db, const std::string& id) {
    store::Record used_up;  // used if all accounts report that they are used up
    for (const store::Record& account : store::load_records(db, store::Table::accounts)) {
        if (!can_draft(*account) || (!id.empty() && !base::is_text(*account, "id", id))) continue;
        if (accounts::read_limits(db, *account).take_work) return *account;
        if (!used_up) used_up = account;
    }
    if (!used_up) throw Failure{"Connect a Claude or Codex account first"};
    return *used_up;
}

std::string ask(const store::Profile& profile, const Json& account, const std::string& prompt) {
    const providers::AgentProgram& kind = providers::agent_program_of(account);
    platform::Program program = providers::prepare_agent(profile.folder, account);
    const std::vector<std::string> arguments = kind.ask_once(runs::economy_model(account));
    program.arguments.insert(program.arguments.end(), arguments.begin(), arguments.end());
    providers::bring_persons_sign_in(program, account);
    program.folder = profile.folder / "readonly-runs";
    base::or_say("Cannot prepare the draft", [&] { base::make_private_folder(program.folder); });
    const platform::Outcome outcome = base::or_say("Cannot start the CLI for the draft", [&] {
        return platform::run_program(program, prompt, {.time = longest_wait, .output = 8 << 20});
    });
    if (outcome.ending == platform::Outcome::timed_out) throw Failure{"The draft took too long; try again"};
    if (outcome.ending != platform::Outcome::ended) throw Failure{"The CLI did not answer"};
    return kind.answer_in(base::valid_utf8(outcome.output));
}

// Fails with the reason for an unusable answer. Some programs return the account's usage limit or expired
// sign-in as the answer, and then another try doesn't help.
[[noreturn]] void refuse(std::string_view answer) {
    constexpr std::size_t longest_notice = 400;
    const runs::WhyFailed why = runs::why_failed(answer.size() < longest_notice ? answer : "");
    if (why.is_limit) throw Failure{"The account hit its usage limit: " + base::redacted_summary(answer)};
    if (why.is_signed_out) throw Failure{"Sign-in expired: renew the sign-in, then check the connection."};
    throw Failure{"The model gave no usable answer; try again"};
}

Json object_in(std::string_view answer) {
    const std::size_t start = answer.find('{'), end = answer.rfind('}');
    std::optional<Json> object;
    if (start < end && end != answer.npos) object = base::read_json(answer.substr(start, end - start + 1));
    if (!object || !object->is_object()) refuse(answer);
    return *object;
}

std::string clipped(const Json& answer, const char* name, std::size_t most) {
    return std::string{base::first_characters(base::trim(base::text(answer, name)), most)};
}

Json agent_of(const Json& answer) {
    const store::Rights rights = std::min(store::rights_of_agent(answer), store::Rights::asks);
    Json agent = {{"name", clipped(answer, "name", 40)},
                  {"role", clipped(answer, "role", 120)},
                  {"personality", clipped(answer, "instructions", 1500)},
                  {"permission", store::word_of_agent(rights)},
                  {"browser", base::flag(answer, "browser")}};
    if (agent["name"] == "" || agent["personality"] == "")
        throw Failure{"The model gave no usable agent; try a longer description"};
    return agent;
}

Json voice_of(const Json& answer) {
    const std::string_view formality = base::text(answer, "formality");
    return {{"tone", clipped(answer, "tone", 1200)},
            {"voiceWords", clipped(answer, "words", 800)},
            {"voiceAvoid", clipped(answer, "avoid", 800)},
            {"formality", formality == "formal" || formality == "informal" ? formality : ""}};
}

}  // namespace

Json write_draft(const store::Profile& profile, const DraftWish& wish) {
    const std::string_view input = base::first_characters(base::trim(wish.input), longest_input);
    if (base::count_characters(input) < 3) throw Failure{"Write a few words first"};
    const std::string prompt = prompt_for(wish, input);
    const Json account = choose_account(*profile.workspace.lock(), wish.account);
    const Json answer = object_in(ask(profile, account, prompt));
    return wish.kind == "agent" ? agent_of(answer) : voice_of(answer);
}

}  // namespace chat

#include "memory/memory_entries.h"

#include <algorithm>
#include <fmt/core.h>
#include <set>

#include "base/redact.h"
#include "base/text.h"
#include "base/time.h"
#include "store/private_answers.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/settings.h"
#include "store/tasks.h"

namespace memory {

namespace {

using store::Record;
using store::Table;

constexpr std::string_view refusals[] = {
    "nemohu",
    "nemůžu",
    "nemám přístup",
    "nemám k dispozici",
    "nemám oprávnění",
    "jen pro čtení",
    "pouze pro čtení",
    "jen přístup ke čtení",
    "pouze přístup ke čtení",
    "nemám prohlížeč",
    "zapněte",
    "zapni ",
    "i can't",
    "i cannot",
    "i can not",
    "i don't have access",
    "i do not have access",
    "i don't have a ",
    "read-only access",
    "not available in this run",
    "no access to",
    "turn it on in",
    "enable it in settings",
    "ich kann nicht",
    "kein zugriff",
    "nie mogę",
    "nie mam dostępu",
    "no puedo",
    "no tengo acceso",
    "je ne peux pas",
    "je n'ai pas accès",
    "non posso",
    "non ho accesso",
    "ik kan niet",
    "geen toegang",
    "não posso",
    "não tenho acesso",
};

// Shortens a text and removes credentials, because other agents and services read it.
std::string shorten_and_redact(std::string_view text, std::size_t max_length, std::string_view language) {
    return base::shorten(base::collapse_spaces(base::without_credentials(text, language)), max_length);
}

std::string digest_text(const Json& task, const Json& agent, std::string_view request,
                        std::string_view answer, std::string_view language) {
    const std::string_view role = base::text(agent, "role");
    const std::string_view model = base::text(task, "model");
    return fmt::format("{}{}{} ({}) on {} UTC{}{}{}{}", base::text(agent, "name", "Tavrel"),
                       role.empty() ? "" : ", ", role, model.empty() ? "default model" : model,
                       base::utc_date_time(base::integer(task, "finishedAt")), asked_mark,
                       shorten_and_redact(request, 400, language), answered_mark,
                       shorten_and_redact(answer, 1200, language));
}

void delete_oldest_runs(store::Connection& db, std::string_view project) {
    constexpr std::size_t max_runs = 500;
    const std::vector<std::string> runs = store::find_ids(
        db, Table::memory, {.kind = "run-digest", .project = project, .without_project = project.empty()});
    for (std::size_t i = 0; i + max_runs < runs.size(); ++i)
        store::delete_record(db, Table::memory, runs[i]);
}

}  // namespace

bool is_refusal_answer(std::string_view text) {
    const std::string lowered = base::lower(text);
    return base::count_characters(lowered) <= 600 &&
           std::ranges::any_of(refusals,
                               [&](std::string_view phrase) { return lowered.find(phrase) != lowered.npos; });
}

bool is_visible(const Json& entry, std::string_view project, std::string_view conversation) {
    if (base::flag(entry, "outdated")) return false;
    if (!base::text_equals(entry, "scope", "shared") && base::text(entry, "projectId") != project)
        return false;
    if (conversation.empty()) return true;
    const std::string_view id = base::text(entry, "id");
    const bool is_its_summary = id.starts_with("summary-") && id.substr(8) == conversation;
    return !is_its_summary && base::text(entry, "conversationId") != conversation;
}

std::vector<Record> load_project_entries(store::Connection& db, std::string_view project) {
    std::set<std::string, std::less<>> projects;
    for (const Record& known : store::load_records(db, Table::projects))
        projects.emplace(base::text(*known, "id"));
    std::vector<Record> entries = store::load_records(db, Table::memory);
    std::erase_if(entries, [&](const Record& entry) {
        const std::string_view owner = base::text(*entry, "projectId");
        return (projects.contains(owner) ? owner : std::string_view{}) != project;
    });
    std::ranges::reverse(entries);
    return entries;
}

void remember_run(store::Connection& db, const Json& task, std::string_view request,
                  std::string_view answer) {
    const std::string_view id = base::text(task, "id");
    if (!base::text_equals(task, "status", "completed") || id.empty() || base::trim(answer).empty() ||
        !store::purpose_of(task).answers_in_chat || is_refusal_answer(answer))
        return;
    const std::string_view project = base::text(task, "projectId");
    const Record agent = store::load_record(db, Table::agents, base::text(task, "agentId"));
    Json entry = {
        {"id", fmt::format("auto-{}", id)},
        {"text", digest_text(task, agent ? *agent : Json(), request, answer, store::interface_language(db))},
        {"generated", true},
        {"kind", "run-digest"},
        {"scope", project.empty() ? "shared" : "project"},
        {"projectId", project},
        {"sources", {fmt::format("task:{}", id)}},
        {"conversationId", store::chat_of(task)},
        {"agentId", base::member(task, "agentId")},
        {"accountId", base::member(task, "accountId")},
        {"model", base::member(task, "model")},
        {"createdAt", base::now_seconds()}};
    store::mark_if_private(entry, task);
    store::save_record(db, Table::memory, entry);
    delete_oldest_runs(db, project);
}

}  // namespace memory

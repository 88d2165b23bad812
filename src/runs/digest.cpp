#include "runs/digest.h"

#include <algorithm>
#include <fmt/core.h>

#include "base/text.h"
#include "base/time.h"
#include "runs/request_text.h"
#include "store/records.h"

namespace runs {

namespace {

using store::Table;

constexpr std::string_view kind = "run-digest";
constexpr std::size_t most_kept = 500;

std::string digest_text(store::Connection& db, const Json& task) {
    const store::Record agent = store::load_record(db, Table::agents, base::text(task, "agentId"));
    const std::string_view role = agent ? base::text(*agent, "role") : std::string_view{};
    const auto clip = [](std::string_view text, std::size_t most) {
        return base::shorten(base::collapse(text), most);
    };
    return fmt::format(
        "{}{}{} ({}) on {} UTC{}{}{}{}", agent ? base::text(*agent, "name", "Tavrel") : "Tavrel",
        role.empty() ? "" : ", ", role, base::text(task, "model", "default model"),
        base::utc_date_time(base::integer(task, "finishedAt")), digest_asked,
        clip(original_request(task), 400), digest_answered, clip(base::text(task, "output"), 1200));
}

void drop_oldest(store::Connection& db, std::string_view project) {
    const std::vector<std::string> kept = store::find_ids(
        db, Table::memory, {.kind = kind, .project = project, .without_project = project.empty()});
    for (std::size_t i = 0; i + most_kept < kept.size(); ++i)
        store::delete_record(db, Table::memory, kept[i]);
}

}  // namespace

bool is_refusal(std::string_view answer) {
    static constexpr std::string_view phrases[] = {"nemohu",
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
                                                   "não tenho acesso"};
    const std::string said = base::lower(answer);
    return base::count_characters(said) <= 600 && std::ranges::any_of(phrases, [&](std::string_view phrase) {
               return said.find(phrase) != std::string::npos;
           });
}

void keep_digest(store::Connection& db, const Json& task) {
    const std::string_view id = base::text(task, "id");
    const std::string_view answer = base::text(task, "output");
    if (id.empty() || !base::is_text(task, "status", "completed") || base::trim(answer).empty() ||
        base::member(task, "memorySummary").is_string() || is_refusal(answer))
        return;
    const std::string_view project = base::text(task, "projectId");
    store::save_record(db, Table::memory,
                       {{"id", fmt::format("auto-{}", id)},
                        {"text", digest_text(db, task)},
                        {"generated", true},
                        {"kind", kind},
                        {"scope", project.empty() ? "shared" : "project"},
                        {"projectId", project},
                        {"sources", {fmt::format("task:{}", id)}},
                        {"conversationId", base::member(task, "conversationId")},
                        {"agentId", base::member(task, "agentId")},
                        {"accountId", base::member(task, "accountId")},
                        {"model", base::member(task, "model")},
                        {"createdAt", base::now_seconds()}});
    drop_oldest(db, project);
}

}  // namespace runs

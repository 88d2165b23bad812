#include "memory/project_card.h"

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "store/records.h"

namespace memory {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr const char* sections[] = {"about", "decisions", "now", "brand"};
constexpr std::size_t max_section_length = 4000;
constexpr std::size_t max_proposal_length = 1500;
constexpr std::string_view proposal_kind = "project-card-proposal";

Record load_proposal(Connection& db, std::string_view id) {
    const Record row = store::load_record(db, Table::settings, id);
    return row && base::text_equals(*row, "kind", proposal_kind) ? row : nullptr;
}

std::string with_proposal(const Json& proposal, std::string_view current, std::string_view text) {
    current = base::trim(current);
    if (base::flag(proposal, "replace") || current.empty()) return std::string{text};
    return std::string{current} + '\n' + std::string{text};
}

}  // namespace

Json load_project_card(Connection& db, std::string_view project) {
    const std::string id = "project-card:" + std::string{project};
    if (const Record card = store::load_record(db, Table::settings, id)) return *card;
    Json card = {{"id", id}, {"kind", "project-card"}, {"projectId", project}};
    for (const char* const section : sections)
        card[section] = "";
    return card;
}

Json project_card_with_proposals(Connection& db, std::string_view project) {
    Json proposals = Json::array();
    for (const Record& proposal : store::find_records(db, Table::settings, {.kind = proposal_kind})) {
        if (base::text_equals(*proposal, "projectId", project)) proposals.push_back(*proposal);
    }
    return {{"card", load_project_card(db, project)}, {"proposals", std::move(proposals)}};
}

Json save_project_card(Connection& db, std::string_view project, const Json& changed) {
    Json card = load_project_card(db, project);
    for (const char* const section : sections) {
        const auto text = base::optional_text(changed, section);
        if (!text) continue;
        if (base::count_characters(*text) > max_section_length)
            throw Failure{"A part of the project card can have at most 4000 characters"};
        card[section] = base::trim(*text);
    }
    card["updatedAt"] = base::now_seconds();
    store::save_record(db, Table::settings, card);
    return card;
}

Json accept_card_proposal(Connection& db, std::string_view id, const Json& changed) {
    const Record proposal = load_proposal(db, id);
    if (!proposal) throw Failure{"This proposal is no longer there"};
    const std::string whole =
        changed.is_string() ? changed.get<std::string>() : std::string{base::text(*proposal, "text")};
    const std::string_view text = base::first_characters(base::trim(whole), max_proposal_length);
    if (text.empty()) throw Failure{"Write the text for the project card"};

    const std::string_view project = base::text(*proposal, "projectId");
    const std::string section{base::text(*proposal, "section", "about")};
    const Json card = load_project_card(db, project);
    const std::string next = with_proposal(*proposal, base::text(card, section), text);
    if (base::count_characters(next) > max_section_length) {
        throw Failure{
            "This part of the project card is full (4000 characters). Shorten it first, then accept again"};
    }
    store::Savepoint savepoint{db, "card_proposal"};
    Json saved = save_project_card(db, project, {{section, next}});
    store::force_delete_record(db, Table::settings, id);
    savepoint.release();
    return saved;
}

void dismiss_card_proposal(Connection& db, std::string_view id) {
    if (load_proposal(db, id)) store::force_delete_record(db, Table::settings, id);
}

}  // namespace memory

#include "promotion/references.h"

#include "base/failure.h"

namespace promotion {

using store::Connection;
using store::Record;
using store::Table;

std::vector<Record> references_of(Connection& db, std::string_view project) {
    std::vector<Record> references =
        store::find_records(db, Table::settings, {.id_prefix = "promo-reference-"});
    std::erase_if(references, [&](const Record& one) { return !base::is_text(*one, "projectId", project); });
    return references;
}

void forget_reference(Connection& db, std::string_view id) {
    const Record reference = store::load_needed(db, Table::settings, id);
    if (!reference || !base::is_text(*reference, "kind", "promo-reference"))
        throw Failure{"Record not found"};
    store::delete_record(db, Table::settings, id);
}

void forget_references_of(Connection& db, std::string_view project) {
    for (const Record& reference : references_of(db, project))
        store::delete_record(db, Table::settings, base::text(*reference, "id"));
}

}  // namespace promotion

#include "promotion/references.h"

#include "base/failure.h"

namespace promotion {

using store::Connection;
using store::Record;
using store::Table;

std::vector<Record> project_references(Connection& db, std::string_view project) {
    std::vector<Record> references =
        store::find_records(db, Table::settings, {.id_prefix = "promo-reference-"});
    std::erase_if(references,
                  [&](const Record& one) { return !base::text_equals(*one, "projectId", project); });
    return references;
}

void delete_reference(Connection& db, std::string_view id) {
    const Record reference = store::load_record_strict(db, Table::settings, id);
    if (!reference || !base::text_equals(*reference, "kind", "promo-reference"))
        throw Failure{"Record not found"};
    store::delete_record(db, Table::settings, id);
}

void delete_project_references(Connection& db, std::string_view project) {
    for (const Record& reference : project_references(db, project))
        store::delete_record(db, Table::settings, base::text(*reference, "id"));
}

}  // namespace promotion

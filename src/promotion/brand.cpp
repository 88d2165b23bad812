#include "promotion/brand.h"

#include "base/failure.h"
#include "promotion/media_store.h"

namespace promotion {

namespace {

using store::Record;
using store::Table;

constexpr const char* members[] = {"colors",   "font",      "language",    "tone",
                                   "hashtags", "logoAsset", "logoPosition"};

std::string brand_id(std::string_view project) {
    return "promo-brand-" + std::string{project};
}

}  // namespace

Record load_brand(store::Connection& db, std::string_view project) {
    return store::load_record(db, Table::settings, brand_id(project));
}

void check_logo(store::Connection& db, std::string_view project, std::string_view picture) {
    if (!is_project_picture(store::load_record_strict(db, Table::attachments, picture), project))
        throw Failure{"The logo must be a picture from this project's library"};
}

Json change_brand(store::Connection& db, std::string_view project, const Json& changes) {
    store::Savepoint savepoint{db, "change_brand"};
    if (const Json& logo = base::member(changes, "logoAsset"); logo.is_string())
        check_logo(db, project, logo.get_ref<const std::string&>());
    const Record stored = load_brand(db, project);
    Json brand = stored ? *stored : Json{{"id", brand_id(project)}, {"projectId", project}};
    for (const char* const member : members)
        if (const Json& value = base::member(changes, member); !value.is_null()) brand[member] = value;
    store::save_record(db, Table::settings, brand);
    savepoint.release();
    return brand;
}

}  // namespace promotion

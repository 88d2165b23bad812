#include "promotion/tools/call.h"

#include <algorithm>

#include "base/failure.h"

namespace media_tools {

std::string Call::project() const {
    const std::string id{text("projectId")};
    if (std::ranges::count(promotion::run_projects(run), id) == 0)
        throw Failure{"This project was not granted to this run"};
    return id;
}

store::Record Call::media(std::string_view id, const char* error_message) const {
    store::Record record = store::load_record_strict(db, store::Table::attachments, id);
    if (!promotion::asset_granted_to_run(db, run, record)) throw Failure{error_message};
    return record;
}

std::filesystem::path Call::file_of(const Json& media) const {
    return promotion::check_media_asset_path(profile, media);
}

}  // namespace media_tools

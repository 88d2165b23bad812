#include "promotion/cloud/items.h"

#include "promotion/media_files.h"

namespace cloud {

std::optional<Json> read_item(const Storage& storage, const Json& raw) {
    const auto name = base::optional_text(raw, "name");
    const bool is_folder = storage.is_folder(raw);
    if (!name || (!is_folder && !promotion::is_media(*name))) return std::nullopt;
    if (!base::member(raw, "shortcutDetails").is_null() || !base::member(raw, "remoteItem").is_null())
        return std::nullopt;
    return Json{{"id", base::member(raw, storage.id_member)},
                {"name", *name},
                {"folder", is_folder},
                {"bytes", base::member(raw, "size")}};
}

}  // namespace cloud

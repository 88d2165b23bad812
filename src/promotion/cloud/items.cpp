#include "promotion/cloud/items.h"

#include <algorithm>
#include <filesystem>

#include "base/text.h"

namespace cloud {

namespace {

bool is_media(const std::string& name) {
    constexpr std::string_view endings[] = {".jpg", ".jpeg", ".png", ".webp", ".mp4", ".mov", ".webm"};
    return std::ranges::count(endings, base::ascii_lower(std::filesystem::path{name}.extension().native())) >
           0;
}

}  // namespace

std::optional<Json> read_item(const Storage& storage, const Json& raw) {
    const auto name = base::optional_text(raw, "name");
    const bool is_folder = storage.is_folder(raw);
    if (!name || (!is_folder && !is_media(*name))) return std::nullopt;
    if (!base::member(raw, "shortcutDetails").is_null() || !base::member(raw, "remoteItem").is_null())
        return std::nullopt;
    return Json{{"id", base::member(raw, storage.id)},
                {"name", *name},
                {"folder", is_folder},
                {"bytes", base::member(raw, "size")}};
}

}  // namespace cloud

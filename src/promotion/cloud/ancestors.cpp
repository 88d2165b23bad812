#include <algorithm>

#include "base/failure.h"
#include "promotion/cloud/storage.h"
#include "promotion/connected_accounts/api_calls.h"

namespace cloud {

const std::string& checked_id(const std::string& id) {
    const bool is_plain = std::ranges::all_of(id, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               std::string_view{"-_!."}.find(c) != std::string_view::npos;
    });
    if (id.empty() || id.size() > 500 || !is_plain) throw Failure{"Invalid cloud file identifier"};
    return id;
}

Json find_inside_root(const Source& source, const std::string& id,
                      net::Request (*metadata)(const Source& source, const std::string& id),
                      std::optional<std::string> (*parent)(const Json& item)) {
    constexpr int max_depth = 40;
    const std::string root{base::text(source.account, "rootId")};
    checked_id(root);
    const Json item = connected_accounts::call_api(metadata(source, id), metadata_unavailable);
    if (!base::member(item, "shortcutDetails").is_null() || !base::member(item, "remoteItem").is_null())
        throw Failure{"Cloud shortcuts must be connected as their own explicit source"};
    Json ancestor = item;
    for (int step = 0; step < max_depth; ++step) {
        if (base::text_equals(ancestor, "id", root)) return item;
        const auto parent_id = parent(ancestor);
        if (!parent_id) throw Failure{"Cloud item is outside the selected folder"};
        ancestor = connected_accounts::call_api(metadata(source, *parent_id), metadata_unavailable);
    }
    throw Failure{"Cloud folder ancestry exceeded its safe limit"};
}

}  // namespace cloud

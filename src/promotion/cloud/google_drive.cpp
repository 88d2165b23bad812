#include "net/form.h"
#include "net/hosts.h"
#include "promotion/cloud/storage.h"
#include "promotion/connected_accounts/api_calls.h"

namespace cloud {

namespace {

net::Request request(const Source& source, const std::string& path, const net::Fields& query) {
    return connected_accounts::authorized_request(
        net::service_origin("google-drive") + ("/files" + path) + '?' + net::encode_fields(query),
        source.token);
}

net::Request metadata(const Source& source, const std::string& id) {
    return request(
        source, '/' + checked_id(id),
        {{"fields", "id,name,mimeType,size,parents,shortcutDetails"}, {"supportsAllDrives", "true"}});
}

std::optional<std::string> parent(const Json& item) {
    const Json& parents = base::array(item, "parents");
    if (parents.empty() || !parents[0].is_string()) return std::nullopt;
    return parents[0].get<std::string>();
}

Json find(const Source& source, const std::string& id) {
    return find_inside_root(source, id, metadata, parent);
}

net::Request page(const Source& source, const std::string& folder, const std::optional<std::string>& cursor) {
    net::Fields query{{"q", '\'' + checked_id(folder) + "' in parents and trashed = false"},
                      {"fields", "nextPageToken,files(id,name,mimeType,size,shortcutDetails)"},
                      {"pageSize", "100"},
                      {"supportsAllDrives", "true"},
                      {"includeItemsFromAllDrives", "true"}};
    if (cursor) query.emplace_back("pageToken", *cursor);
    return request(source, "", query);
}

std::optional<std::string> next(const Json& page) {
    return base::optional_text(page, "nextPageToken");
}

bool is_folder(const Json& item) {
    return base::text_equals(item, "mimeType", "application/vnd.google-apps.folder");
}

net::Request download(const Source& source, const std::string& id) {
    return request(source, '/' + checked_id(id), {{"alt", "media"}, {"supportsAllDrives", "true"}});
}

std::string root(const Source& source) {
    const Json item =
        connected_accounts::call_api(request(source, "/root", {{"fields", "id"}}), root_unavailable);
    return std::string{base::text(item, "id")};
}

}  // namespace

const Storage google_drive{.service = "drive",
                           .find = find,
                           .page_request = page,
                           .items_member = "files",
                           .next_cursor = next,
                           .is_inside = nullptr,
                           .id_member = "id",
                           .is_folder = is_folder,
                           .download_request = download,
                           .redirect_purpose = nullptr,
                           .root_folder = root};

}  // namespace cloud

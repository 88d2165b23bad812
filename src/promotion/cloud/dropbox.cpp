#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "net/hosts.h"
#include "promotion/cloud/storage.h"
#include "promotion/connected_accounts/api_calls.h"

namespace cloud {

namespace {

// Returns the path by which Dropbox identifies an item. The root is "" for Dropbox, but "/" in accounts.
std::string checked_path(std::string_view path) {
    if (path == "/") return "";
    while (path.ends_with('/'))
        path.remove_suffix(1);
    const std::vector<std::string_view> segments = base::split(path, '/');
    if (!path.starts_with('/') || path.size() > 1800 || std::ranges::count(segments, ".") > 0 ||
        std::ranges::count(segments, "..") > 0 ||
        path.find_first_of(std::string_view{"\r\n\\\0", 4}) != path.npos)
        throw Failure{"Use an absolute Dropbox folder path"};
    return std::string{path};
}

std::string root_of(const Source& source) {
    return checked_path(base::text(source.account, "rootId"));
}

bool is_within(const std::string& folder, const std::string& path) {
    return path == folder || path.starts_with(folder + '/');
}

net::Request request(const Source& source, const char* path, const Json& body) {
    return connected_accounts::authorized_json_request(std::string{net::service_origin("dropbox")} + path,
                                                       source.token, body);
}

Json find(const Source& source, const std::string& id) {
    const std::string root = root_of(source);
    const std::string path = checked_path(id);
    if (!is_within(root, path)) throw Failure{"Dropbox item is outside the selected folder"};
    if (path.empty()) return {{".tag", "folder"}, {"path_lower", ""}};
    return connected_accounts::call_api(request(source, "/files/get_metadata", {{"path", path}}),
                                        metadata_unavailable);
}

net::Request page(const Source& source, const std::string& folder, const std::optional<std::string>& cursor) {
    if (cursor) return request(source, "/files/list_folder/continue", {{"cursor", *cursor}});
    return request(source, "/files/list_folder",
                   {{"path", checked_path(folder)}, {"recursive", false}, {"limit", 100}});
}

std::optional<std::string> next(const Json& page) {
    return base::flag(page, "has_more") ? base::optional_text(page, "cursor") : std::nullopt;
}

// Whether the item is in the selected folder. A cursor may belong to another folder.
bool is_inside(const Source& source, const Json& id) {
    return id.is_string() && is_within(root_of(source), id.get_ref<const std::string&>());
}

bool is_folder(const Json& item) {
    return base::text_equals(item, ".tag", "folder");
}

net::Request download(const Source& source, const std::string& id) {
    net::Request request = connected_accounts::authorized_request(
        std::string{net::service_origin("dropbox-files")} + "/files/download", source.token, "POST");
    constexpr bool only_ascii = true;  // required in a header
    request.headers.emplace_back("Dropbox-API-Arg",
                                 Json{{"path", checked_path(id)}}.dump(-1, ' ', only_ascii));
    return request;
}

std::string root(const Source&) {
    return "/";
}

}  // namespace

const Storage dropbox{.service = "dropbox",
                      .find = find,
                      .page_request = page,
                      .items_member = "entries",
                      .next_cursor = next,
                      .is_inside = is_inside,
                      .id_member = "path_lower",
                      .is_folder = is_folder,
                      .download_request = download,
                      .redirect_purpose = nullptr,
                      .root_folder = root};

}  // namespace cloud

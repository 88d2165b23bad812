#include "net/form.h"
#include "net/hosts.h"
#include "promotion/cloud/storage.h"
#include "promotion/connected_accounts/api_calls.h"

namespace cloud {

namespace {

// Returns the address of the user's own drive, or of the SharePoint library that they specified.
std::string drive_url(const Source& source) {
    const std::string id{base::text(source.account, "driveId")};
    return net::service_origin("microsoft") + (id.empty() ? "/me/drive" : "/drives/" + checked_id(id));
}

std::string item_url(const Source& source, const std::string& id) {
    return drive_url(source) + "/items/" + checked_id(id);
}

net::Request metadata(const Source& source, const std::string& id) {
    const net::Fields query{{"$select", "id,name,size,file,folder,parentReference,remoteItem"}};
    return connected_accounts::authorized_request(item_url(source, id) + '?' + net::encode_fields(query),
                                                  source.token);
}

std::optional<std::string> parent(const Json& item) {
    return base::optional_text(base::member(item, "parentReference"), "id");
}

Json find(const Source& source, const std::string& id) {
    return find_inside_root(source, id, metadata, parent);
}

net::Request page(const Source& source, const std::string& folder, const std::optional<std::string>& cursor) {
    net::Fields query{{"$top", "100"}, {"$select", "id,name,size,file,folder,remoteItem"}};
    if (cursor) query.emplace_back("$skiptoken", *cursor);
    return connected_accounts::authorized_request(
        item_url(source, folder) + "/children?" + net::encode_fields(query), source.token);
}

// Returns the token of the next page. Microsoft sends a whole URL, but only the token is used, so that it
// can't lead anywhere else.
std::optional<std::string> next(const Json& page) {
    const auto url = net::parse_url(base::text(page, "@odata.nextLink"));
    const auto graph = net::parse_url(net::service_origin("microsoft"));
    if (!url || url->origin() != graph->origin()) return std::nullopt;
    for (const auto& [name, value] : net::decode_fields(url->query.value_or("")))
        if (name == "$skiptoken") return value;
    return std::nullopt;
}

bool is_folder(const Json& item) {
    return base::member(item, "folder").is_object();
}

net::Request download(const Source& source, const std::string& id) {
    return connected_accounts::authorized_request(item_url(source, id) + "/content", source.token);
}

std::string root(const Source& source) {
    const Json item = connected_accounts::call_api(
        connected_accounts::authorized_request(drive_url(source) + "/root?%24select=id", source.token),
        root_unavailable);
    return std::string{base::text(item, "id")};
}

}  // namespace

const Storage onedrive{.service = "onedrive",
                       .find = find,
                       .page_request = page,
                       .items_member = "value",
                       .next_cursor = next,
                       .is_inside = nullptr,
                       .id_member = "id",
                       .is_folder = is_folder,
                       .download_request = download,
                       .redirect_purpose = "onedrive-files",
                       .root_folder = root};

}  // namespace cloud

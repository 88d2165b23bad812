#include "net/form.h"
#include "net/hosts.h"
#include "promotion/cloud/storage.h"
#include "promotion/connected/ask.h"

namespace cloud {

namespace {

// Returns the address of the user's own drive, or of the SharePoint library that they specified.
std::string drive(const Source& source) {
    const std::string id{base::text(source.account, "driveId")};
    return net::outside("microsoft") + (id.empty() ? "/me/drive" : "/drives/" + checked_id(id));
}

std::string address(const Source& source, const std::string& id) {
    return drive(source) + "/items/" + checked_id(id);
}

net::Request metadata(const Source& source, const std::string& id) {
    const net::Fields query{{"$select", "id,name,size,file,folder,parentReference,remoteItem"}};
    return connected::request_to(address(source, id) + '?' + net::write_fields(query), source.token);
}

std::optional<std::string> parent(const Json& item) {
    return base::optional_text(base::member(item, "parentReference"), "id");
}

Json find(const Source& source, const std::string& id) {
    return climb_to_root(source, id, metadata, parent);
}

net::Request page(const Source& source, const std::string& folder, const std::optional<std::string>& cursor) {
    net::Fields query{{"$top", "100"}, {"$select", "id,name,size,file,folder,remoteItem"}};
    if (cursor) query.emplace_back("$skiptoken", *cursor);
    return connected::request_to(address(source, folder) + "/children?" + net::write_fields(query),
                                 source.token);
}

// Returns the token of the next page. Microsoft sends a whole URL, but only the token is used, so that it
// can't lead anywhere else.
std::optional<std::string> next(const Json& page) {
    const auto url = net::read_url(base::text(page, "@odata.nextLink"));
    const auto graph = net::read_url(net::outside("microsoft"));
    if (!url || url->origin() != graph->origin()) return std::nullopt;
    for (const auto& [name, value] : net::read_fields(url->query.value_or("")))
        if (name == "$skiptoken") return value;
    return std::nullopt;
}

bool is_folder(const Json& item) {
    return base::member(item, "folder").is_object();
}

net::Request download(const Source& source, const std::string& id) {
    return connected::request_to(address(source, id) + "/content", source.token);
}

std::string root(const Source& source) {
    const Json item =
        connected::ask(connected::request_to(drive(source) + "/root?%24select=id", source.token), no_root);
    return std::string{base::text(item, "id")};
}

}  // namespace

const Storage onedrive{.service = "onedrive",
                       .find = find,
                       .page = page,
                       .items = "value",
                       .next = next,
                       .is_inside = nullptr,
                       .id = "id",
                       .is_folder = is_folder,
                       .download = download,
                       .files_elsewhere = "onedrive-files",
                       .root = root};

}  // namespace cloud

#pragma once

#include <optional>
#include <string>

#include "net/http.h"
#include "store/connection.h"

namespace cloud {

// An account at the time when its access token was issued. Its `rootId` is the folder that the user selected.
struct Source {
    const Json& account;
    std::string token;
};

// The differences between the services. An item is a service's description of a file or folder.
struct Storage {
    std::string_view service;  // `service` of its accounts

    // Returns the item if it is the selected folder or inside it, otherwise fails.
    Json (*find)(const Source& source, const std::string& id);

    net::Request (*page_request)(const Source& source, const std::string& folder,
                                 const std::optional<std::string>& cursor);
    const char* items_member;  // member of a page with the items
    std::optional<std::string> (*next_cursor)(const Json& page);
    bool (*is_inside)(const Source& source, const Json& id);  // null: all listed items are inside

    const char* id_member;  // member that identifies an item
    bool (*is_folder)(const Json& item);

    net::Request (*download_request)(const Source& source, const std::string& id);
    // Allowed targets of a redirected download (net::allowed_service_url); null: none.
    const char* redirect_purpose;

    std::string (*root_folder)(const Source& source);  // id of the account's top folder
};

extern const Storage google_drive;
extern const Storage onedrive;
extern const Storage dropbox;

// Returns the id of a Google or Microsoft item if it is safe in a URL, otherwise fails.
const std::string& checked_id(const std::string& id);

// Returns the item if following its parents leads to the selected folder, otherwise fails. For services whose
// items name their parent.
Json find_inside_root(const Source& source, const std::string& id,
                      net::Request (*metadata)(const Source& source, const std::string& id),
                      std::optional<std::string> (*parent)(const Json& item));

inline constexpr const char* metadata_unavailable = "Cloud metadata unavailable";
inline constexpr const char* root_unavailable = "Cloud root unavailable";

}  // namespace cloud

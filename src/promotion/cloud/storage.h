#pragma once

#include <optional>
#include <string>

#include "net/http.h"
#include "store/connection.h"

namespace cloud {

// An account as it was when the token was handed out. Its `rootId` names the folder that the person chose.
struct Source {
    const Json& account;
    std::string token;
};

// What differs from service to service. An item is what it says of a file or folder.
struct Storage {
    std::string_view service;  // the accounts' `service`

    // The item, if it lies in the chosen folder or is that folder; fails else.
    Json (*find)(const Source& source, const std::string& id);

    net::Request (*page)(const Source& source, const std::string& folder,
                         const std::optional<std::string>& cursor);
    const char* items;                                        // where they stand in a page
    std::optional<std::string> (*next)(const Json& page);     // the cursor of the page that follows
    bool (*is_inside)(const Source& source, const Json& id);  // null: whatever a folder lists is in it

    const char* id;  // what an item is called by
    bool (*is_folder)(const Json& item);

    net::Request (*download)(const Source& source, const std::string& id);
    const char* files_elsewhere;  // where downloads may be redirected to (net::handed_out); null: nowhere

    std::string (*root)(const Source& source);  // of everything that the account has
};

extern const Storage google_drive;
extern const Storage onedrive;
extern const Storage dropbox;

// What Google and Microsoft call their items may stand in an address; fails for anything else.
const std::string& checked_id(const std::string& id);

// For services whose items name their parent: goes up from the item until it meets the chosen folder.
Json climb_to_root(const Source& source, const std::string& id,
                   net::Request (*metadata)(const Source& source, const std::string& id),
                   std::optional<std::string> (*parent)(const Json& item));

inline constexpr const char* no_metadata = "Cloud metadata unavailable";
inline constexpr const char* no_root = "Cloud root unavailable";

}  // namespace cloud

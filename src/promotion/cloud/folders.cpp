#include "promotion/cloud/folders.h"

#include <algorithm>

#include "base/failure.h"
#include "base/ids.h"
#include "promotion/cloud/items.h"
#include "promotion/connected_accounts/api_calls.h"
#include "promotion/connected_accounts/tokens.h"
#include "promotion/media_files.h"
#include "promotion/publishing/sign_in.h"
#include "store/settings_rows.h"

namespace cloud {

namespace {

Json list(const Storage& storage, const Source& source, const std::string& folder,
          const std::optional<std::string>& cursor) {
    constexpr std::size_t max_cursor_length = 8000;
    storage.find(source, folder);
    if (cursor && cursor->size() > max_cursor_length) throw Failure{"Cloud page cursor is too long"};
    const Json page = connected_accounts::call_api(storage.page_request(source, folder, cursor),
                                                   "Cloud folder unavailable");
    Json items = Json::array();
    int phone_photos = 0;  // not in the list
    for (const Json& raw : base::array(page, storage.items_member)) {
        if (promotion::is_phone_photo(base::text(raw, "name"))) ++phone_photos;
        auto item = read_item(storage, raw);
        if (item && (!storage.is_inside || storage.is_inside(source, (*item)["id"])))
            items.push_back(std::move(*item));
    }
    const auto next = storage.next_cursor(page);
    return {{"folder", folder},
            {"items", std::move(items)},
            {"phonePhotos", phone_photos},
            {"cursor", next ? Json(*next) : Json()}};
}

}  // namespace

const Storage& storage_of(const Json& account, const char* error_message) {
    for (const Storage* const storage : {&google_drive, &onedrive, &dropbox})
        if (base::text_equals(account, "service", storage->service)) return *storage;
    throw Failure{error_message};
}

Json list_folder(const promotion::WorkspaceAccess& workspace, const Json& account,
                 const std::optional<std::string>& folder, const std::optional<std::string>& cursor) {
    const Storage& storage = storage_of(account);
    const std::string root{base::text(account, "rootId")};
    if (root.empty()) throw Failure{"Select a source folder"};
    return publishing::run_signed_in(workspace, account, [&] {
        return list(storage, {account, connected_accounts::token_of_account(workspace, account)},
                    folder.value_or(root), cursor);
    });
}

Json browse(const promotion::WorkspaceAccess& workspace, const Json& account,
            const std::optional<std::string>& folder, const std::optional<std::string>& cursor) {
    const Storage& storage = storage_of(account, "Choose a cloud storage service");
    return publishing::run_signed_in(workspace, account, [&] {
        Json unrestricted = account;
        const Source source{unrestricted, connected_accounts::token_of_account(workspace, account)};
        const std::string root = storage.root_folder(source);
        unrestricted["rootId"] = root;
        return list(storage, source, folder.value_or(root), cursor);
    });
}

Json choose_folder(const promotion::WorkspaceAccess& workspace, const Json& account,
                   const std::string& folder) {
    const Storage& storage = storage_of(account);
    Json chosen = account;
    chosen["rootId"] = folder;
    const Json item = publishing::run_signed_in(workspace, account, [&] {
        return storage.find({chosen, connected_accounts::token_of_account(workspace, account)}, folder);
    });
    if (!storage.is_folder(item)) throw Failure{"Choose a folder as the media source"};
    return workspace.with_connection([&](store::Connection& db) {
        Json stored = *connected_accounts::load_account(db, base::text(account, "id"));
        if (base::member(stored, "revision") != base::member(account, "revision"))
            throw Failure{"Connection changed; choose the folder again"};
        stored.update(
            {{"rootId", folder}, {"folderName", base::member(item, "name")}, {"revision", base::new_uuid()}});
        save_record(db, store::Table::settings, stored);
        return *store::visible_setting(std::make_shared<const Json>(std::move(stored)));
    });
}

}  // namespace cloud

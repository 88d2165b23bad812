#include "promotion/cloud/folders.h"

#include <algorithm>

#include "base/failure.h"
#include "base/ids.h"
#include "promotion/cloud/items.h"
#include "promotion/connected/ask.h"
#include "promotion/connected/tokens.h"
#include "promotion/media_files.h"
#include "promotion/publishing/sign_in.h"
#include "store/settings_rows.h"

namespace cloud {

namespace {

Json list(const Storage& storage, const Source& source, const std::string& folder,
          const std::optional<std::string>& cursor) {
    constexpr std::size_t longest_cursor = 8000;
    storage.find(source, folder);
    if (cursor && cursor->size() > longest_cursor) throw Failure{"Cloud page cursor is too long"};
    const Json page = connected::ask(storage.page(source, folder, cursor), "Cloud folder unavailable");
    Json items = Json::array();
    int phone_photos = 0;  // not in the list
    for (const Json& raw : base::array(page, storage.items)) {
        if (promotion::is_phone_photo(base::text(raw, "name"))) ++phone_photos;
        auto item = read_item(storage, raw);
        if (item && (!storage.is_inside || storage.is_inside(source, (*item)["id"])))
            items.push_back(std::move(*item));
    }
    const auto next = storage.next(page);
    return {{"folder", folder},
            {"items", std::move(items)},
            {"phonePhotos", phone_photos},
            {"cursor", next ? Json(*next) : Json()}};
}

}  // namespace

const Storage& storage_of(const Json& account, const char* refusal) {
    for (const Storage* const storage : {&google_drive, &onedrive, &dropbox})
        if (base::is_text(account, "service", storage->service)) return *storage;
    throw Failure{refusal};
}

Json list_folder(const promotion::Library& library, const Json& account,
                 const std::optional<std::string>& folder, const std::optional<std::string>& cursor) {
    const Storage& storage = storage_of(account);
    const std::string root{base::text(account, "rootId")};
    if (root.empty()) throw Failure{"Select a source folder"};
    return publishing::signed_in(library, account, [&] {
        return list(storage, {account, connected::token_of_account(library, account)}, folder.value_or(root),
                    cursor);
    });
}

Json browse(const promotion::Library& library, const Json& account, const std::optional<std::string>& folder,
            const std::optional<std::string>& cursor) {
    const Storage& storage = storage_of(account, "Choose a cloud storage service");
    return publishing::signed_in(library, account, [&] {
        Json whole = account;
        const Source source{whole, connected::token_of_account(library, account)};
        const std::string root = storage.root(source);
        whole["rootId"] = root;
        return list(storage, source, folder.value_or(root), cursor);
    });
}

Json choose_folder(const promotion::Library& library, const Json& account, const std::string& folder) {
    const Storage& storage = storage_of(account);
    Json chosen = account;
    chosen["rootId"] = folder;
    const Json item = publishing::signed_in(library, account, [&] {
        return storage.find({chosen, connected::token_of_account(library, account)}, folder);
    });
    if (!storage.is_folder(item)) throw Failure{"Choose a folder as the media source"};
    return library.with([&](store::Connection& db) {
        Json stored = *connected::load_account(db, base::text(account, "id"));
        if (base::member(stored, "revision") != base::member(account, "revision"))
            throw Failure{"Connection changed; choose the folder again"};
        stored.update(
            {{"rootId", folder}, {"folderName", base::member(item, "name")}, {"revision", base::new_uuid()}});
        save_record(db, store::Table::settings, stored);
        return *store::visible_setting(std::make_shared<const Json>(std::move(stored)));
    });
}

}  // namespace cloud

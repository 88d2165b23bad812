// Access of agents to the user's cloud folders.
#include <gmock/gmock.h>

#include "networks/web_services.h"
#include "promotion/cloud/folders.h"
#include "promotion/connected_accounts/accounts.h"
#include "promotion/media_store.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

const std::string long_name = std::string(300, 'a') + ".jpg";  // too long for a file name on this system

class CloudFolders : public WebServices {
  protected:
    CloudFolders() {
        // The drive has root/photos/bread.jpg, and a diary outside of the root.
        const auto drive = [this](const char* id, const char* name, const Json& more) {
            Json item{{"id", id}, {"name", name}};
            item.update(more);
            service.on("/drive/v3/files/" + std::string{id}, [=](const net::ServerRequest& request) {
                return request.parameter("alt") == "media" ? net::make_response("image/jpeg", "bread")
                                                           : standins::Service::json(item);
            });
        };
        const Json folder{{"mimeType", "application/vnd.google-apps.folder"}};
        drive("all", "My Drive", folder);
        drive("root", "Shop", {{"mimeType", folder["mimeType"]}, {"parents", {"all"}}});
        drive("photos", "Photos", {{"mimeType", folder["mimeType"]}, {"parents", {"root"}}});
        drive("bread", "Žitný chléb.JPG", {{"parents", {"photos"}}, {"size", "5"}});
        drive("long", long_name.c_str(), {{"parents", {"photos"}}, {"size", "5"}});
        drive("diary", "diary.jpg", {{"parents", {"all"}}, {"size", "5"}});
        service.on(
            "/drive/v3/files",
            Json{{"nextPageToken", "more"},
                 {"files",
                  Json::array({{{"id", "photos"}, {"name", "Photos"}, {"mimeType", folder["mimeType"]}},
                               {{"id", "list"}, {"name", "prices.txt"}},
                               {{"id", "phone"}, {"name", "IMG_1.HEIC"}, {"size", "5"}},
                               {{"id", "link"}, {"name", "a.jpg"}, {"shortcutDetails", {{"a", 1}}}},
                               {{"id", "bread"}, {"name", "bread.jpg"}, {"size", "5"}}})}});

        service.on("/v1.0/me/drive/items/root", Json{{"id", "root"}, {"folder", Json::object()}});
        service.on(
            "/v1.0/me/drive/items/bread",
            Json{{"id", "bread"}, {"name", "bread.jpg"}, {"size", 5}, {"parentReference", {{"id", "root"}}}});
        service.on("/v1.0/me/drive/items/root/children",
                   Json{{"value", Json::array({{{"id", "bread"}, {"name", "bread.jpg"}, {"size", 5}}})},
                        {"@odata.nextLink", "https://graph.microsoft.com/v1.0/x?%24skiptoken=a%2Bb"}});
        service.on("/v1.0/me/drive/items/bread/content", [this](const net::ServerRequest&) {
            return net::ServerResponse{.status = 302, .headers = {{"Location", download_url}}};
        });
        service.on("/file", {net::make_response("image/jpeg", "bread")});

        service.on("/2/files/get_metadata", Json{{".tag", "file"}, {"name", "bread.jpg"}, {"size", 5}});
        service.on(
            "/2/files/list_folder",
            Json{{"entries",
                  Json::array({{{".tag", "file"}, {"name", "b.jpg"}, {"path_lower", "/shop/b.jpg"}},
                               {{".tag", "file"}, {"name", "c.jpg"}, {"path_lower", "/shop2/c.jpg"}}})},
                 {"has_more", true},
                 {"cursor", "c"}});
        service.on("/2/files/download", {net::make_response("image/jpeg", "bread")});
    }

    Json connect_account(const char* name, const char* root = "root") {
        Json source = account(name);
        source["rootId"] = root;
        save(store::Table::settings, source);
        return source;
    }
    std::vector<std::string> names(const Json& page) const {
        std::vector<std::string> found;
        for (const Json& item : page["items"])
            found.push_back(item["name"]);
        return found;
    }
    std::vector<std::filesystem::path> leftover_downloads() const {
        return base::entries_of(shop.folder.path / "promotion-downloads");
    }

    std::string download_url = "https://my.microsoftpersonalcontent.com/file";
};

TEST_F(CloudFolders, ListPhotosFoldersAndTheNextPagesCursor) {
    const Json drive = cloud::list_folder(shop.profile, connect_account("drive"), {}, {});
    EXPECT_THAT(names(drive), ElementsAre("Photos", "bread.jpg"));
    EXPECT_EQ(drive["cursor"], "more");
    EXPECT_EQ(drive["phonePhotos"], 1) << "HEIC photos are not listed, only counted";
    const Json onedrive = cloud::list_folder(shop.profile, connect_account("onedrive"), {}, {});
    EXPECT_THAT(names(onedrive), ElementsAre("bread.jpg"));
    EXPECT_EQ(onedrive["cursor"], "a+b");
    const Json dropbox = cloud::list_folder(shop.profile, connect_account("dropbox", "/shop"), {}, {});
    EXPECT_THAT(names(dropbox), ElementsAre("b.jpg"));
    EXPECT_EQ(dropbox["cursor"], "c");
}

TEST_F(CloudFolders, DenyAccessOutsideTheSelectedFolder) {
    const Json drive = connect_account("drive");
    for (const char* const outside : {"diary", "all"})
        EXPECT_EQ(failure_of([&] { cloud::import_media(shop.profile, drive, outside); }),
                  "Cloud item is outside the selected folder");
    EXPECT_EQ(failure_of([&] { cloud::list_folder(shop.profile, drive, "root' or 'all", {}); }),
              "Invalid cloud file identifier");
    const Json dropbox = connect_account("dropbox", "/shop");
    EXPECT_EQ(failure_of([&] { cloud::list_folder(shop.profile, dropbox, "/shop2", {}); }),
              "Dropbox item is outside the selected folder");
    EXPECT_EQ(failure_of([&] { cloud::import_media(shop.profile, dropbox, "/shop/../diary.jpg"); }),
              "Use an absolute Dropbox folder path");
}

TEST_F(CloudFolders, ImportFilesIntoTheLibrary) {
    const struct {
        Json account;
        const char* item;
        const char* name;
    } cases[] = {{connect_account("drive"), "bread", "Žitný chléb.JPG"},
                 {connect_account("drive"), "long", long_name.c_str()},
                 {connect_account("onedrive"), "bread", "bread.jpg"},
                 {connect_account("dropbox", "/shop"), "/shop/žito.jpg", "bread.jpg"}};
    for (const auto& [from, item, name] : cases) {
        const Json copy = cloud::import_media(shop.profile, from, item);
        EXPECT_EQ(copy["name"], name);
        EXPECT_EQ(copy["projectId"], "shop");
    }
    EXPECT_EQ(request_for("/file").header("authorization"), "")
        << "the download URL needs no token, so it must not get one";
    EXPECT_EQ(request_for("/2/files/download").header("dropbox-api-arg"),
              R"({"path":"/shop/\u017eito.jpg"})");

    download_url = "https://files.example/file";
    EXPECT_EQ(failure_of([&] { cloud::import_media(shop.profile, connect_account("onedrive"), "bread"); }),
              "OneDrive returned an unexpected download host");
    service.on("/2/files/download", {net::make_response("image/jpeg", "a longer bread")});
    EXPECT_EQ(failure_of([&] {
                  cloud::import_media(shop.profile, connect_account("dropbox", "/shop"), "/shop/b.jpg");
              }),
              "Cloud file changed or exceeded its size limit");
    EXPECT_THAT(leftover_downloads(), IsEmpty());

    save(store::Table::attachments, {{"id", "media-all"},
                                     {"kind", "promotion-asset"},
                                     {"projectId", "shop"},
                                     {"bytes", promotion::max_library_bytes}});
    service.on("/2/files/download", [](const net::ServerRequest&) {
        ADD_FAILURE() << "the library is full, so nothing may be downloaded";
        return net::ServerResponse{};
    });
    EXPECT_THAT(failure_of([&] {
                    cloud::import_media(shop.profile, connect_account("dropbox", "/shop"), "/shop/b.jpg");
                }),
                HasSubstr("reached its limit"));
}

TEST_F(CloudFolders, AreSelectedFromTheWholeAccount) {
    service.on("/v1.0/me/drive/root", Json{{"id", "root"}});
    const Json before = connect_account("onedrive", "");
    EXPECT_EQ(cloud::browse(shop.profile, before, {}, {})["folder"], "root");
    EXPECT_EQ(failure_of([&] { cloud::choose_folder(shop.profile, before, "bread"); }),
              "Choose a folder as the media source");
    const Json chosen = cloud::choose_folder(shop.profile, before, "root");
    EXPECT_EQ(chosen["rootId"], "root");
    EXPECT_NE(chosen["revision"], before["revision"]) << "runs with access to the previous folder lose it";
}

TEST_F(CloudFolders, MarkTheAccountWhenItsSignInHasExpired) {
    const Json drive = account("drive");
    service.on("/drive/v3/files/root", {standins::Service::json({{"error", {{"code", 401}}}}, 401)});
    EXPECT_THAT(failure_of([&] { cloud::list_folder(shop.profile, drive, {}, {}); }), HasSubstr("HTTP 401"));
    EXPECT_EQ(setting("promotion-account:drive")["status"], "not-connected");
}

}  // namespace

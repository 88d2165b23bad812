#include "promotion/media_files.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/ids.h"
#include "on_disk.h"
#include "promotion/bakery.h"
#include "promotion/media_use.h"
#include "small_disk.h"
#include "store/failure_of.h"

using promotion::check_media_asset_path;
using promotion::import_chosen_media_files;
using promotion::import_dropped_media;
using promotion::import_selected_media;
using promotion::remove_media_library_copy;
using store::Table;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

TEST(MediaLibrary, CopiesTheSelectedFiles) {
    Bakery bakery;
    const fs::path photo = bakery.file("Chléb ráno.JPG");
    const fs::path link = bakery.pictures.path / "link.mp4";
    fs::create_symlink(photo, link);
    const Json copies = import_chosen_media_files(bakery.profile, "shop", {photo, link});

    const Json& copy = copies[0];
    EXPECT_EQ(copy, bakery.load(Table::attachments, base::text(copy, "id")));
    EXPECT_EQ(copy["name"], "Chléb ráno.JPG");
    EXPECT_EQ(copy["type"], "image");
    EXPECT_EQ(copies[1]["type"], "video");
    EXPECT_EQ(copy["bytes"], 5);
    EXPECT_EQ(copy["runId"], nullptr);
    const fs::path path = check_media_asset_path(bakery.folder.path, copy);
    EXPECT_EQ(path.extension(), ".jpg");
    EXPECT_EQ(base::read_file(path, 10), "bread");
    EXPECT_EQ(base::read_file(photo, 10), "bread");
    EXPECT_TRUE(is_on_disk(path));
}

TEST(MediaLibrary, ConvertsPhonePhotosToJpeg) {
    if (!::dlopen("libheif.so.1", RTLD_LAZY)) GTEST_SKIP() << "this system can't read them";
    Bakery bakery;
    const std::string bytes = base::read_file(fs::path{PICTURES} / "picture.heic", 1000);
    const fs::path photo = bakery.file("Chléb.ráno.HEIC", bytes);
    const Json copy = import_chosen_media_files(bakery.profile, "shop", {photo})[0];
    EXPECT_EQ(copy["name"], "Chléb.ráno.jpg");
    EXPECT_EQ(copy["type"], "image");
    const fs::path path = check_media_asset_path(bakery.folder.path, copy);
    EXPECT_TRUE(base::read_file(path, 10'000).starts_with("\xFF\xD8\xFF"));
    EXPECT_TRUE(base::entries_of(bakery.folder.path / "promotion-media/imports").empty());
    EXPECT_EQ(promotion::store_chat_media_attachment(bakery.profile, "shop", "run", {photo}).at(0)["name"],
              "Chléb.ráno.jpg")
        << "attached in a chat";
    EXPECT_EQ(import_dropped_media(bakery.profile, "shop", "Chléb.avif.HEIC", base::base64(bytes))["name"],
              "Chléb.avif.jpg");
}

TEST(MediaLibrary, ChecksAllFilesBeforeCopyingTheFirst) {
    Bakery bakery;
    const fs::path good = bakery.file("a.png");
    const fs::path pipe = bakery.pictures.path / "pipe.mp4";
    ::mkfifo(pipe.c_str(), 0600);
    const fs::path folder = bakery.pictures.path / "clip.mov";
    fs::create_directory(folder);
    const std::pair<std::vector<fs::path>, const char*> cases[] = {
        {{}, "Choose between one and twenty media files"},
        {std::vector<fs::path>(21, good), "Choose between one and twenty media files"},
        {{good, bakery.file("b.gif")}, "Choose a JPG, PNG, WebP, MP4, MOV or WebM file"},
        {{good, bakery.file("b.heic")}, "Choose a JPG, PNG, WebP, MP4, MOV or WebM file"},
        {{good, bakery.file(".webm")}, "Choose a JPG, PNG, WebP, MP4, MOV or WebM file"},
        {{good, "photo.jpg"}, "Drop local files, not web addresses or relative paths"},
        {{good, "/nowhere/photo.jpg"}, "Dropped file is unavailable; save the attachment locally first"},
        {{good, bakery.file("empty.png", "")}, "Media must be non-empty files no larger than 512 MB"},
        {{good, pipe}, "Media must be non-empty files no larger than 512 MB"},
        {{good, folder}, "Media must be non-empty files no larger than 512 MB"},
    };
    for (const auto& [files, error] : cases)
        EXPECT_EQ(failure_of([&] { import_chosen_media_files(bakery.profile, "shop", files); }), error);
    EXPECT_EQ(failure_of([&] { import_chosen_media_files(bakery.profile, "gone", {}); }),
              "Choose an existing project");
    // An agent's tool can pass a pipe, too.
    EXPECT_EQ(failure_of([&] { import_selected_media(bakery.profile, "shop", pipe); }),
              "Cannot inspect selected media");
    EXPECT_EQ(bakery.files_in_library(), 0);
}

TEST(MediaLibrary, ImportsDroppedContentWithoutAFile) {
    Bakery bakery;
    const auto drop = [&](const std::string& name, const std::string& bytes) {
        return import_dropped_media(bakery.profile, "shop", name, bytes);
    };
    EXPECT_EQ(drop("rolls.webp", base::base64("rolls"))["name"], "rolls.webp");
    EXPECT_EQ(failure_of([&] { drop("../rolls.webp", base::base64("x")); }), "Invalid dropped file name");
    EXPECT_EQ(failure_of([&] { drop("rolls.webp", "?"); }), "Cannot read dropped attachment");
    EXPECT_EQ(failure_of([&] { drop("rolls.webp", ""); }),
              "Dropped attachment must be non-empty and at most 16 MiB");
    EXPECT_TRUE(base::entries_of(bakery.folder.path / "promotion-media/imports").empty());
}

TEST(MediaLibrary, IsLimitedToFiveHundredFilesAndTwoGigabytes) {
    Bakery bakery;
    const auto add = [&](const std::string& id, std::uint64_t bytes, const char* project = "shop") {
        promotion::save_media_asset_within_limit(
            *bakery.lock(),
            {{"id", "media-" + id}, {"kind", "promotion-asset"}, {"projectId", project}, {"bytes", bytes}});
    };
    constexpr std::uint64_t all = 2ULL << 30;
    add("elsewhere", all, "other");
    add("large", all - 10);
    EXPECT_THAT(failure_of([&] { add("too-much", 11); }), HasSubstr("reached its limit"));
    add("last", 10);
    for (int i = 2; i < 500; ++i)
        add(std::to_string(i), 0);
    EXPECT_THAT(failure_of([&] { add("one-more", 0); }), HasSubstr("reached its limit"));
    EXPECT_THAT(failure_of([&] { import_selected_media(bakery.profile, "shop", bakery.file("a.png")); }),
                HasSubstr("reached its limit"));
    EXPECT_EQ(bakery.files_in_library(), 0);
}

TEST(MediaLibrary, RejectsPathsOutsideItsFolder) {
    Bakery bakery;
    const fs::path library = promotion::library_folder(bakery.folder.path);
    const auto failure = [&](const Json& copy) {
        return failure_of([&] { check_media_asset_path(bakery.folder.path, copy); });
    };
    EXPECT_EQ(failure({{"path", "x"}}), "Media library unavailable");
    bakery.copy("a.png");
    fs::create_symlink(bakery.file("private.png"), library / "link.png");
    EXPECT_EQ(failure(Json::object()), "Missing asset path");
    EXPECT_EQ(failure({{"path", library / "gone.png"}}), "Media file is unavailable");
    EXPECT_EQ(failure({{"path", library / "link.png"}}), "Media asset is outside its library");
    EXPECT_EQ(failure({{"path", library}}), "Media asset is outside its library");
    EXPECT_EQ(failure({{"path", library.native() + "-2"}}), "Media file is unavailable");
}

TEST(MediaLibrary, DoesNotRemoveACopyThatIsInUse) {
    Bakery bakery;
    const std::string id = bakery.copy("a.png");
    // Posts store the path of a copy with all links resolved, which can differ from the path in the profile.
    const fs::path file = promotion::library_copy_path(bakery.profile, id);
    const std::pair<Table, Json> users[] = {
        {Table::attachments,
         {{"id", "post-1"}, {"kind", "post"}, {"media", {"/elsewhere" / file.filename()}}}},
        {Table::attachments,
         {{"id", "media-job-1"}, {"kind", "promotion-media-job"}, {"status", "working"}, {"sources", {id}}}},
        {Table::tasks, {{"id", "t"}, {"status", "waiting-approval"}, {"mediaAssets", {id}}}},
    };
    for (const auto& [table, user] : users) {
        bakery.save(table, user);
        EXPECT_THAT(failure_of([&] { remove_media_library_copy(bakery.profile, id); }),
                    HasSubstr("is used by a post or active task"));
        EXPECT_TRUE(fs::exists(file));
        delete_record(*bakery.lock(), table, base::text(user, "id"));
    }
    bakery.save(Table::tasks, {{"id", "t"}, {"status", "completed"}, {"mediaAssets", {id}}});
    for (const char* const status : {"sent", "rejected"}) {
        bakery.save(
            Table::attachments,
            {{"id", std::string{"post-"} + status}, {"kind", "post"}, {"status", status}, {"media", {file}}});
    }
    const fs::path small = bakery.folder.path / "promotion-media" / "small" / (id + ".jpg");
    base::make_private_folder(small.parent_path());
    base::write_file(small, "what the page shows of it");
    remove_media_library_copy(bakery.profile, id);
    EXPECT_FALSE(fs::exists(small));
    EXPECT_EQ(bakery.load(Table::attachments, id), nullptr);
    EXPECT_EQ(bakery.files_in_library(), 0);
    EXPECT_EQ(failure_of([&] { remove_media_library_copy(bakery.profile, id); }), "Media not found");
}

TEST(MediaLibrary, IsDeletedWithItsProjectExceptForMediaOfPosts) {
    Bakery bakery;
    const std::string shown = bakery.copy("shown.png");
    const std::string gone = bakery.copy("gone.png");
    bakery.save(Table::projects, {{"id", "other"}});
    const std::string other =
        import_selected_media(bakery.profile, "other", bakery.file("other.png"))["id"].get<std::string>();
    bakery.save(Table::attachments, {{"id", "post-1"},
                                     {"kind", "post"},
                                     {"media", {promotion::library_copy_path(bakery.profile, shown)}}});
    promotion::delete_project_media(*bakery.lock(), "shop");
    EXPECT_EQ(bakery.load(Table::attachments, gone), nullptr);
    EXPECT_NE(bakery.load(Table::attachments, shown), nullptr);
    EXPECT_NE(bakery.load(Table::attachments, other), nullptr);
    EXPECT_EQ(bakery.files_in_library(), 3);  // kept in case an older copy of the workspace is restored
}

TEST(MediaLibrary, RemovesACopyWhoseFileIsMissing) {
    Bakery bakery;
    const std::string id = bakery.copy("a.png");
    fs::remove_all(promotion::library_folder(bakery.folder.path));
    remove_media_library_copy(bakery.profile, id);
    EXPECT_EQ(bakery.load(Table::attachments, id), nullptr);
}

TEST(MediaLibrary, RemovesCopiesOnAFullDisk) {
    const SmallDisk disk;
    if (!disk) GTEST_SKIP() << "needs to mount a disk";
    Bakery bakery;
    const std::string id = import_selected_media(bakery.profile, "shop",
                                                 bakery.file("film.mp4", std::string(2 << 20, 'x')))["id"];
    disk.fill();
    remove_media_library_copy(bakery.profile, id);
    EXPECT_EQ(bakery.load(Table::attachments, id), nullptr);
    EXPECT_GT(disk.free(), 1 << 20);
}

TEST(MediaLibrary, ExportsACopyWithoutDamagingExistingFiles) {
    struct Chooser : NoDesktop {
        std::vector<fs::path> choose(const platform::FileDialog& dialog) override {
            proposed = dialog.file_name;
            return chosen;
        }
        std::string proposed;
        std::vector<fs::path> chosen;
    } desktop;
    Bakery bakery;
    store::Profile profile{bakery.folder.path, *bakery.workspace, desktop, bakery.active, [](auto, auto&) {}};
    const std::string id = bakery.copy("a.png");
    EXPECT_FALSE(promotion::export_media_library_copy(profile, id));
    EXPECT_EQ(desktop.proposed, "a.png");
    Json renamed = bakery.load(Table::attachments, id);
    renamed["name"] = "Rye 1.5 kg";
    bakery.save(Table::attachments, renamed);
    EXPECT_FALSE(promotion::export_media_library_copy(profile, id));
    EXPECT_EQ(desktop.proposed, "Rye 1.5 kg.png");

    const fs::path other = bakery.file("b.png", "before");
    desktop.chosen = {other};
    EXPECT_EQ(promotion::export_media_library_copy(profile, id), other);
    EXPECT_EQ(base::read_file(other, 10), "bread");

    // Another path to the same file: writing to it would empty the copy.
    const fs::path file = promotion::library_copy_path(profile, id);
    desktop.chosen = {file.parent_path() / "." / file.filename()};
    EXPECT_EQ(failure_of([&] { promotion::export_media_library_copy(profile, id); }),
              "Choose a new destination for the copy");
    EXPECT_EQ(base::read_file(file, 10), "bread");

    desktop.chosen = {"/proc/a.png"};
    EXPECT_EQ(failure_of([&] { promotion::export_media_library_copy(profile, id); }),
              "Cannot export media copy");
}

TEST(MediaLibrary, ImportsMediaAttachedInAChat) {
    Bakery bakery;
    const auto copies = promotion::store_chat_media_attachment(
        bakery.profile, "shop", "run",
        {bakery.file("offer.pdf"), bakery.file("a.jpg"), bakery.file("b.MOV")});
    ASSERT_EQ(copies.size(), 2);
    EXPECT_EQ(copies[1]["runId"], "run");
    EXPECT_EQ(copies[1]["chatMedia"], true);
    EXPECT_EQ(copies[1], bakery.load(Table::attachments, base::text(copies[1], "id")));

    const fs::path library_name = bakery.pictures.path / "From the library.jpg";
    fs::create_hard_link(base::text(copies[0], "path"), library_name);
    EXPECT_THAT(promotion::store_chat_media_attachment(bakery.profile, "shop", "next", {library_name}),
                ElementsAre(copies[0]))
        << "the library already contains this file";
}

// An agent may always use media from its own chat, but the library only while the user allows it.
TEST(MediaLibrary, AllowsARunOnlyTheMediaGrantedToIt) {
    Bakery bakery;
    const Json task = {{"id", "run"},
                       {"projectId", "shop"},
                       {"mediaProjects", {"cafe", 7, "shop"}},
                       {"mediaAssets", {"listed", "elsewhere"}},
                       {"mediaChatAssets", {"earlier", "elsewhere"}}};
    EXPECT_THAT(promotion::run_projects(task), ElementsAre("cafe", "shop"));
    EXPECT_THAT(promotion::run_projects({{"projectId", "shop"}, {"mediaProjects", {"cafe"}}}),
                ElementsAre("shop", "cafe"));

    struct Case {
        Json copy;
        bool open;    // allowed if agents may use the library
        bool closed;  // allowed if they may not
    };
    const Case cases[] = {
        {{{"id", "made"}, {"runId", "run"}}, true, false},
        {{{"id", "sent"}, {"runId", "run"}, {"chatMedia", true}}, true, true},
        {{{"id", "listed"}}, true, false},
        {{{"id", "earlier"}}, true, true},
        {{{"id", "other"}}, false, false},
        {{{"id", "elsewhere"}, {"projectId", "bank"}}, false, false},
        {{{"id", "listed"}, {"kind", "promotion-media-job"}}, false, false},
    };
    for (const bool is_open : {true, false}) {
        if (!is_open) promotion::set_media_access(*bakery.lock(), "shop", false);
        for (const Case& one : cases) {
            Json copy = {{"kind", "promotion-asset"}, {"projectId", "shop"}};
            copy.update(one.copy);
            EXPECT_EQ(promotion::asset_granted_to_run(*bakery.lock(), task, std::make_shared<Json>(copy)),
                      is_open ? one.open : one.closed)
                << one.copy << is_open;
        }
    }
}

TEST(MediaLibrary, ListsTheSourcesOfACopy) {
    Bakery bakery;
    bakery.save(Table::agents, {{"id", "mia"}, {"promotionKit", true}, {"projects", {"shop"}}});
    bakery.save(Table::agents, {{"id", "tom"}, {"publishChannels", {"mailbox"}}, {"projects", {"shop"}}});
    bakery.save(Table::settings, {{"id", "mailbox"}, {"platform", "email"}});
    bakery.save(Table::agents, {{"id", "eva"}, {"publishChannels", {"x"}}, {"projects", {"bank"}}});
    const std::string photo = bakery.copy("photo.jpg");
    const std::string square = bakery.copy("square.jpg");
    const std::string reel = bakery.copy("reel.mp4");
    const auto made_from = [&](const std::string& id, const Json& sources) {
        Json copy = bakery.load(Table::attachments, id);
        if (id == square) copy["name"] = "On a square";  // agents choose such names
        copy["sources"] = sources;
        bakery.save(Table::attachments, copy);
    };
    made_from(photo, {reel});  // a cycle
    made_from(square, {photo});
    made_from(reel, {square, "media-gone", photo});
    std::vector<std::string> names;
    for (const Json& source : promotion::collect_revision_sources(bakery.profile, reel, "mia"))
        names.push_back(source["name"]);
    EXPECT_THAT(names, ElementsAre("reel.mp4", "On a square.jpg", "photo.jpg"));
    EXPECT_EQ(failure_of([&] { promotion::collect_revision_sources(bakery.profile, reel, "tom"); }),
              "Choose a promotion agent");
    EXPECT_EQ(failure_of([&] { promotion::collect_revision_sources(bakery.profile, reel, "eva"); }),
              "Choose an agent assigned to this media's project");
}

TEST(MediaLibrary, ReplacesTheMediaOfAPost) {
    Bakery bakery;
    bakery.save(Table::tasks, {{"id", "run"}, {"projectId", "shop"}});
    bakery.save(Table::attachments,
                {{"id", "post-1"}, {"kind", "post"}, {"status", "draft"}, {"mediaDigest", "x"}});
    const std::string photo = bakery.copy("photo.jpg");
    const auto attach = [&](const Json& ids, const char* run = "run") {
        return promotion::attach_to_post(bakery.profile,
                                         {{"postId", "post-1"}, {"taskId", run}, {"assetIds", ids}});
    };
    const Json post = attach({photo});
    EXPECT_THAT(post["media"], ElementsAre(promotion::library_copy_path(bakery.profile, photo).string()));
    EXPECT_EQ(post["mediaDigest"], nullptr);
    EXPECT_EQ(failure_of([&] { attach({photo, "media-gone"}); }), "Media must belong to this post's project");
    EXPECT_EQ(failure_of([&] { attach(Json(5, photo)); }), "Choose at most four files");
    EXPECT_EQ(bakery.load(Table::attachments, "post-1"), post);

    bakery.save(Table::projects, {{"id", "garden"}, {"name", "Garden"}});
    using Case = std::pair<Json, bool>;
    for (const auto& [project, takes] :
         {Case{"garden", false}, {"gone", true}, {"", true}, {nullptr, true}}) {
        bakery.save(Table::attachments,
                    {{"id", "post-1"}, {"kind", "post"}, {"status", "draft"}, {"projectId", project}});
        EXPECT_EQ(failure_of([&] { attach({photo}, "deleted"); }),
                  takes ? "" : "Media must belong to this post's project")
            << project;
    }

    bakery.save(Table::attachments, {{"id", "post-1"}, {"kind", "post"}, {"status", "approved"}});
    EXPECT_EQ(failure_of([&] { attach(Json::array()); }), "Only unapproved posts can change media");
}

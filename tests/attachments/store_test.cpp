#include "attachments/store.h"

#include <fstream>
#include <sys/stat.h>
#include <thread>

#include "attachments/folder_scan.h"
#include "attachments/previews.h"
#include "attachments/zip_file.h"
#include "base/files.h"
#include "on_disk.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"

namespace attachments {
namespace {

namespace fs = std::filesystem;

struct Store : testing::Test {
    fs::path create_file(const fs::path& name, std::string_view content = "x") {
        const fs::path path = folder.path / "given" / name;
        fs::create_directories(path.parent_path());
        std::ofstream{path} << content;
        return path;
    }
    fs::path create_sparse_file(const fs::path& name, std::uintmax_t size) {
        const fs::path path = create_file(name);
        fs::resize_file(path, size);
        return path;
    }
    std::vector<StoredAttachment> store(const std::vector<fs::path>& sources) {
        return store_attachments(profile, conversation_folder(profile, "chat"), sources);
    }
    // Lists the conversation's files and folders, and what is left in the staging folder.
    std::vector<std::string> stored() const {
        std::vector<std::string> paths;
        const fs::path root = conversation_folder(profile, "chat");
        if (fs::exists(root))
            for (const auto& entry : fs::recursive_directory_iterator{root})
                paths.push_back(entry.path().lexically_relative(root).string() +
                                (entry.is_directory() ? "/" : ""));
        for (const fs::path& left : base::entries_of(profile / "attachments/staging"))
            paths.push_back("staging: " + left.string());
        std::ranges::sort(paths);
        return paths;
    }

    TestFolder folder;
    fs::path profile = folder.path / "profile";
};

using Paths = std::vector<std::string>;

TEST_F(Store, NumbersFilesWithTheSameName) {
    store({create_file("notes.txt", "old")});
    const auto again = store({create_file("notes.txt", "new"), create_file("other/notes.txt", "other")});
    EXPECT_EQ(stored(), (Paths{"notes (2).txt", "notes (3).txt", "notes.txt"}));
    EXPECT_EQ(to_json(again[0]), (Json{{"kind", "file"},
                                       {"name", "notes.txt"},
                                       {"path", conversation_folder(profile, "chat") / "notes (2).txt"}}));
    EXPECT_EQ(base::read_file(again[0].path, 9), "new");

    remove_attachments(again);
    EXPECT_EQ(stored(), Paths{"notes.txt"});
}

TEST_F(Store, SurvivesAPowerFailure) {
    create_file("album/1.jpg");
    for (const StoredAttachment& item : store({create_file("notes.txt"), folder.path / "given/album"}))
        EXPECT_TRUE(is_on_disk(item.is_folder ? item.path / "1.jpg" : item.path)) << item.path;
}

TEST_F(Store, ComposesAccentsInNames) {
    store({create_file("Ku\u030An\u030C.txt")});
    EXPECT_EQ(stored(), Paths{"Kůň.txt"});
}

TEST_F(Store, NumbersTheLongestNames) {
    const std::string name = std::string(251, 'n') + ".txt";
    store({create_file(name), create_file(name)});
    const std::string sentence = "1. " + std::string(252, 's');
    store({create_file(sentence), create_file(sentence)});
    EXPECT_EQ(stored(),
              (Paths{"1 (2). " + std::string(238, 's'), sentence, std::string(247, 'n') + " (2).txt", name}));
}

// Closing a file that SQLite has open in the same process would drop SQLite's locks.
TEST_F(Store, DoesNotCopyOpenDatabases) {
    const fs::path database = create_file("../profile/workspace.sqlite3");
    create_file("../profile/window.log");
    EXPECT_EQ(failure_of([&] { store({database}); }), "Cannot read an attached file");
    store({profile});
    EXPECT_EQ(stored(), (Paths{"profile/", "profile/window.log"}));
}

TEST_F(Store, KeepsFilesWithTheSameNameThatArriveConcurrently) {
    const fs::path file = create_file("photo.png");
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&] { store({file}); });
    }
    EXPECT_EQ(stored().size(), 8U);
}

// Listings skip folders with names such as "build", so the copies get a number.
TEST_F(Store, NumbersNamesThatListingsOmit) {
    create_file("build/plan.txt");
    create_file("build/sub/deep.txt");
    create_file("build/node_modules/left-out.txt");
    write_zip(folder.path / "dist.ZIP", {{"page.html", "x"}});
    const auto items = store({folder.path / "given/build", folder.path / "dist.ZIP"});
    EXPECT_EQ(stored(), (Paths{"build (2)/", "build (2)/plan.txt", "build (2)/sub/", "build (2)/sub/deep.txt",
                               "dist (2)/", "dist (2)/page.html"}));
    EXPECT_TRUE(items[0].is_folder);
    EXPECT_FALSE(items[1].is_folder);
    EXPECT_EQ(items[1].name, "dist.ZIP");

    std::vector<ListedFile> listed;
    list_files(conversation_folder(profile, "chat"), "", listed, 100);
    EXPECT_EQ(listed.size(), 3U);
}

// File managers put the folder itself into the archive.
TEST_F(Store, NumbersTopLevelFoldersOfAZipThatListingsOmit) {
    write_zip(folder.path / "build.zip",
              {{"build/plan.txt", "x"}, {"build/node_modules/a.js", "x"}, {"build/target", "x"}});
    const Json seen = describe({folder.path / "build.zip"});
    EXPECT_EQ(seen[0]["skipped"], 2);
    store({folder.path / "build.zip"});
    std::vector<ListedFile> listed;
    list_files(conversation_folder(profile, "chat"), "", listed, 100);
    ASSERT_EQ(listed.size(), 1U);
    EXPECT_EQ(listed[0].path, "build (2)/build (2)/plan.txt");
}

TEST_F(Store, UnpacksNothingOutsideItsFolder) {
    write_zip(folder.path / "names.zip", {{"../../escaped.txt", "x"},
                                          {"/absolute.txt", "x"},
                                          {"C:\\drive.txt", "x"},
                                          {"a\\b/../c.txt", "x"},
                                          {"in/../../out.txt", "x"},
                                          {"empty/", ""},
                                          {"1: two\nlines.txt", "x"}});
    store({folder.path / "names.zip"});
    EXPECT_EQ(stored(),
              (Paths{"names/", "names/1: two_lines.txt", "names/a/", "names/a/c.txt", "names/empty/"}));
    EXPECT_FALSE(fs::exists(folder.path / "escaped.txt"));
    write_zip(folder.path / "...zip", {{"up.txt", "x"}});
    EXPECT_EQ(store({folder.path / "...zip"})[0].path.filename(), "archive");
}

TEST_F(Store, OmitsMacMetadataInAZip) {
    write_zip(folder.path / "trip.zip", {{"trip/.DS_Store", "x"},
                                         {"trip/sea.jpg", "x"},
                                         {"__MACOSX/", ""},
                                         {"__MACOSX/trip/._sea.jpg", "x"}});
    store({folder.path / "trip.zip"});
    EXPECT_EQ(stored(), (Paths{"trip/", "trip/trip/", "trip/trip/sea.jpg"}));
}

// File managers on other systems store names in the system's old code page.
TEST_F(Store, DecodesNamesInAZip) {
    write_zip(folder.path / "cs.zip", {{"P\375ehled \243\237t\205.txt", "x"}, {"d\205m.txt", "x"}});
    write_zip(folder.path / "fr.zip", {{"\202t\202 \205 la mer.txt", "x"}, {"cr\212me.txt", "x"}});
    store({folder.path / "cs.zip", folder.path / "fr.zip"});
    EXPECT_EQ(stored(), (Paths{"cs/", "cs/Přehled účtů.txt", "cs/dům.txt", "fr/", "fr/crème.txt",
                               "fr/été à la mer.txt"}));
}

TEST_F(Store, ShortensNamesThatThisSystemDoesNotAllow) {
    std::string name;
    for (int i = 0; i < 200; ++i)
        name += "ž";
    write_zip(folder.path / "long.zip",
              {{name + "1.txt", "x"}, {name + "2.txt", "x"}, {name + "/a.txt", "x"}});
    store({folder.path / "long.zip"});
    const Paths paths = stored();
    ASSERT_EQ(paths.size(), 5U);
    EXPECT_EQ(std::ranges::count_if(paths, [](const fs::path& path) { return path.extension() == ".txt"; }),
              3);
}

TEST_F(Store, LeavesNoFilesAfterAnError) {
    std::vector<std::pair<std::string, std::string>> many;
    for (int i = 0; i <= 5000; ++i)
        many.emplace_back(std::to_string(i), "");
    write_zip(folder.path / "many.zip", many);
    write_zip(folder.path / "bomb.zip", {{"a", "x"}, {"b", "x"}});
    claim_size(folder.path / "bomb.zip", 1 << 30);
    write_zip(folder.path / "secret.zip", {{"a", "x"}}, "password");
    write_zip(folder.path / "clash.zip", {{"a", "x"}, {"a/b", "x"}});
    write_zip(folder.path / "cut.zip", {{"a", "content that is read"}, {"b", "x"}});
    fs::resize_file(folder.path / "cut.zip", fs::file_size(folder.path / "cut.zip") - 30);
    ASSERT_EQ(::mkfifo((folder.path / "pipe").c_str(), 0600), 0);
    fs::create_directories(folder.path / "large");
    for (const char* name : {"1", "2", "3", "4", "5", "6"})
        create_sparse_file(fs::path{"../large"} / name, 190 << 20);

    const std::pair<fs::path, std::string> cases[] = {
        {folder.path / "many.zip", "A ZIP file can have at most 5000 files"},
        {folder.path / "bomb.zip", "A ZIP file can unpack to at most 1 GB"},
        {folder.path / "secret.zip", "This ZIP file cannot be unpacked (is it password protected?)"},
        {folder.path / "clash.zip", "Cannot unpack the ZIP file"},
        {folder.path / "cut.zip", "This ZIP file cannot be opened"},
        {create_file("text.zip"), "This ZIP file cannot be opened"},
        {folder.path / "gone.txt", "An attached file no longer exists"},
        {folder.path / "pipe", "Cannot read an attached file"},
        {"/", "Cannot read an attached file name"},
        {create_sparse_file("large.bin", max_file_bytes + 1), "large.bin is larger than 200 MB"},
        {folder.path / "large", "A folder can hold at most 1 GB; attach a smaller folder or a ZIP"},
    };
    const fs::path good = create_file("good.txt");
    for (const auto& [path, message] : cases) {
        EXPECT_EQ(failure_of([&] { store({good, path, good}); }), message) << path;
        EXPECT_EQ(stored(), Paths{}) << path;
    }
    EXPECT_EQ(failure_of([&] { store(std::vector<fs::path>(21, good)); }), "Attach at most 20 files");
    for (const char* id : {"", "..", "a/b"})
        EXPECT_EQ(failure_of([&] { conversation_folder(profile, id); }), "Cannot store attachments");
}

TEST_F(Store, RemovesLeftoversOfACrash) {
    fs::create_directories(profile / "attachments/staging/batch-abc123/0");
    store({create_file("a.txt")});
    EXPECT_EQ(stored(), Paths{"a.txt"});
}

TEST_F(Store, ScansFoldersWithoutGeneratedFiles) {
    create_file("a.txt", "0123456789");
    create_file("Build/b.txt", "01234");
    create_file("node_modules/x/c.txt");
    create_sparse_file("film.mp4", max_file_bytes + 1);
    fs::create_directory_symlink(folder.path, folder.path / "given/link");
    ASSERT_EQ(::mkfifo((folder.path / "given/pipe").c_str(), 0600), 0);
    FolderScan scan = scan_folder(folder.path / "given");
    std::ranges::sort(scan.files);
    EXPECT_EQ(scan.files, (std::vector<fs::path>{"Build/b.txt", "a.txt"}));
    EXPECT_EQ(scan.bytes, 15U);
    EXPECT_EQ(scan.skipped, 4U);
    EXPECT_EQ(failure_of([&] { scan_folder(folder.path / "gone"); }), "Cannot read the folder");
}

}  // namespace
}  // namespace attachments

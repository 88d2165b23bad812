#include "runs/attachments.h"

#include <fstream>
#include <gmock/gmock.h>

#include "runs/test_profile.h"
#include "store/failure_of.h"
#include "store/records.h"

namespace runs {
namespace {

namespace fs = std::filesystem;
using store::Table;

struct RequestFiles : testing::Test {
    fs::path create_file(const fs::path& name, std::string_view content = "x") {
        fs::create_directories((files.path / name).parent_path());
        std::ofstream{files.path / name} << content;
        return files.path / name;
    }
    // Saves a task whose files are still missing.
    Json create_request(const char* id) {
        const Json task{{"id", id}, {"conversationId", "chat"}, {"status", "preparing-attachments"}};
        const auto db = profile.lock();
        store::save_record(*db, Table::tasks, task);
        store::save_record(*db, Table::approvals, {{"id", id}, {"status", "preparing"}});
        return task;
    }
    Json stored(Table table, const char* id) { return *store::load_record(*profile.lock(), table, id); }
    std::vector<std::string> files_on_disk() const {
        std::vector<std::string> found;
        if (!fs::exists(profile.folder.path / "attachments")) return found;
        for (const auto& entry : fs::recursive_directory_iterator{profile.folder.path / "attachments"})
            if (entry.is_regular_file())
                found.push_back(entry.path().lexically_relative(profile.folder.path / "attachments"));
        std::ranges::sort(found);
        return found;
    }

    TestFolder files;
    TestProfile profile;
};

TEST_F(RequestFiles, AreStoredBeforeTheApproval) {
    const Json task = create_request("t");
    const Json ready = prepare_attachments(
        profile.profile, task, {create_file("notes.txt"), create_file("PHOTO.JPEG"), create_file(".png")});
    const std::string folder = profile.folder.path / "attachments";
    EXPECT_EQ(ready["attachments"],
              (Json{{{"name", "PHOTO.JPEG"}, {"path", folder + "/t/0.jpeg"}},
                    {{"kind", "file"}, {"name", "notes.txt"}, {"path", folder + "/t/apart/notes.txt"}},
                    {{"kind", "file"}, {"name", ".png"}, {"path", folder + "/t/apart/.png"}}}));
    EXPECT_EQ(ready["status"], "waiting-approval");
    EXPECT_EQ(stored(Table::tasks, "t"), ready);
    EXPECT_EQ(stored(Table::approvals, "t")["status"], "pending");
    EXPECT_THAT(files_on_disk(),
                testing::ElementsAre("t/0.jpeg", "t/apart/.png", "t/apart/PHOTO.JPEG", "t/apart/notes.txt"));

    EXPECT_EQ(prepare_attachments(profile.profile, {{"status", "any"}}, {}), (Json{{"status", "any"}}));
    EXPECT_EQ(failure_of([&] { prepare_attachments(profile.profile, ready, {create_file("notes.txt")}); }),
              "The attachment request is not being prepared");
}

TEST_F(RequestFiles, MoveToTheConversationWhenApproved) {
    const fs::path folder = profile.folder.path / "attachments/conversations/chat";
    fs::create_directories(folder);
    std::ofstream{folder / "notes.txt"} << "of another message";
    const Json waiting =
        prepare_attachments(profile.profile, create_request("t"),
                            {create_file("a.png"), create_file("notes.txt"), create_file("b.txt")});

    Json task = waiting;
    move_files_to_chat(profile.folder.path, task);
    EXPECT_EQ(task["attachments"][0], waiting["attachments"][0]) << "the agent sees the same entry";
    EXPECT_EQ(task["attachments"][1]["path"], (folder / "notes (2).txt").string());
    EXPECT_THAT(files_on_disk(), testing::ElementsAre("conversations/chat/a.png", "conversations/chat/b.txt",
                                                      "conversations/chat/notes (2).txt",
                                                      "conversations/chat/notes.txt", "t/0.png"));
    Json again = waiting;  // a retry, since the approval could not be saved
    move_files_to_chat(profile.folder.path, again);
    EXPECT_EQ(again["attachments"][2], task["attachments"][2]);

    move_files_from_chat(profile.folder.path, task);
    EXPECT_THAT(files_on_disk(),
                testing::ElementsAre("conversations/chat/notes.txt", "t/0.png", "t/apart/a.png",
                                     "t/apart/b.txt", "t/apart/notes (2).txt"));
    EXPECT_TRUE(fs::exists(task["attachments"][1]["path"].get<std::string>()));
}

TEST_F(RequestFiles, AreAllDeletedIfOneIsInvalid) {
    const fs::path note = create_file("notes.txt");
    const fs::path photo = create_file("photo.png");
    const fs::path half = create_file("half.png", std::string(11 << 20, 'x'));
    const fs::path huge = create_file("huge.png");
    fs::resize_file(huge, (100 << 20) + 1);
    fs::create_symlink(note, files.path / "link.png");
    const std::pair<Paths, const char*> cases[] = {
        {Paths(21, photo), "Attach at most 20 images"},
        {{note, files.path / "gone.png"}, "An attached image no longer exists"},
        {{note, files.path / "link.png"}, "Attach PNG, JPEG, WebP or GIF images"},
        {{photo, huge}, "Each image must be 100 MB or smaller"},
        {{half, half}, "Images in one message can have at most 20 MB together; send them in parts"},
        {{photo, note, files.path / "gone.txt"}, "An attached file no longer exists"},
    };
    for (const auto& [paths, message] : cases) {
        const Json task = create_request("t");
        EXPECT_EQ(failure_of([&] { prepare_attachments(profile.profile, task, paths); }), message);
        const Json failed = stored(Table::tasks, "t");
        EXPECT_EQ(failed["status"], "failed");
        EXPECT_EQ(failed["error"], message);
        EXPECT_EQ(stored(Table::approvals, "t")["status"], "rejected");
        EXPECT_THAT(files_on_disk(), testing::IsEmpty());
    }
}

// The user may have cancelled or deleted the request while its files were copied.
TEST_F(RequestFiles, DoNotRestoreACanceledOrDeletedRequest) {
    const Json task = create_request("t");
    store::save_record(*profile.lock(), Table::tasks, {{"id", "t"}, {"status", "cancelled"}});
    EXPECT_EQ(failure_of([&] { prepare_attachments(profile.profile, task, {create_file("a.txt")}); }),
              "The attachment request is no longer active");
    EXPECT_EQ(stored(Table::tasks, "t")["status"], "cancelled");
    store::delete_record(*profile.lock(), Table::tasks, "t");
    EXPECT_EQ(failure_of([&] { prepare_attachments(profile.profile, task, {create_file("a.txt")}); }),
              "The attachment request was removed");
    EXPECT_THAT(files_on_disk(), testing::IsEmpty());
}

}  // namespace
}  // namespace runs

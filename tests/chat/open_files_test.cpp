// Opens files that a chat mentions, through the real program.
#include <gtest/gtest.h>

#include "app/headless.h"
#include "base/files.h"
#include "store/test_workspace.h"

namespace {

namespace fs = std::filesystem;

constexpr const char* refused = "Programs and scripts are not started from the chat; use Show in Explorer";

struct OpenFiles : testing::Test {
    std::string make(const fs::path& name, std::string_view content = "x", int mode = 0600) {
        base::write_file(top / name, content, mode);
        return top / name;
    }
    TestFolder test;
    const fs::path top = fs::canonical(test.path);
    HeadlessApp app;
};

TEST_F(OpenFiles, NeverStartPrograms) {
    fs::create_directory(top / "Tool.app");
    const std::string elf{
        "\x7f"
        "ELF"};
    const std::pair<std::string, const char*> cases[] = {
        {make("notes.txt"), ""},
        {make("archive.tar.gz"), ""},
        {make(".bashrc"), ""},
        {make("from-a-camera.jpg", "x", 0700), ""},
        {make("setup.EXE"), refused},
        {make("menu.desktop"), refused},
        {make(".desktop"), refused},
        {make("store.flatpakref"), refused},
        {make("script", "#!/bin/sh", 0700), refused},
        {make("program.txt", elf, 0700), refused},
        {make("invoice", std::string("MZ\x90\0\3\0", 6)), refused},
        {make("codes", "MZ is Mozambique"), ""},
        {top / "Tool.app", refused},
        {top / "gone", "The file no longer exists"},
        {"", "The file no longer exists"},
        {"/dev/null", "The file could not be opened"},
    };
    for (const auto& [path, error] : cases) {
        if (*error) {
            EXPECT_EQ(app.error_from("open_local", {{"path", path}}), error) << path;
        } else {
            app.call("open_local", {{"path", path}});
            EXPECT_EQ(app.desktop_call("open")["target"], path);
        }
    }
    app.call("open_local", {{"path", top / "setup.EXE"}, {"folder", true}});
    EXPECT_EQ(app.desktop_call("open")["target"], top.string());
    app.call("reveal_file", {{"path", top / "setup.EXE"}});
    EXPECT_EQ(app.desktop_call("reveal")["target"], (top / "setup.EXE").string());
}

TEST_F(OpenFiles, RevealOnlyStoredAttachments) {
    const std::string outside = make("notes.txt");
    EXPECT_EQ(app.error_from("reveal_attachment", {{"path", outside}}), "The file no longer exists");
    const fs::path attachments = app.folder() / "attachments";
    base::make_private_folder(attachments);
    base::write_file(attachments / "a.txt", "x");
    fs::create_symlink(outside, attachments / "link.txt");
    for (const fs::path& path : {fs::path{outside}, attachments / "link.txt", attachments / ".."})
        EXPECT_EQ(app.error_from("reveal_attachment", {{"path", path}}),
                  "Only stored attachments can be shown");
    app.call("reveal_attachment", {{"path", attachments / "a.txt"}});
    EXPECT_EQ(app.desktop_call("reveal")["target"], (attachments / "a.txt").string());
}

TEST_F(OpenFiles, AreChosenInTheDesktopsDialog) {
    app.answer_next_dialog({"/some/picture.png"});
    EXPECT_EQ(app.call("choose_file", {{"purpose", "image"}}), "/some/picture.png");
    app.answer_next_dialog(nullptr);
    EXPECT_EQ(app.call("choose_file", {{"purpose", "folder"}}), nullptr);
    app.answer_next_dialog({"/a.zip", "/b.json"});
    EXPECT_EQ(app.call("choose_import_files"), Json::array({"/a.zip", "/b.json"}));
}

}  // namespace

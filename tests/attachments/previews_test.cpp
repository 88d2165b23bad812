#include "attachments/previews.h"

#include <fstream>
#include <gtest/gtest.h>

#include "base/files.h"
#include "base/ids.h"
#include "base/time.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"

namespace attachments {
namespace {

namespace fs = std::filesystem;

struct Previews : testing::Test {
    std::string create_file(const fs::path& name, std::string_view content = "x") {
        fs::create_directories((folder.path / name).parent_path());
        std::ofstream{folder.path / name} << content;
        return folder.path / name;
    }
    TestFolder folder;
};

TEST_F(Previews, DescribeSelectedPaths) {
    create_file("plans/a.txt", "12345");
    create_file("plans/.git/b.txt");
    fs::create_symlink(folder.path / "plans", folder.path / "link");
    const std::string first = create_file("many/0");
    for (int i = 0; i < 5000; ++i)
        std::ofstream{first + std::to_string(i)};
    EXPECT_EQ(describe({create_file("notes.txt", "1234"), folder.path / "gone.pdf", folder.path / "link",
                        folder.path / "many"}),
              (Json{{{"name", "notes.txt"}, {"kind", "file"}, {"bytes", 4}},
                    {{"name", "gone.pdf"}, {"kind", "file"}, {"error", "The file no longer exists"}},
                    {{"name", "link"}, {"kind", "folder"}, {"files", 1}, {"bytes", 5}, {"skipped", 1}},
                    {{"name", "many"},
                     {"kind", "folder"},
                     {"error", "A folder can have at most 5000 files; attach a smaller folder or a ZIP"}}}));
    EXPECT_EQ(describe({}), Json::array());
}

TEST_F(Previews, ListCardsOfFilesOnly) {
    const std::string file = create_file("a.txt", "123");
    fs::create_symlink(file, folder.path / "link.txt");
    std::vector<std::string> paths(40, file);
    paths[1] = folder.path;
    paths[2] = folder.path / "link.txt";
    paths.push_back(file);
    const Json cards = file_cards(paths);
    EXPECT_EQ(cards.size(), 38U);
    EXPECT_EQ(cards[0], (Json{{"path", file}, {"bytes", 3}}));
    EXPECT_EQ(file_cards(paths, true).size(), 39U);  // includes the folder, but not the link
}

TEST_F(Previews, ShowPicturesAndDrawings) {
    EXPECT_EQ(svg_preview(create_file("a.SVG", "<svg/>")), base::base64("<svg/>"));
    EXPECT_EQ(svg_preview(create_file(".svg", "<svg/>")), nullptr);
    const std::string large = create_file("large.svg");
    fs::resize_file(large, (8 << 20) + 1);
    EXPECT_EQ(svg_preview(large), nullptr);

    const fs::path photo = fs::path{TEST_FILES} / "../../pictures/files/plain.jpg";
    EXPECT_TRUE(picture_preview(photo).is_string());
    EXPECT_EQ(picture_preview(create_file("text.png")), nullptr);
    // The page doesn't convert pictures that the program can read itself.
    EXPECT_EQ(picture_to_convert(photo), nullptr);
    EXPECT_EQ(picture_to_convert(create_file("a.txt")), nullptr);
    EXPECT_EQ(picture_to_convert(create_file("a.HEIC", "photo")), base::base64("photo"));
    EXPECT_EQ(failure_of([&] { picture_to_convert(folder.path / "gone.heic"); }),
              "An attached image no longer exists");
    const std::string film = create_file("large.avif");
    fs::resize_file(film, (50 << 20) + 1);
    EXPECT_EQ(failure_of([&] { picture_to_convert(film); }),
              "This image is too large to convert (at most 50 MB)");
}

TEST_F(Previews, DeletePastedFilesAfterADayUnlessADraftNeedsThem) {
    base::TestClock clock{base::now_seconds() + 1};
    const fs::path first = save_pasted_picture(folder.path, "image/jpeg", base::base64("photo"));
    EXPECT_EQ(first.extension(), ".jpg");
    EXPECT_EQ(base::read_file(first, 9), "photo");
    const fs::path named =
        save_pasted_picture(folder.path, "image/jpeg", base::base64("x"), "/dcim/IMG 1.2.heic");
    EXPECT_EQ(named.filename(), "IMG 1.2.jpg");
    const fs::path text = save_pasted_text(folder.path, "Grüße", "../Eingefügter Text");
    EXPECT_EQ(text.filename(), "Eingefügter Text.txt");
    EXPECT_EQ(text.parent_path().parent_path(), first.parent_path());
    EXPECT_EQ(base::read_file(text, 9), "Grüße");
    const fs::path kept =
        save_named_copy(folder.path, create_file("media-1.jpg", "photo"), "Garden in May.jpg");
    EXPECT_EQ(kept.filename(), "Garden in May.jpg");
    EXPECT_EQ(base::read_file(kept, 9), "photo");
    clock.advance(86'000);
    remove_old_pasted_files(folder.path, "");
    EXPECT_TRUE(fs::exists(first));
    clock.advance(500);
    remove_old_pasted_files(folder.path, R"({"value":{"new/files":"[\")" + named.string() + R"(\"]"}})");
    EXPECT_TRUE(fs::exists(named));
    EXPECT_FALSE(fs::exists(first));
    remove_old_pasted_files(folder.path, "");
    EXPECT_FALSE(fs::exists(named.parent_path()));

    const std::tuple<const char*, std::string, const char*> cases[] = {
        {"image/jpg", "eA==", "Paste a PNG, JPEG, WebP or GIF image"},
        {"image/png", "data:image/png;base64,eA==", "The pasted image could not be read"},
        {"image/png", "eA", "The pasted image could not be read"},
        {"image/png", "", "Each image must be 10 MB or smaller"},
        {"image/png", base::base64(std::string((10 << 20) + 1, 'x')), "Each image must be 10 MB or smaller"},
    };
    for (const auto& [type, data, message] : cases)
        EXPECT_EQ(failure_of([&] { save_pasted_picture(folder.path, type, data); }), message);
}

}  // namespace
}  // namespace attachments

#include <fcntl.h>
#include <fstream>
#include <gmock/gmock.h>
#include <thread>

#include "base/files.h"
#include "base/ids.h"
#include "base/json.h"
#include "base/text.h"
#include "platform/child.h"
#include "platform/folders.h"
#include "store/test_workspace.h"

namespace tools {
namespace {

namespace fs = std::filesystem;

struct AttachedFiles : testing::Test {
    // Returns the results of these tool calls, made in order on one server.
    std::vector<Json> call(const std::vector<std::pair<std::string, Json>>& calls) {
        std::string input;
        for (const auto& [name, arguments] : calls)
            input += base::serialize_json({{"id", 1},
                                           {"method", "tools/call"},
                                           {"params", {{"name", name}, {"arguments", arguments}}}}) +
                     "\n";
        const auto program = platform::executable_path().parent_path() / "tavrel";
        const auto outcome =
            platform::run_program({.arguments = {program, "--files-mcp", chat}}, input, {.output = 64 << 20});
        std::vector<Json> results;
        for (const std::string_view line : base::lines(outcome.output))
            results.push_back(base::parse_json(line).value()["result"]);
        results.resize(calls.size());
        return results;
    }
    std::string read(const Json& arguments) {
        const Json result = call({{"read_attachment", arguments}})[0];
        return (result["isError"] == true ? "refused: " : "") +
               result["content"][0]["text"].get<std::string>();
    }
    void write(const fs::path& name, std::string_view content) {
        fs::create_directories((chat / name).parent_path());
        std::ofstream{chat / name} << content;
    }

    TestFolder folder;
    fs::path chat = folder.path / "chat";
};

TEST_F(AttachedFiles, AreListed) {
    EXPECT_EQ(call({{"list_attachments", nullptr}})[0]["content"][0]["text"], "No files are attached.");
    write("b.txt", "12345");
    write("a/c.txt", "1");
    write("node_modules/d.txt", "1");
    write("e.txt\n\x1b[2Kb.txt", "1");
    for (const char* name : {"b.txt", "a/c.txt", "e.txt\n\x1b[2Kb.txt"})
        fs::last_write_time(chat / name, std::chrono::file_clock::from_sys(
                                             std::chrono::sys_seconds{std::chrono::seconds{1'700'004'600}}));
    EXPECT_EQ(call({{"list_attachments", nullptr}})[0]["content"][0]["text"],
              "a/c.txt  1 B  2023-11-14 23:30\nb.txt  5 B  2023-11-14 23:30\n"
              "e.txt��[2Kb.txt  1 B  2023-11-14 23:30\nFolder: " +
                  chat.string());
    for (int i = 0; i < 400; ++i)
        write("many/" + std::to_string(i), "");
    EXPECT_THAT(std::string{call({{"list_attachments", nullptr}})[0]["content"][0]["text"]},
                testing::HasSubstr("\n… more than 400 files\nFolder: "));
}

TEST_F(AttachedFiles, AreReadWithoutAccessToOtherFiles) {
    write("notes.txt", "inside");
    write("sub/notes.txt", "below");
    base::write_file(folder.path / "secret.txt", "outside");
    fs::create_symlink(folder.path / "secret.txt", chat / "link.txt");
    fs::create_symlink(folder.path, chat / "up");
    const std::string not_listed = "refused: Use a path from list_attachments";
    const std::string not_found = "refused: File not found";
    const std::pair<Json, std::string> cases[] = {
        {{{"path", "notes.txt"}}, "inside"},
        {{{"path", "./sub\\notes.txt"}}, "below"},
        {{{"path", "notes.txt"}, {"offset", 2}}, "side"},
        {{{"path", "notes.txt"}, {"offset", -3}}, "inside"},
        {{{"path", "notes.txt"}, {"offset", 2.0}}, "inside"},
        {{{"path", "notes.txt"}, {"offset", 99}}, ""},
        {nullptr, "refused: Give the file path from list_attachments"},
        {{{"path", "../secret.txt"}}, not_listed},
        {{{"path", "sub/../notes.txt"}}, not_listed},
        {{{"path", "C:\\notes.txt"}}, not_listed},
        {{{"path", chat / "notes.txt"}}, not_listed},
        {{{"path", "link.txt"}}, not_listed},
        {{{"path", "up/secret.txt"}}, not_listed},
        {{{"path", "sub"}}, not_found},
        {{{"path", ""}}, not_found},
        {{{"path", "gone.txt"}}, not_found},
    };
    for (const auto& [arguments, answer] : cases)
        EXPECT_EQ(read(arguments), answer) << arguments;
}

TEST_F(AttachedFiles, CannotBeReplacedBetweenCheckAndRead) {
    write("place/note.txt", "harmless");
    base::make_private_folder(folder.path / "outside");
    base::write_file(folder.path / "outside" / "note.txt", "password");
    fs::create_symlink(folder.path / "outside", chat / "link");
    std::jthread swapping{[&](const std::stop_token& stop) {
        while (!stop.stop_requested())
            ::renameat2(AT_FDCWD, (chat / "place").c_str(), AT_FDCWD, (chat / "link").c_str(),
                        RENAME_EXCHANGE);
    }};
    const std::vector<std::pair<std::string, Json>> calls(3000,
                                                          {"read_attachment", {{"path", "place/note.txt"}}});
    for (const Json& result : call(calls))
        ASSERT_NE(result["content"][0]["text"], "password");
}

TEST_F(AttachedFiles, AreReadInPagesIfLong) {
    std::string text;
    for (int i = 0; i < 300'000; ++i)
        text += i % 3 == 0 ? "ž" : "z";
    write("long.txt", text);
    const auto part = [](int offset) {
        return std::pair<std::string, Json>{"read_attachment", {{"path", "long.txt"}, {"offset", offset}}};
    };
    const std::vector<Json> parts = call({part(0), part(122'880), part(245'760), part(122'880)});
    std::string joined;
    for (const int i : {0, 1, 2}) {
        std::string piece = parts[static_cast<std::size_t>(i)]["content"][0]["text"];
        const std::string note = "\n… continues; read again with offset " + std::to_string((i + 1) * 122'880);
        EXPECT_EQ(piece.ends_with(note), i < 2);
        if (i < 2) piece.resize(piece.size() - note.size());
        joined += piece;
    }
    EXPECT_EQ(joined, text);
    EXPECT_EQ(parts[3], parts[1]);
}

TEST_F(AttachedFiles, ReturnPicturesAsJpeg) {
    // One red pixel.
    write("dot.png",
          *base::decode_base64("iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4z8AAAAMB"
                               "AQDJ/pLvAAAAAElFTkSuQmCC"));
    write("broken.png", "x");
    const auto results =
        call({{"read_attachment", {{"path", "dot.png"}}}, {"read_attachment", {{"path", "broken.png"}}}});
    EXPECT_EQ(results[0]["content"][0]["mimeType"], "image/jpeg");
    EXPECT_THAT(std::string{results[0]["content"][0]["data"]}, testing::StartsWith("/9j/"));
    EXPECT_EQ(results[1]["content"][0]["text"], "This image cannot be opened");
}

}  // namespace
}  // namespace tools

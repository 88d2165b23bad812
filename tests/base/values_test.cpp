#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>

#include "../unprivileged_user.h"
#include "base/failure.h"
#include "base/fair_mutex.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/json.h"
#include "base/time.h"

using namespace base;

TEST(JsonText, ParsesOneValueOfLimitedDepth) {
    EXPECT_EQ((*parse_json(" {\"b\":1,\"a\":2.0}\r\n")).dump(), R"({"a":2.0,"b":1})");
    EXPECT_FALSE(parse_json("{} {}"));
    EXPECT_FALSE(parse_json(""));
    const auto nested = [](std::size_t levels) {
        return std::string(levels, '[') + std::string(levels, ']');
    };
    EXPECT_TRUE(parse_json(nested(128)));
    EXPECT_FALSE(parse_json(nested(129)));
    EXPECT_TRUE(parse_json("\"" + std::string(200, '[') + "\\\"\""));
    EXPECT_TRUE(parse_json(nested(300), {.max_depth = 300}));
    EXPECT_FALSE(parse_json("// \n1"));
    for (const std::string comment : {"// \"\n", "// \"\r", "/* \" /*/", "/*/ \" */"}) {
        EXPECT_TRUE(parse_json(comment + nested(128) + comment, {.allows_comments = true})) << comment;
        EXPECT_FALSE(parse_json(comment + nested(129) + comment, {.allows_comments = true})) << comment;
    }
    EXPECT_FALSE(is_deeper_than(*parse_json(nested(128)), 128));
    EXPECT_TRUE(is_deeper_than(*parse_json(nested(128)), 127));
}

TEST(JsonText, RepairsUnpairedSurrogates) {
    const std::pair<const char*, const char*> cases[] = {
        {R"("plain \\ud83d")", "plain \\ud83d"},
        {R"("\ud83d\ude00!")", "😀!"},
        {R"("Done \ud83d")", "Done \uFFFD"},
        {R"("\\\\\ud83d")", "\\\\\uFFFD"},
        {R"("\ude00\ud83d")", "\uFFFD\uFFFD"},
        {R"("\ud83d\ud83d\ude00")", "\uFFFD😀"},
        {"\"\xED\xA0\xBD\xED\xB8\x80\"", "😀"},
        {"\"\xED\xA0\xBD\"", "\uFFFD"},
        {"\"한국\"", "한국"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(parse_json(text), Json(expected)) << text;
    EXPECT_FALSE(parse_json("\"\xFF\""));
    EXPECT_FALSE(parse_json(R"("\ud83d)"));
}

TEST(JsonText, WritesInvalidTextWithReplacements) {
    EXPECT_EQ(serialize_json("a\xFF"), "\"a\xEF\xBF\xBD\"");
}

TEST(Time, ParsesRecordTimes) {
    const std::pair<Json, double> cases[] = {{"2024-01-01T00:00:00Z", 1704067200},
                                             {"2024-01-01 00:00:00+02:00", 1704060000},
                                             {"2024-01-01T00:00:00.900Z", 1704067200},
                                             {1.5, 1.5},
                                             {true, 0},
                                             {"yesterday", 0},
                                             {"2024-02-30T00:00:00Z", 0},
                                             {"2024-01-01T00:00:00", 0}};
    for (const auto& [value, seconds] : cases)
        EXPECT_EQ(json_seconds(value), seconds) << value;
    EXPECT_EQ(utc_date_time(0), "1970-01-01 00:00");
}

TEST(Time, ParsesClockTimes) {
    const std::pair<const char*, std::optional<int>> cases[] = {
        {"09:30", 570}, {"23:59", 1439}, {"+9:30", 570},  {"9:30", {}},
        {"24:00", {}},  {"12:60", {}},   {"12:30:00", {}}};
    for (const auto& [text, minutes] : cases)
        EXPECT_EQ(parse_clock_time(text), minutes) << text;
}

TEST(Ids, AreWellFormed) {
    const std::string id = new_uuid();
    EXPECT_EQ(id.size(), 36u);
    EXPECT_EQ(id[14], '4');
    EXPECT_NE(id, new_uuid());
    EXPECT_EQ(sha256_hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(decode_base64(base64("any bytes\xFF")), "any bytes\xFF");
    EXPECT_FALSE(decode_base64("a"));
}

class Files : public testing::Test {
  protected:
    Files() { make_private_folder(folder); }
    ~Files() override { std::filesystem::remove_all(folder); }
    std::filesystem::path folder = std::filesystem::temp_directory_path() / ("tavrel-" + new_uuid());
};

TEST_F(Files, AreReplacedAtomically) {
    write_file(folder / "a", "first");
    write_file(folder / "a", "second");
    write_file(folder / std::string(255, 'b'), "the longest name");
    EXPECT_EQ(read_file(folder / "a", 6), "second");
    EXPECT_THROW(read_file(folder / "a", 5), Failure);
    std::filesystem::create_directory(folder / "taken");
    std::filesystem::create_directory(folder / "taken" / "x");
    EXPECT_THROW(write_file(folder / "taken", "bytes"), Failure);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator{folder}, {}), 3);
}

TEST_F(Files, ReadsOnlyRegularFiles) {
    ::mkfifo((folder / "pipe").c_str(), 0600);
    write_file(folder / "a", "x");
    std::filesystem::create_symlink(folder / "a", folder / "link");
    EXPECT_THROW(read_file(folder / "pipe", 10), Failure);
    EXPECT_EQ(read_file(folder / "link", 10), "x");
    EXPECT_THROW(read_file(folder / "link", 10, false), Failure);
}

// Agents leave write-protected folders behind, for example package caches.
TEST_F(Files, AreRemovedWithWriteProtectedFolders) {
    write_file(folder / "file", "x");
    make_private_folder(folder / "copy" / "cache");
    write_file(folder / "copy" / "cache" / "a", "x");
    const UnprivilegedUser user{folder};
    ::chmod((folder / "copy" / "cache").c_str(), 0500);
    for (const char* const name : {"copy", "nothing", "file"})
        remove_recursively(folder / name);
    EXPECT_TRUE(entries_of(folder).empty());
}

TEST(FairMutexTest, PassesTheLockToTheNextWaiter) {
    FairMutex mutex;
    mutex.lock();
    bool served = false;
    std::jthread waiter{[&] {
        const std::lock_guard lock{mutex};
        served = true;
    }};
    while (!mutex.has_waiters())
        std::this_thread::yield();
    mutex.unlock();
    const std::lock_guard lock{mutex};
    EXPECT_TRUE(served);
}

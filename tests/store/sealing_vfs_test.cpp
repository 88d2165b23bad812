#include <csignal>
#include <gtest/gtest.h>
#include <map>
#include <sys/resource.h>

#include "store/chats/search.h"
#include "test_workspace.h"

namespace {

constexpr int first_text = 100;
constexpr int last_text = 299;

// Returns a text whose words are in no other text.
std::string text(int number) {
    std::string words = "secret" + std::to_string(number);
    for (int i = 1000; i < 3000; ++i)
        words += " word" + std::to_string(number * 10'000 + i);
    return words;
}

// Indexes more text than SQLite keeps in memory.
void index_much(store::Connection& db) {
    db.run_script("PRAGMA search.cache_size=-500");
    for (int i = first_text; i <= last_text; ++i)
        index_text(db, "conversation", "chat-" + std::to_string(i), text(i));
}

void expect_all_found(store::Connection& db) {
    for (const int number : {first_text, 170, last_text}) {
        const std::string word = "secret" + std::to_string(number);
        EXPECT_THAT(find_text(db, word + " word" + std::to_string(number * 10'000 + 2999)),
                    testing::Optional(testing::ElementsAre("chat-" + std::to_string(number))));
    }
}

// Returns the content of this process's deleted files that are still open, by descriptor and former name.
std::map<std::string, std::string> unnamed_files() {
    std::map<std::string, std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator{"/proc/self/fd"}) {
        std::error_code gone;
        const std::string target = std::filesystem::read_symlink(entry.path(), gone);
        if (target.starts_with('/') && target.ends_with(" (deleted)"))
            files[entry.path().filename().string() + " " + target] = base::read_file(entry.path(), 1 << 30);
    }
    return files;
}

TEST(SealingVfs, EncryptsTheSearchIndex) {
    // The process that started the tests may have passed on such files.
    const auto inherited = unnamed_files();
    TestWorkspace workspace;
    const auto db = workspace.lock();
    index_much(*db);
    expect_all_found(*db);
    std::size_t size = 0;
    for (const auto& [name, contents] : unnamed_files()) {
        if (inherited.contains(name)) continue;
        size += contents.size();
        for (const char* const word : {"word1", "secret"}) {  // any four letters can occur by chance
            const std::size_t position = contents.find(word);
            EXPECT_EQ(position, std::string::npos)
                << name << ": " << testing::PrintToString(contents.substr(position, 60));
        }
    }
    EXPECT_GT(size, 1 << 20);
}

TEST(SealingVfs, KeepsWorkingOnAFullDisk) {
    TestWorkspace workspace;
    const auto db = workspace.lock();
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit before{};
    ::getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{1 << 20, before.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &small);
    index_much(*db);
    ::setrlimit(RLIMIT_FSIZE, &before);
    expect_all_found(*db);
}

}  // namespace

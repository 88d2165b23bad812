// Measures searches and writes while the search index is built, and afterwards: search_messages FOLDER

#include "measure.h"
#include "store/chats/messages.h"
#include "store/chats/search_indexer.h"

int main(int count, char** arguments) {
    if (count != 2) return std::puts("search_messages FOLDER"), 2;
    const std::filesystem::path folder = arguments[1];
    bench::use_home_in(folder);
    store::Workspace workspace{folder / "workspace.sqlite3"};
    constexpr const char* words[] = {"kestedazen", "palimo", "rogalti vira", "stevi", "noword", "nudaro mo"};

    std::vector<double> searches;
    std::vector<double> appends;
    std::vector<double> locks;
    const auto measure_once = [&](std::size_t i) {
        searches.push_back(
            bench::milliseconds([&] { find_text(*workspace.lock(), words[i % std::size(words)]); }));
        appends.push_back(bench::milliseconds([&] {
            append_message(*workspace.lock(), "chat-" + std::to_string(i % 100), "user", "A word or two", {});
        }));
        locks.push_back(bench::milliseconds([&] { workspace.lock(); }));
        std::this_thread::sleep_for(std::chrono::milliseconds{5});
    };
    const store::SearchIndexer indexer{workspace};
    const double building = bench::milliseconds([&] {
        for (std::size_t i = 0; index_state(*workspace.lock()) == store::IndexState::building; ++i)
            measure_once(i);
    });
    bench::print("index complete after", building);
    std::printf("%ld MB\n", bench::memory_in_megabytes());
    const auto print_all = [&](const char* when) {
        std::puts(when);
        bench::print("  a search", std::exchange(searches, {}));
        bench::print("  an appended message", std::exchange(appends, {}));
        bench::print("  the lock", std::exchange(locks, {}));
    };
    print_all("meanwhile:");
    for (std::size_t i = 0; i < 300; ++i)
        measure_once(i);
    print_all("afterwards:");
    for (const char* const word : words) {
        std::size_t found = 0;
        const double time = bench::milliseconds([&] {
            if (const auto ids = find_text(*workspace.lock(), word)) found = ids->size();
        });
        std::printf("  %-20s %6zu found %9.2f ms\n", word, found, time);
    }
    bench::print("remove a conversation from the index",
                 bench::milliseconds([&] { remove_conversation_text(*workspace.lock(), "chat-7"); }));
}

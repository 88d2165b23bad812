// Staging and committing a large history into a new workspace: import_history FOLDER [conversations]
// [messages]

#include "base/ids.h"
#include "measure.h"
#include "store/imports.h"
#include "store/workspace.h"

int main(int count, char** arguments) {
    if (count < 2) return std::puts("import_history FOLDER [conversations] [messages]"), 2;
    const std::filesystem::path folder = arguments[1];
    const int conversations = count > 2 ? std::stoi(arguments[2]) : 5000;
    const int messages = count > 3 ? std::stoi(arguments[3]) : 100;
    std::filesystem::create_directories(folder);
    bench::use_home_in(folder);
    store::Workspace workspace{folder / "workspace.sqlite3"};

    const auto stage = [&](int number) {
        const std::string id = "imported-" + std::to_string(number);
        store::ImportedConversation conversation{
            .id = id, .source_id = id, .provider = "openai", .account_id = "a"};
        for (int i = 0; i < messages; ++i) {
            const std::string message = base::sha256_hex(id + '-' + std::to_string(i));
            conversation.messages.push_back({.id = message,
                                             .source_id = message,
                                             .role = i % 2 ? "assistant" : "user",
                                             .text = std::string(400, static_cast<char>('a' + i % 26))});
        }
        stage_conversation(*workspace.lock(), "job", conversation);
    };
    const double staging = bench::milliseconds([&] {
        for (int i = 0; i < conversations; ++i)
            stage(i);
    });
    bench::print("staging", staging);
    const long before = bench::memory_in_megabytes();
    const std::atomic<bool> cancelled = false;
    bench::print("commit",
                 bench::milliseconds([&] { commit_import(*workspace.lock(), "job", "", cancelled); }));
    std::printf("%ld MB before the commit, %ld MB after\n", before, bench::memory_in_megabytes());
}

// Measures staging and committing a large history in a new workspace, and how long a chat waits meanwhile:
// import_history FOLDER [conversations] [messages]

#include "background_chat.h"
#include "base/ids.h"
#include "store/imports/imports.h"

int main(int count, char** arguments) {
    if (count < 2) return std::puts("import_history FOLDER [conversations] [messages]"), 2;
    const std::filesystem::path folder = arguments[1];
    const int conversations = count > 2 ? std::stoi(arguments[2]) : 5000;
    const int messages = count > 3 ? std::stoi(arguments[3]) : 100;
    std::filesystem::create_directories(folder);
    bench::use_home_in(folder);
    store::Workspace workspace{folder / "workspace.sqlite3"};

    const auto stage = [&](int number, int messages) {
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
        stage_conversation(workspace, "job", conversation);
    };
    const std::atomic<bool> cancelled = false;
    const auto import = [&](int messages) {
        bench::print("staging", bench::milliseconds([&] {
                         for (int i = 0; i < conversations; ++i)
                             stage(i, messages);
                     }));
        double commit = 0;
        {
            const bench::BackgroundChat chat{workspace};
            commit = bench::milliseconds([&] { commit_import(workspace, "job", "", cancelled); });
        }
        bench::print("commit", commit);
    };
    import(messages);
    std::puts("The same again, each conversation with ten more messages:");
    import(messages + 10);
    std::printf("%ld MB\n", bench::memory_in_megabytes());
}

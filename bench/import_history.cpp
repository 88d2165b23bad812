// Staging and committing a large history into a new workspace, and how long a chat waits meanwhile:
// import_history FOLDER [conversations] [messages]

#include <thread>

#include "base/ids.h"
#include "measure.h"
#include "store/imports.h"
#include "store/messages.h"
#include "store/workspace.h"

// Saves a message now and then, as a running agent does.
class Chat {
  public:
    explicit Chat(store::Workspace& workspace)
        : thread_([this, &workspace](const std::stop_token& stop) {
              while (!stop.stop_requested()) {
                  waits_.push_back(bench::milliseconds([&] { workspace.lock(); }));
                  times_.push_back(bench::milliseconds([&] {
                      append_message(*workspace.lock(), "chat", "assistant", "Still at it", nullptr);
                  }));
                  std::this_thread::sleep_for(std::chrono::milliseconds{20});
              }
          }) {}
    ~Chat() {
        thread_.request_stop();
        thread_.join();
        bench::print("  waiting for the lock meanwhile", waits_);
        bench::print("  saving a chat message meanwhile", times_);
    }
    Chat(const Chat&) = delete;

  private:
    std::vector<double> waits_;
    std::vector<double> times_;
    std::jthread thread_;
};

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
    workspace.lock()->run("INSERT INTO conversations VALUES('chat','a','openai',?1)",
                          store::Blob{store::seal_payload({{"id", "chat"}})});
    const std::atomic<bool> cancelled = false;
    const auto import = [&](int messages) {
        bench::print("staging", bench::milliseconds([&] {
                         for (int i = 0; i < conversations; ++i)
                             stage(i, messages);
                     }));
        double commit = 0;
        {
            const Chat chat{workspace};
            commit = bench::milliseconds([&] { commit_import(workspace, "job", "", cancelled); });
        }
        bench::print("commit", commit);
    };
    import(messages);
    std::puts("The same again, each conversation with ten more messages:");
    import(messages + 10);
    std::printf("%ld MB\n", bench::memory_in_megabytes());
}

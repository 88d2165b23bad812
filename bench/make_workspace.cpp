// Creates a workspace of any size. The same arguments give the same workspace:
//
//     make_workspace FOLDER [tasks=20000] [task_bytes=20000] [answer_bytes=1000] [settings=2000]
//     [conversations=3000] [messages=100] [agents=0] [picture_bytes=3000000]

#include <cmath>
#include <map>
#include <random>

#include "base/ids.h"
#include "measure.h"
#include "store/records.h"
#include "store/workspace.h"

namespace {

// Writes words with the frequencies of a real language: the n-th is n times rarer than the first.
class Writer {
  public:
    Writer() {
        static constexpr const char* syllables[] = {"ba", "ke", "li", "mo",  "nu", "pra", "ste",
                                                    "vi", "ro", "da", "zen", "ti", "gal", "ou"};
        constexpr std::size_t vocabulary = 30'000;
        for (std::size_t i = 0; i < vocabulary; ++i) {
            std::string word;
            for (std::size_t rest = i + 14; rest > 0; rest /= 14)
                word += syllables[rest % 14];
            words_.push_back(word);
        }
    }
    std::string text(std::size_t bytes) {
        std::string text;
        text.reserve(bytes + 20);
        while (text.size() < bytes) {
            const double rank = std::pow(static_cast<double>(words_.size()), share_(random_)) - 1;
            text += words_[static_cast<std::size_t>(rank)] + ' ';
        }
        return text;
    }
    std::size_t below(std::size_t limit) { return random_() % limit; }

  private:
    std::mt19937_64 random_{7};
    std::uniform_real_distribution<double> share_{0, 1};
    std::vector<std::string> words_;
};

constexpr std::int64_t first_time = 1'700'000'000;

void add_tasks(store::Connection& db, Writer& writer, int count, int bytes, int answer_bytes,
               int conversations) {
    for (int i = 0; i < count; ++i) {
        save_record(db, store::Table::tasks,
                    {{"id", "task-" + std::to_string(i)},
                     {"status", i % 50 ? "completed" : "failed"},
                     {"name", writer.text(30)},
                     {"prompt", writer.text(200)},
                     {"output", writer.text(static_cast<std::size_t>(answer_bytes))},
                     {"conversationId", "chat-" + std::to_string(i % std::max(1, conversations))},
                     {"agentId", "agent-" + std::to_string(i % 7)},
                     {"accountId", "account"},
                     {"model", i % 3 ? "opus" : "haiku"},
                     {"createdAt", first_time + i * 60},
                     {"finishedAt", first_time + i * 60 + i % 900},
                     {"usage",
                      {{"schemaVersion", 1},
                       {"source", "claude-code official CLI"},
                       {"coverage", "complete"},
                       {"inputTokens", 900 + i % 100},
                       {"outputTokens", i % 2000},
                       {"totalTokens", 900 + i % 100 + i % 2000}}},
                     {"requestMessages",
                      {{{"role", "user"}, {"content", writer.text(static_cast<std::size_t>(bytes))}}}}});
    }
}

void add_agents(store::Connection& db, int count, int picture_bytes) {
    for (int i = 0; i < count; ++i) {
        save_record(db, store::Table::agents,
                    {{"id", "agent-" + std::to_string(i)},
                     {"name", "Agent " + std::to_string(i)},
                     {"avatar", "data:image/png;base64," +
                                    std::string(static_cast<std::size_t>(picture_bytes) * 4 / 3, 'A')}});
    }
}

void add_settings(store::Connection& db, Writer& writer, int count) {
    for (int i = 0; i < count; ++i) {
        save_record(
            db, store::Table::settings,
            {{"id", "journal:" + std::to_string(i)}, {"kind", "journal"}, {"text", writer.text(1000)}});
    }
}

void add_conversation(store::Connection& db, Writer& writer, int number, int messages) {
    const std::string id = "chat-" + std::to_string(number);
    const std::string header = store::seal_payload({{"id", id},
                                                    {"type", "native"},
                                                    {"title", writer.text(30)},
                                                    {"provider", "anthropic"},
                                                    {"accountId", "account"},
                                                    {"agentId", "agent-" + std::to_string(number % 7)},
                                                    {"timestamp", first_time + number * 600}});
    db.run("INSERT INTO conversations VALUES(?1,'account','anthropic',?2)", id, store::Blob{header});
    for (int i = 0; i < messages; ++i) {
        const std::string message = id + "-" + std::to_string(i);
        const std::string payload = store::seal_payload({{"id", message},
                                                         {"sourceId", message},
                                                         {"parentId", nullptr},
                                                         {"role", i % 2 ? "assistant" : "user"},
                                                         {"text", writer.text(50 + writer.below(800))},
                                                         {"timestamp", first_time + number * 600 + i},
                                                         {"metadata", Json::object()}});
        db.run("INSERT INTO messages VALUES(?1,?2,?3,?4)", message, id, i, store::Blob{payload});
    }
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 2)
        return std::puts(
                   "make_workspace FOLDER [tasks=…] [task_bytes=…] [answer_bytes=…] [settings=…] "
                   "[conversations=…] [messages=…] [agents=…] [picture_bytes=…]"),
               2;
    const std::filesystem::path folder = arguments[1];
    std::map<std::string, int> sizes = {
        {"tasks", 20'000},   {"task_bytes", 20'000},      {"answer_bytes", 1'000},
        {"settings", 2'000}, {"conversations", 3'000},    {"messages", 100},
        {"agents", 0},       {"picture_bytes", 3'000'000}};
    for (int i = 2; i < count; ++i) {
        const std::string argument = arguments[i];
        const std::size_t equals = argument.find('=');
        sizes.at(argument.substr(0, equals)) = std::stoi(argument.substr(equals + 1));
    }
    std::filesystem::create_directories(folder);
    bench::use_home_in(folder);
    store::Workspace workspace{folder / "workspace.sqlite3"};
    auto db = workspace.lock();
    Writer writer;
    const auto in_transaction = [&](const auto& work) {
        store::Savepoint savepoint{*db, "make"};
        work();
        savepoint.release();
    };
    in_transaction([&] {
        add_settings(*db, writer, sizes["settings"]);
        add_agents(*db, sizes["agents"], sizes["picture_bytes"]);
    });
    for (int i = 0; i < sizes["conversations"]; i += 100) {
        in_transaction([&] {
            for (int next = i; next < std::min(i + 100, sizes["conversations"]); ++next)
                add_conversation(*db, writer, next, sizes["messages"]);
        });
    }
    in_transaction([&] {
        add_tasks(*db, writer, sizes["tasks"], sizes["task_bytes"], sizes["answer_bytes"],
                  sizes["conversations"]);
    });
}

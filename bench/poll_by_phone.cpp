// Measures two phones that request a large workspace every second, while an agent works and the window is in
// use. Creates the workspace if the folder is empty. poll_by_phone FOLDER [seconds=60]

#include <fmt/format.h>
#include <set>

#include "app/run_steps.h"
#include "background_chat.h"
#include "base/time.h"
#include "net/http.h"
#include "no_desktop.h"
#include "phone/devices.h"
#include "phone/router.h"
#include "pictures/photo.h"
#include "store/chats/conversations.h"
#include "store/chats/listing.h"
#include "store/chats/messages.h"
#include "store/records.h"

namespace {

using namespace std::chrono_literals;
using store::Table;

constexpr int runs = 20'000;
constexpr int many = 100;  // agents, projects
constexpr int notes = 5'000;
constexpr int chats = 5'000;
constexpr int pictures = 40;

std::string number(const char* what, int i) {
    return what + std::to_string(i);
}

std::string text(int seed, int bytes) {
    std::string made;
    for (int i = 0; std::ssize(made) < bytes; ++i)
        made += "word" + std::to_string((seed * 7919 + i * i) % 3000) + ' ';
    return made;
}

// Returns a photo of the size that messengers send.
std::string photo(int seed) {
    pictures::Picture picture{{1600, 1200}};
    for (std::size_t i = 0; i < picture.pixels.size(); ++i)
        picture.pixels[i] =
            static_cast<pictures::Byte>(i / 5000 + i % static_cast<std::size_t>(seed + 7) * 3);
    return pictures::module().write_jpeg(picture, 80);
}

std::string add_chat(store::Connection& db, const std::filesystem::path& folder) {
    const std::string chat = store::create_conversation(db, "service", "", "agent-0");
    for (int i = 0; i < pictures; ++i) {
        const std::string path = folder / number("picture-", i).append(".jpg");
        std::ofstream{path} << photo(i);
        store::append_message(db, chat, i % 2 ? "assistant" : "user", text(i, 800),
                              {{"attachments", {{{"kind", "image"}, {"path", path}}}}});
        save_record(db, Table::tasks,
                    {{"id", number("shows-", i)},
                     {"status", "completed"},
                     {"agentId", "agent-0"},
                     {"conversationId", chat},
                     {"createdAt", base::now_seconds()},
                     {"prompt", text(i, 200)},
                     {"attachments", {{{"kind", "image"}, {"path", path}}}}});
    }
    return chat;
}

void fill(store::Connection& db) {
    store::Savepoint savepoint{db, "fill"};
    save_record(db, Table::accounts, {{"id", "service"}, {"status", "connected"}, {"method", "claude-code"}});
    for (int i = 0; i < many; ++i) {
        save_record(db, Table::projects, {{"id", number("project-", i)}, {"name", number("Project ", i)}});
        save_record(db, Table::agents,
                    {{"id", number("agent-", i)},
                     {"name", number("Agent ", i)},
                     {"projects", {number("project-", i)}},
                     {"avatar", "data:image/png;base64," + std::string(200'000, 'A')}});
    }
    for (int i = 0; i < notes; ++i)
        save_record(db, Table::memory,
                    {{"id", number("note-", i)},
                     {"projectId", number("project-", i % many)},
                     {"text", text(i, 250)}});
    for (int i = 0; i < chats; ++i)
        store::create_conversation(db, "service", "", number("agent-", i % many));
    for (int i = 0; i < runs; ++i)
        save_record(db, Table::tasks,
                    {{"id", number("run-", i)},
                     {"status", i % 50 ? "completed" : "failed"},
                     {"agentId", number("agent-", i % many)},
                     {"conversationId", number("chat-", i % 500)},
                     {"createdAt", base::now_seconds() - runs + i},
                     {"prompt", text(i, 300)},
                     {"output", text(i, 4'500)}});
    savepoint.release();
}

std::string etag_of(std::string_view bytes) {
    std::uint32_t sum = 0x811C9DC5;
    for (const char byte : bytes)
        sum = (sum ^ static_cast<unsigned char>(byte)) * 0x01000193;
    return fmt::format("{}-{:08x}", bytes.size(), sum);
}

// Requests the first page and a chat every second, as the phone's page does.
class Phone {
  public:
    Phone(std::string address, std::string token, std::chrono::seconds time)
        : address_(std::move(address)), token_(std::move(token)), thread_([this, time] {
              const auto end = std::chrono::steady_clock::now() + time;
              for (auto next = std::chrono::steady_clock::now(); next < end; next += 1s) {
                  std::this_thread::sleep_until(next);
                  poll("/api/state?", states_);
                  poll("/api/chat?agent=agent-0&", chats_);
              }
          }) {}
    ~Phone() {
        thread_.join();
        bench::print("a phone gets its first page", states_.times);
        bench::print("  its chat", chats_.times);
        bench::print("  a picture in it", pictures_);
        std::printf("  %zu KB in all\n", bytes_ / 1024);
    }
    Phone(const Phone&) = delete;

  private:
    struct PolledPage {
        std::string etag;  // version that the phone has
        std::vector<double> times;
    };

    void poll(const std::string& target, PolledPage& page) {
        const std::string answer = get(target + "have=" + page.etag, page.times);
        if (answer == "{}") return;
        const Json shown = base::parse_json(answer).value();
        page.etag = etag_of(answer);
        for (const Json& message : base::array(shown, "messages"))
            for (const Json& image : message["images"])
                if (known_.insert(image).second) get(image, pictures_);
    }
    std::string get(const std::string& target, std::vector<double>& times) {
        net::Response response;
        times.push_back(bench::milliseconds([&] {
            response = net::send({.url = address_ + target,
                                  .headers = {{"Authorization", "Bearer " + token_}},
                                  .max_bytes = 64 << 20});
        }));
        bytes_ += response.body.size();
        return std::move(response.body);
    }

    const std::string address_;
    const std::string token_;
    PolledPage states_;
    PolledPage chats_;
    std::set<std::string> known_;
    std::vector<double> pictures_;
    std::size_t bytes_ = 0;
    std::thread thread_;
};

// Simulates an agent whose activity is saved every second.
void work(store::Workspace& workspace, const std::string& chat, std::chrono::seconds time) {
    const std::int64_t begun = base::now_seconds();
    for (int second = 0; second < time.count(); ++second) {
        save_record(*workspace.lock(), Table::tasks,
                    {{"id", "works"},
                     {"status", "running"},
                     {"agentId", "agent-0"},
                     {"conversationId", chat},
                     {"createdAt", begun},
                     {"prompt", text(7, 300)},
                     {"activity", {{{"text", number("Step ", second)}}}}});
        std::this_thread::sleep_for(1s);
    }
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 2) return std::puts("poll_by_phone FOLDER [seconds]"), 2;
    const std::filesystem::path folder = std::filesystem::absolute(arguments[1]);
    const std::chrono::seconds time{count > 2 ? std::stoi(arguments[2]) : 60};
    std::filesystem::create_directories(folder);
    bench::use_home_in(folder);
    app::register_run_steps();
    store::Workspace workspace{folder / "workspace.sqlite3"};
    if (!store::has_record(*workspace.lock(), Table::accounts, "service")) fill(*workspace.lock());
    const std::string chat = add_chat(*workspace.lock(), folder);
    store::find_conversations(*workspace.lock(), {});  // as if the window had shown them already

    bench::NoDesktop desktop;
    store::ActiveWork active;
    store::Profile profile{folder, workspace, desktop, active, [](std::string_view, const Json&) {}};
    runs::Queue queue{profile, [](const Json&, const store::ActiveWork::Entry&) {}};
    speech::Engine speech{folder / "none"};
    const phone::FrontEnd front_end{[] { return std::vector<std::string_view>{}; },
                                    [](std::string_view) { return std::optional<std::string>{}; }};
    const phone::Pages pages{front_end};
    phone::Pairing pairing;
    phone::Router router{{profile, queue, speech, front_end}, pages, pairing};
    const net::Server server{
        {{.path = "/*",
          .handler = [&](const net::ServerRequest& request) { return router.handle(request); },
          .streams_body = true}}};
    const std::string address = "http://127.0.0.1:" + std::to_string(server.port());
    const auto pair = [&] { return phone::add_device(*workspace.lock(), "Phone"); };
    {
        const bench::BackgroundChat window{workspace};
        const Phone first{address, pair(), time};
        const Phone second{address, pair(), time};
        work(workspace, chat, time);
    }
    std::printf("%ld MB\n", bench::memory_in_megabytes());
}

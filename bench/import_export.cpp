// Measures the import of a ChatGPT export as large as after years of use: analysis, import, memory use, and
// how long a chat waits meanwhile. Also inspects an archive with 100,000 members. import_export FOLDER
// [chats] [kilobytes of a chat]

#include <fcntl.h>
#include <sys/resource.h>
#include <thread>
#include <zip.h>

#include "accounts/import_account.h"
#include "archives/archives.h"
#include "background_chat.h"
#include "import/inspection.h"
#include "import/jobs.h"
#include "no_desktop.h"
#include "store/profile.h"
#include "store/records.h"

namespace fs = std::filesystem;

namespace {

std::string message(const std::string& id, const std::string& parent, int number, std::size_t bytes) {
    static const std::string words = [] {
        std::string text;
        for (int i = 0; i < 4000; ++i)
            text += "word" + std::to_string(i * 7919 % 30'000) + (i % 12 == 0 ? ".\\n" : " ");
        return text;
    }();
    const std::string text = words.substr(static_cast<std::size_t>(number) * 331 % 9000, bytes);
    return '"' + id + R"(":{"id":")" + id + R"(","parent":")" + parent +
           R"(","children":[],"message":{"id":")" + id + R"(","author":{"role":")" +
           (number % 2 == 0 ? "user" : "assistant") + R"(","name":null,"metadata":{}},"create_time":)" +
           std::to_string(1'700'000'000 + number) + R"(.5,"content":{"content_type":"text","parts":[")" +
           text.substr(0, text.rfind(' ')) +
           R"("]},"status":"finished_successfully","metadata":{"model_slug":"gpt-5"},"recipient":"all"}})";
}

void make_export(const fs::path& file, int chats, std::size_t bytes) {
    constexpr std::size_t of_a_message = 1000;
    const fs::path json = file.parent_path() / "conversations.json";
    std::ofstream out{json, std::ios::binary};
    for (int chat = 0; chat < chats; ++chat) {
        const std::string id = "chat-" + std::to_string(chat);
        out << (chat == 0 ? '[' : ',') << R"({"id":")" << id << R"(","title":"Chat )" << chat
            << R"(","create_time":1700000000.5,"mapping":{"root":{"id":"root","message":null,"parent":null})";
        std::string parent = "root";
        for (std::size_t written = 0; written < bytes; written += of_a_message + 300) {
            const std::string next = id + '-' + std::to_string(written);
            out << ','
                << message(next, parent, chat + static_cast<int>(written / of_a_message), of_a_message);
            parent = next;
        }
        out << R"(},"current_node":")" << parent << "\"}";
    }
    out << ']';
    out.close();
    std::printf("%ju MB of conversations\n", fs::file_size(json) >> 20U);
    const base::Descriptor from{::open(json.c_str(), O_RDONLY)};
    const base::Descriptor to{::open(file.c_str(), O_RDWR | O_CREAT | O_TRUNC, 0600)};
    archives::module().pack(from.get(), "conversations.json", 1, to.get(), {});
    fs::remove(json);
}

void make_many_members(const fs::path& file) {
    zip_t* const zip = ::zip_open(file.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr);
    for (int i = 0; i < 100'000; ++i)
        ::zip_file_add(zip, ("files/file-" + std::to_string(i) + "abc.png").c_str(),
                       ::zip_source_buffer(zip, "x", 1, 0), 0);
    ::zip_close(zip);
}

long peak_in_megabytes() {
    struct rusage usage {};
    ::getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1024;
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 2) return std::puts("import_export FOLDER [chats] [kilobytes of a chat]"), 2;
    const fs::path folder = fs::absolute(arguments[1]);
    const int chats = count > 2 ? std::stoi(arguments[2]) : 100'000;
    const std::size_t kilobytes = count > 3 ? std::stoul(arguments[3]) : 10;
    fs::create_directories(folder);
    bench::use_home_in(folder);

    const fs::path many = folder / "many.zip";
    if (!fs::exists(many)) make_many_members(many);
    bench::print("100,000 members looked into",
                 bench::milliseconds([&] { imports::inspect_files({many.string()}); }));

    const fs::path file = folder / "export.zip";
    if (!fs::exists(file)) make_export(file, chats, kilobytes * 1000);
    store::Workspace workspace{folder / "workspace.sqlite3"};
    bench::NoDesktop desktop;
    store::ActiveWork active;
    const store::Profile profile{folder, workspace, desktop, active, [](std::string_view, const Json&) {}};
    imports::Jobs jobs{profile};
    const std::string account = accounts::account_for_import(*workspace.lock(), "openai");
    for (const char* const round : {"The first time", "The same again"}) {
        std::puts(round);
        const bench::BackgroundChat chat{workspace};
        std::string id;
        bench::print(
            "looked through", bench::milliseconds([&] {
                id = jobs.begin({.path = file, .provider = "openai"}, account);
                const auto status = [&] {
                    return load_record(*workspace.lock(), store::Table::import_jobs, id)->at("status");
                };
                while (status() == "analyzing")
                    std::this_thread::sleep_for(std::chrono::milliseconds{20});
            }));
        Json report;
        bench::print("taken over", bench::milliseconds([&] { report = jobs.finish(id, ""); }));
        std::printf("%s\n%ld MB at most\n", report.dump().c_str(), peak_in_megabytes());
    }
}

// Measures looking for due posts beside 50,000 other records, and how long others wait while 640 MB of
// pictures and videos are approved.
#include "background_chat.h"
#include "base/time.h"
#include "no_desktop.h"
#include "promotion/publishing/due_posts.h"
#include "promotion/publishing/posts.h"
#include "promotion/publishing/publisher.h"
#include "store/record_index.h"

namespace {

constexpr int hour = 3600;

void fill(store::Connection& db) {
    store::Savepoint savepoint{db, "fill"};
    for (int i = 0; i < 50; ++i)
        save_record(db, store::Table::settings,
                    {{"id", "publish-channel:" + std::to_string(i)},
                     {"kind", "publish-channel"},
                     {"platform", "discord"},
                     {"name", "Channel"},
                     {"enabled", true},
                     {"dailyLimit", 50}});
    for (int i = 0; i < 45'000; ++i)
        save_record(
            db, store::Table::attachments,
            {{"id", "file-" + std::to_string(i)}, {"kind", "chat-file"}, {"text", std::string(1500, 'x')}});
    for (int i = 0; i < 5'000; ++i)
        save_record(db, store::Table::attachments,
                    {{"id", "post-" + std::to_string(i)},
                     {"kind", "post"},
                     {"channelId", "publish-channel:" + std::to_string(i % 50)},
                     {"status", i < 4'950 ? "sent" : "approved"},
                     {"sentAt", i},
                     {"at", base::now_seconds() + hour},
                     {"text", std::string(400, 'x')}});
    savepoint.release();
}

std::string video(const std::filesystem::path& folder, const char* name) {
    const std::string piece(1 << 20, 'v');
    std::ofstream file{folder / name};
    for (int i = 0; i < 320; ++i)
        file << piece;
    return folder / name;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("send_posts FOLDER"), 2;
    const std::filesystem::path folder = std::filesystem::absolute(arguments[1]);
    bench::use_home_in(folder);
    store::Workspace workspace{folder / "workspace.sqlite3"};
    fill(*workspace.lock());
    bench::NoDesktop desktop;
    store::ActiveWork active;
    store::Profile profile{folder, workspace, desktop, active, [](auto, auto&) {}};
    publishing::Publisher publisher{profile, {}};
    const auto run_pass = [&] { publisher.send_due_posts(0); };

    bench::print("the first look", bench::milliseconds(run_pass));
    store::Connection other{workspace.file(), store::Connection::read_write};
    store::open_record_index(other);
    std::vector<double> idle;
    std::vector<double> written;
    std::vector<double> due;
    for (int i = 0; i < 101; ++i) {
        idle.push_back(bench::milliseconds(run_pass));
        due.push_back(bench::milliseconds(
            [&] { publishing::find_due_posts(*workspace.lock(), base::now_seconds() + 2 * hour); }));
    }
    for (int i = 0; i < 21; ++i) {
        save_record(other, store::Table::settings, {{"id", "written"}, {"by", i}});
        written.push_back(bench::milliseconds(run_pass));
    }
    bench::print("a look when nothing is due", idle);
    bench::print("the same after a tool server has written", written);
    bench::print("finding 50 that are due", due);

    save_record(*workspace.lock(), store::Table::attachments,
                {{"id", "post-large"},
                 {"kind", "post"},
                 {"status", "draft"},
                 {"media", {video(folder, "one.mp4"), video(folder, "two.mp4")}}});
    {
        std::puts("while nobody approves anything");
        const bench::BackgroundChat chat{workspace};
        std::this_thread::sleep_for(std::chrono::seconds{3});
    }
    const bench::BackgroundChat chat{workspace};
    for (int i = 0; i < 3; ++i)
        bench::print("approving 640 MB", bench::milliseconds([&] {
                         publishing::update_post(profile, {{"id", "post-large"}, {"status", "approved"}});
                     }));
}

// Measures the most frequent requests of the page: changes in the workspace, and the lists of conversations
// and finished runs. lists FOLDER [whole]
// "whole" also measures snapshots with whole records.
// Good sizes: make_workspace FOLDER tasks=20000 task_bytes=2000 answer_bytes=20000 agents=6
// conversations=20000 messages=2

#include <cstring>

#include "measure.h"
#include "platform/memory.h"
#include "store/chats/listing.h"
#include "store/chats/organization.h"
#include "store/page/snapshot.h"
#include "store/page/workspace_changes.h"
#include "store/records.h"
#include "store/workspace.h"

namespace {

using store::Table;

// Requests changes of the workspace like the page.
class Page {
  public:
    Page(store::Workspace& workspace, bool whole) : workspace_(workspace), is_whole_(whole) {}
    void refresh() {
        const Json reply = is_whole_ ? whole_answer() : short_answer();
        bytes = base::serialize_json(reply).size();
    }
    std::size_t bytes = 0;  // of the last answer

  private:
    Json whole_answer() {
        const store::Snapshot snapshot = take_snapshot(*workspace_.lock(), request_);
        const Json reply = serialize_snapshot(snapshot);
        request_ = {{"taskEpoch", reply["taskEpoch"]},
                    {"taskGeneration", reply["taskGeneration"]},
                    {"restDigest", reply["restDigest"]}};
        return reply;
    }
    Json short_answer() {
        const store::WorkspaceChanges changes = find_workspace_changes(*workspace_.lock(), cursor_);
        cursor_ = changes.cursor;
        return serialize_workspace_changes(changes);
    }
    store::Workspace& workspace_;
    bool is_whole_;
    Json request_ = Json::object();
    std::string cursor_;
};

template <class Work>
void repeat(const char* what, Work&& work) {
    std::vector<double> times;
    for (int i = 0; i < 100; ++i)
        times.push_back(bench::milliseconds([&] { work(i); }));
    bench::print(what, std::move(times));
}

void measure_updates(store::Workspace& workspace, bool whole) {
    Page page{workspace, whole};
    const auto print_size = [&] { std::printf("%54.1f KB\n", static_cast<double>(page.bytes) / 1000); };
    std::printf("%s records\n", whole ? "whole" : "short");
    bench::print("  first answer", bench::milliseconds([&] { page.refresh(); }));
    print_size();
    repeat("  nothing changed", [&](int) { page.refresh(); });
    repeat("  after a small setting was saved", [&](int i) {
        save_record(*workspace.lock(), Table::settings, {{"id", "agent-order"}, {"agents", {i}}});
        page.refresh();
    });
    print_size();
    repeat("  after a run was saved", [&](int i) {
        Json task = *load_record(*workspace.lock(), Table::tasks, "task-" + std::to_string(i));
        task["status"] = "cancelled";
        save_record(*workspace.lock(), Table::tasks, task);
        page.refresh();
    });
    print_size();
}

void show_lists(store::Workspace& workspace) {
    const auto list = [&](const store::Search& search) {
        const store::SearchResults found = find_conversations(*workspace.lock(), search);
        list_conversations(found, search);
    };
    bench::print("first list of conversations", bench::milliseconds([&] { list({}); }));
    repeat("list of conversations", [&](int) { list({}); });
    repeat("list of an agent's conversations", [&](int) { list({.agent = "agent-3"}); });
    repeat("list after one was pinned", [&](int i) {
        patch_organization(*workspace.lock(), "chat-" + std::to_string(i), {{"pinned", true}});
        list({});
    });
    repeat("list of finished work", [&](int i) {
        const auto search =
            store::read_ended_search({{"agent", i % 2 ? "agent-3" : ""}, {"offset", i * 100}});
        serialize_runs(find_ended_runs(*workspace.lock(), search).page);
    });
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 2) return std::puts("lists FOLDER [whole]"), 2;
    const std::filesystem::path folder = arguments[1];
    bench::use_home_in(folder);
    platform::configure_allocator();
    store::Workspace workspace{folder / "workspace.sqlite3"};
    std::printf("%ld MB once it is open\n", bench::memory_in_megabytes());
    measure_updates(workspace, false);
    show_lists(workspace);
    std::printf("%ld MB\n", bench::memory_in_megabytes());
    if (count == 2 || std::strcmp(arguments[2], "whole") != 0) return 0;
    measure_updates(workspace, true);
    std::printf("%ld MB\n", bench::memory_in_megabytes());
}

// What the page asks for most: the snapshot and the list of conversations. lists FOLDER
// Good sizes: make_workspace FOLDER tasks=10000 conversations=20000 messages=2

#include "measure.h"
#include "store/listing.h"
#include "store/organization.h"
#include "store/records.h"
#include "store/snapshot.h"
#include "store/workspace.h"

int main(int count, char** arguments) {
    if (count != 2) return std::puts("lists FOLDER"), 2;
    const std::filesystem::path folder = arguments[1];
    bench::use_home_in(folder);
    store::Workspace workspace{folder / "workspace.sqlite3"};

    const auto repeat = [](const char* what, const auto& work) {
        std::vector<double> times;
        for (int i = 0; i < 100; ++i)
            times.push_back(bench::milliseconds([&] { work(i); }));
        bench::print(what, std::move(times));
    };

    Json request = Json::object();
    const auto snapshot = [&](int) {
        store::Snapshot taken = take_snapshot(*workspace.lock(), request);
        const Json reply = write_snapshot(taken);
        request = {{"taskEpoch", reply["taskEpoch"]},
                   {"taskGeneration", reply["taskGeneration"]},
                   {"restDigest", reply["restDigest"]}};
    };
    bench::print("first snapshot", bench::milliseconds([&] { snapshot(0); }));
    repeat("snapshot, nothing changed", snapshot);
    repeat("snapshot after a task was saved", [&](int i) {
        Json task = *load_record(*workspace.lock(), store::Table::tasks, "task-" + std::to_string(i));
        task["status"] = "cancelled";
        save_record(*workspace.lock(), store::Table::tasks, task);
        snapshot(i);
    });

    const auto list = [&](const store::Search& search) {
        const store::Found found = find_conversations(*workspace.lock(), search);
        list_conversations(found, search);
    };
    bench::print("first list of conversations", bench::milliseconds([&] { list({}); }));
    repeat("list of conversations", [&](int) { list({}); });
    repeat("list of an agent's conversations", [&](int) { list({.agent = "agent-3"}); });
    repeat("list after one was pinned", [&](int i) {
        patch_organization(*workspace.lock(), "chat-" + std::to_string(i), {{"pinned", true}});
        list({});
    });
    std::printf("%ld MB\n", bench::memory_in_megabytes());
}

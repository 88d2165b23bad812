// Measures a request to an agent with reviewed skills, and the list of plugins that the user has installed in
// other programs: agent_setup FOLDER, a new one

#include "app/run_steps.h"
#include "base/files.h"
#include "base/ids.h"
#include "measure.h"
#include "runs/preparation.h"
#include "skills/bindings.h"
#include "skills/package.h"
#include "skills/user_setup.h"
#include "store/chats/conversations.h"
#include "store/records.h"
#include "store/workspace.h"

namespace {

using store::Table;

constexpr int accounts = 3;
constexpr int bindings = 32;  // per account, each of the maximum size
constexpr int plugins = 200;

Json full_package(int number) {
    Json files = Json::array();
    for (int i = 0; i < 8; ++i) {
        const std::string content(64 << 10, static_cast<char>('a' + i));
        files.push_back({{"path", i == 0 ? "SKILL.md" : "part-" + std::to_string(i) + ".md"},
                         {"content", content},
                         {"digest", base::sha256_hex(content)}});
    }
    const std::string name = "skill-" + std::to_string(number);
    return {{"name", name},
            {"path", "/" + name + "/SKILL.md"},
            {"digest", skills::digest_of(files)},
            {"files", files},
            {"canApply", true}};
}

void bind_all(store::Connection& db) {
    for (int a = 0; a < accounts; ++a) {
        const Json account = {
            {"id", "c" + std::to_string(a)}, {"method", "claude-code"}, {"status", "connected"}};
        store::save_record(db, Table::accounts, account);
        for (int i = 0; i < bindings; ++i) {
            const std::string agent = "agent-" + std::to_string(i / 4);
            store::save_record(db, Table::agents, {{"id", agent}, {"name", agent}});
            const Json package = full_package(i);
            skills::bind_package(db, account, package, base::text(package, "digest"), {agent, ""});
        }
    }
}

void install_plugins(const std::filesystem::path& home) {
    Json all = Json::object();
    for (int i = 0; i < plugins; ++i) {
        const std::string name = "plugin-" + std::to_string(i);
        const std::filesystem::path folder = home / ".claude" / "plugins" / "cache" / name;
        for (int skill = 0; skill < 5; ++skill) {
            const auto skill_folder = folder / "skills" / std::to_string(skill);
            std::filesystem::create_directories(skill_folder);
            std::ofstream{skill_folder / "SKILL.md"} << "---\nname: s\ndescription: d\n---\n"
                                                     << std::string(8000, 'x');
        }
        all[name + "@market"] = Json::array({{{"installPath", folder.string()}}});
    }
    base::write_file(home / ".claude/plugins/installed_plugins.json",
                     base::serialize_json({{"plugins", all}}));
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("agent_setup FOLDER"), 2;
    const std::filesystem::path folder = arguments[1];
    std::filesystem::create_directories(folder);
    bench::use_home_in(folder);
    app::register_run_steps();
    store::Workspace workspace{folder / "workspace.sqlite3"};
    const auto db = workspace.lock();
    bind_all(*db);
    const std::string chat = store::create_conversation(*db, "c0", "", "");
    std::vector<double> plain, full, lists;
    for (int i = 0; i < 30; ++i) {
        const auto prepare = [&](const char* agent) {
            return bench::milliseconds([&] {
                runs::prepare(*db, folder,
                              {.conversation = chat, .account = "c0", .agent = agent, .prompt = "Hello"});
            });
        };
        plain.push_back(prepare("nobody"));
        full.push_back(prepare("agent-0"));
    }
    bench::print("a request of an agent without skills", std::move(plain));
    bench::print("of one with four full skills", std::move(full));

    install_plugins(folder / "home");
    for (int i = 0; i < 10; ++i)
        lists.push_back(bench::milliseconds([] { skills::list_user_setup(); }));
    bench::print("the list of 200 plugins", std::move(lists));
}

#include "providers/session_archive.h"

#include <future>
#include <gtest/gtest.h>

#include "base/files.h"
#include "platform/seal.h"
#include "providers/home.h"
#include "store/connection.h"

using namespace providers;

namespace {

class SessionArchive : public Home {
  protected:
    SessionArchive() { platform::make_key(); }
    bool is_there(const char* name) const { return std::filesystem::exists(home_ / name); }
    std::string text(const char* name) const { return base::read_file(home_ / name, 8 << 20); }
};

TEST_F(SessionArchive, EncryptsATranscriptBetweenTurns) {
    const StoredSession session{home_, "claude-code", "0a1b2c3d-1"};
    const std::string long_text = std::string(3 << 20, 'x') + "the secret";
    put("projects/work/0a1b2c3d-1.jsonl", 0600, long_text);
    put("projects/work/0a1b2c3d-1/agents/one.txt", 0600, "a secret");
    put("projects/work/other.jsonl", 0600, "another");
    put("jobs/0a1b2c3d/job.txt");
    begin_archiving(session);
    auto back = std::async(std::launch::async, [&] { return restore_session(session); });
    archive_session(session);
    EXPECT_TRUE(back.get());
    EXPECT_EQ(text("projects/work/0a1b2c3d-1.jsonl"), long_text);
    EXPECT_EQ(text("projects/work/0a1b2c3d-1/agents/one.txt"), "a secret");
    EXPECT_FALSE(is_there("jobs/0a1b2c3d"));

    archive_session(session);
    EXPECT_FALSE(is_there("projects/work/0a1b2c3d-1.jsonl"));
    EXPECT_EQ(text("projects/work/0a1b2c3d-1.jsonl.sealed").find("secret"), std::string::npos);
    EXPECT_TRUE(is_there("projects/work/other.jsonl"));

    put("projects/work/0a1b2c3d-1.jsonl", 0600, "went on");
    EXPECT_TRUE(restore_session(session));
    EXPECT_EQ(text("projects/work/0a1b2c3d-1.jsonl"), "went on");
    archive_session(session);

    // An incomplete transcript is not restored.
    const std::string sealed = text("projects/work/0a1b2c3d-1.jsonl.sealed");
    put("projects/work/0a1b2c3d-1.jsonl.sealed", 0600, sealed.substr(0, sealed.size() - 1));
    EXPECT_FALSE(restore_session(session));
    EXPECT_FALSE(is_there("projects/work/0a1b2c3d-1.jsonl"));
}

TEST_F(SessionArchive, EncryptsTranscriptsOfInterruptedRuns) {
    const std::string session = "0a1b2c3d-0000-0000-0000-000000000001";
    put("profiles/a/projects/work/" + session + ".jsonl", 0600, "said");
    put("profiles/a/projects/work/half.jsonl.part", 0600, "sa");
    put("profiles/b/sessions/2027/01/01/rollout-2027-" + session + ".jsonl", 0600, "said");
    put("profiles/b/tavrel-run.config.toml", 0600, "a key");
    archive_leftover_sessions(home_)({});
    EXPECT_TRUE(is_there(("profiles/a/projects/work/" + session + ".jsonl.sealed").c_str()));
    EXPECT_FALSE(is_there(("profiles/a/projects/work/" + session + ".jsonl").c_str()));
    EXPECT_FALSE(is_there("profiles/a/projects/work/half.jsonl.part"));
    EXPECT_FALSE(is_there(("profiles/b/sessions/2027/01/01/rollout-2027-" + session + ".jsonl").c_str()));
    EXPECT_FALSE(is_there("profiles/b/tavrel-run.config.toml"));
}

TEST_F(SessionArchive, DeletesTitlesAndHistoryOfCodexThreads) {
    constexpr const char* gone = "11111111-1111-1111-1111-111111111111";
    constexpr const char* running = "22222222-2222-2222-2222-222222222222";
    for (const std::string id : {gone, running})
        put("sessions/2027/01/01/rollout-2027-" + id + ".jsonl", 0600, "said");
    {
        store::Connection history{home_ / "thread_history_1.sqlite", store::Connection::read_write};
        history.run("PRAGMA trusted_schema=1");
        history.run("CREATE TABLE items(thread_id TEXT,words TEXT)");
        history.run("CREATE INDEX by_time ON items(json_extract(words,'$.at'))");
        store::Connection state{home_ / "state_5.sqlite", store::Connection::read_write};
        state.run("CREATE TABLE threads(id TEXT,title TEXT,preview TEXT)");
        for (const char* const id : {gone, running}) {
            history.run("INSERT INTO items VALUES(?1,'{}')", id);
            state.run("INSERT INTO threads VALUES(?1,'about','said')", id);
        }
    }
    archive_session({home_, "codex", gone});
    EXPECT_TRUE(
        is_there("sessions/2027/01/01/rollout-2027-11111111-1111-1111-1111-111111111111.jsonl.sealed"));
    const auto ids = [&](const char* file, const char* question) {
        store::Connection db{home_ / file, store::Connection::read_write};
        db.run("PRAGMA trusted_schema=1");
        store::Rows rows = db.query(question);
        std::string all;
        while (rows.next())
            all += rows.text_copy(0) + " ";
        return all;
    };
    EXPECT_EQ(ids("thread_history_1.sqlite", "SELECT thread_id FROM items"), std::string{running} + " ");
    EXPECT_EQ(ids("state_5.sqlite", "SELECT title||preview FROM threads"), " aboutsaid ");
}

}  // namespace

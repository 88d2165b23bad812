#include "providers/sealed_sessions.h"

#include "platform/seal.h"
#include "store/test_workspace.h"

using namespace providers;
namespace fs = std::filesystem;

TEST(SealedSessions, LieThereForTheProgramAgain) {
    const TestWorkspace with_key;
    const fs::path folder = with_key.folder.path / "session";
    const auto put = [&](const char* name, const std::string& text) {
        fs::create_directories((folder / name).parent_path());
        base::write_file(folder / name, text);
    };
    const auto read = [&](const char* name) { return base::read_file(folder / name, 100); };
    put("a.jsonl.sealed", platform::seal("one"));
    put("inner/b.jsonl.sealed", platform::seal("two"));
    put("gone-on.jsonl.sealed", platform::seal("three"));
    put("gone-on.jsonl", "three and four");
    put("old.jsonl.sealed", platform::seal("new"));
    put("old.jsonl", "something else");
    EXPECT_TRUE(unseal_session_files({folder}));
    EXPECT_EQ(read("a.jsonl"), "one");
    EXPECT_EQ(read("inner/b.jsonl"), "two");
    EXPECT_EQ(read("gone-on.jsonl"), "three and four");
    EXPECT_EQ(read("old.jsonl"), "new");
    EXPECT_FALSE(fs::exists(folder / "a.jsonl.sealed"));

    put("a.jsonl.sealed", "from somebody else");
    put("c.jsonl.sealed", platform::seal("five"));
    EXPECT_FALSE(unseal_session_files({folder / "a.jsonl.sealed", folder / "c.jsonl.sealed"}));
    EXPECT_TRUE(fs::exists(folder / "a.jsonl.sealed"));
    EXPECT_EQ(read("c.jsonl"), "five");
}

#include "skills/package.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/files.h"
#include "chat/record_checks.h"
#include "skills/library.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"

using namespace testing;

namespace {

const std::string good = "---\nname: brand\ndescription: Colours\n---\n# Brand\n";

struct MetadataCase {
    const char* what;
    std::string block;  // between the two "---" lines
    Json fields;
    std::vector<std::string> reasons;
};

std::ostream& operator<<(std::ostream& out, const MetadataCase& one) {
    return out << one.what;
}

class SkillMetadata : public TestWithParam<MetadataCase> {};

TEST_P(SkillMetadata, AcceptsOnlyPlainValues) {
    const skills::Metadata read = skills::read_metadata("---\n" + GetParam().block + "\n---\nbody");
    EXPECT_EQ(read.fields, GetParam().fields);
    EXPECT_EQ(read.reasons, GetParam().reasons);
}

const char* const unnamed = "Use a lowercase skill name and a nonempty description";
const char* const not_flat = "Only a flat string metadata map is supported";

INSTANTIATE_TEST_SUITE_P(
    Blocks, SkillMetadata,
    Values(MetadataCase{"quotes",
                        "name: 'a-1'\n# note\n\ndescription: \"Does: things\"",
                        {{"name", "a-1"}, {"description", "Does: things"}},
                        {}},
           MetadataCase{"a block",
                        "name: a\ndescription: >\n  one\n\n  two",
                        {{"name", "a"}, {"description", "one two"}},
                        {}},
           MetadataCase{
               "an empty block", "name: a\ndescription: |", {{"name", "a"}, {"description", ""}}, {unnamed}},
           MetadataCase{"a capital letter",
                        "name: Brand\ndescription: x",
                        {{"name", "Brand"}, {"description", "x"}},
                        {unnamed}},
           MetadataCase{
               "tools asked for",
               "name: a\ndescription: x\nallowed-tools: Bash",
               {{"name", "a"}, {"description", "x"}},
               {"Skill directive 'allowed-tools' requires a permission-aware adapter; it is not enabled"}},
           MetadataCase{"a map",
                        "name: a\ndescription: x\nmetadata:\n  author: 'Ann'\n  bad key: y\n  list: [1]",
                        {{"name", "a"}, {"description", "x"}, {"metadata", {{"author", "Ann"}}}},
                        {not_flat, not_flat}},
           MetadataCase{"a merge key and a tab",
                        "name: a\ndescription: x\n<<: *all\nlicense:\tMIT",
                        {{"name", "a"}, {"description", "x"}},
                        {"Unsupported YAML aliases/tags or indentation",
                         "Unsupported YAML aliases/tags or indentation"}},
           MetadataCase{
               "a line that goes on",
               "name: a\n  b\ndescription: x",
               {{"name", "a"}, {"description", "x"}},
               {"Unsupported multiline metadata; only description blocks and flat metadata are supported"}}));

TEST(SkillMetadata, NeedsItsDelimiters) {
    EXPECT_THAT(skills::read_metadata("\xEF\xBB\xBF---\nname: a\n---\n").reasons,
                ElementsAre("A native skill requires name and description metadata"));
    EXPECT_THAT(skills::read_metadata("---\nname: a\n# x\rhooks: run\ndescription: x\n---\n").reasons,
                ElementsAre("Unsupported skill metadata syntax"));
    EXPECT_THAT(skills::read_metadata("---\nname: a\ndescription: x\n--- \n").reasons,
                ElementsAre("Unsupported skill metadata syntax", "Missing closing skill metadata marker"));
}

TEST(SkillLibrary, ContainsValidSkills) {
    TestWorkspace test;
    Json names = Json::array();
    for (const skills::BuiltInSkill& skill : skills::library()) {
        names.push_back(skill.name);
        const skills::Metadata read = skills::read_metadata(skill.text);
        EXPECT_THAT(read.reasons, IsEmpty()) << skill.name;
        EXPECT_EQ(read.name, skill.name);
        EXPECT_EQ(read.fields["description"], skill.description());
    }
    // An agent can have all of them.
    chat::save_checked_record(
        *test.lock(),
        {{"kind", "agents"}, {"value", {{"id", "ada"}, {"name", "Ada"}, {"tavrelSkills", names}}}});
    EXPECT_THAT(
        skills::selected_built_ins({{"tavrelSkills", {"web-qa", "juggling", "code-review", "web-qa"}}}),
        ElementsAre("code-review", "web-qa"));
}

class SkillPackages : public Test {
  protected:
    SkillPackages() { put("SKILL.md", good); }
    void put(const std::string& name, const std::string& text) {
        std::filesystem::create_directories((root / name).parent_path());
        base::write_file(root / name, text);
    }
    Json review() {
        return skills::review_package({{"kind", "skill"}, {"path", (root / "SKILL.md").string()}});
    }
    std::string error() {
        return failure_of([&] { review(); });
    }
    TestFolder folder;
    const std::filesystem::path root = folder.path / "brand";
};

TEST_F(SkillPackages, AreReadWithAllFiles) {
    put("references/a.md", "A");
    const Json first = review();
    EXPECT_TRUE(first["canApply"]);
    EXPECT_EQ(first["name"], "brand");
    EXPECT_EQ(first["files"][1]["path"], "references/a.md");
    EXPECT_EQ(review()["digest"], first["digest"]);
    put("references/a.md", "B");
    EXPECT_NE(review()["digest"], first["digest"]);
}

TEST_F(SkillPackages, ListBlockedFilesAndReasons) {
    const std::string digest = review()["digest"];
    put("Scripts/run.md", "x");
    put("data.json", "{}");
    put(".hidden.md", "x");
    ::mkfifo((root / "pipe.md").c_str(), 0600);  // reading it would never end
    const Json blocked = review();
    EXPECT_THAT(blocked["blockedFiles"],
                UnorderedElementsAre("Scripts", "data.json", ".hidden.md", "pipe.md"));
    EXPECT_THAT(
        blocked["reasons"],
        ElementsAre("Scripts, configuration, hidden or unsupported resources are present; this package "
                    "is not activated"));
    EXPECT_FALSE(blocked["canApply"]);
    EXPECT_EQ(blocked["digest"], digest);
    put("SKILL.md", good + "!`date`");
    EXPECT_THAT(review()["reasons"], Contains("Dynamic commands require separate execution approval"));
}

TEST_F(SkillPackages, HaveSizeLimits) {
    put("big.md", std::string(65'536, 'x'));
    EXPECT_EQ(error(), "");
    put("big.md", std::string(65'537, 'x'));
    EXPECT_EQ(error(), "Skill file exceeds 64 KiB");
    put("big.md", "\xFF");
    EXPECT_EQ(error(), "Only UTF-8 skill resources are supported");
    put("big.md", "");
    put("1/2/3/4/deep.md", "");
    EXPECT_EQ(error(), "");
    put("1/2/3/4/5/deep.md", "");
    EXPECT_EQ(error(), "Invalid or deeply nested skill resource");
    std::filesystem::remove_all(root / "1");
    for (int i = 0; i < 30; ++i)
        put(std::to_string(i) + ".txt", "");
    EXPECT_EQ(error(), "");
    put("one more.txt", "");
    EXPECT_EQ(error(), "Skill package exceeds 32 files or 512 KiB");
    for (int i = 0; i < 100; ++i)
        put(std::to_string(i) + ".bin", "");
    EXPECT_EQ(error(), "Skill package exceeds 100 entries");
}

TEST_F(SkillPackages, FollowNoLinks) {
    std::filesystem::create_symlink("/etc/passwd", root / "secrets.md");
    EXPECT_EQ(error(), "Linked skill resources require separate review; links are not followed");
    std::filesystem::remove(root / "secrets.md");
    std::filesystem::remove(root / "SKILL.md");
    EXPECT_EQ(error(), "Missing SKILL.md");
}

}  // namespace

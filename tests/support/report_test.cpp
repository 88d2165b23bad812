#include "support/report.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <tavrel_version.h>

#include "base/failure.h"
#include "store/records.h"
#include "store/test_workspace.h"

namespace support {
namespace {

using store::Table;
using testing::HasSubstr;
using testing::Not;

constexpr std::int64_t now = 1'700'000'000;  // 2023-11-14 22:13 UTC

TEST(Report, DescribesAnEmptyWorkspace) {
    TestWorkspace workspace;
    EXPECT_EQ(
        build_report(*workspace.lock(), "/nowhere", now, "Debian"),
        "Tavrel support report\n"
        "Nothing from your chats, notes, files, prompts, keys or tokens is in this file, and no names or "
        "e-mail addresses of accounts, agents or projects.\n"
        "\nCreated: 2023-11-14 22:13 UTC\nTavrel: " +
            std::string{platform::version} +
            "\nWindows: Debian\nDatabase: 0 MB, write-ahead log 0 MB\n"
            "\nCounts\n  Projects: 0\n  Agents: 0\n  Conversations: 0\n  Runs: 0\n  Memory notes: 0\n"
            "\nConnected services\n  none\n\nBackups\n  no automatic copies\n"
            "\nThe last 15 failed runs (their wording, cleaned of paths and secrets)\n  none");
}

TEST(Report, ContainsStatesAndFailuresButNoPersonalData) {
    TestWorkspace workspace;
    const auto db = workspace.lock();
    store::save_record(*db, Table::accounts,
                       {{"id", "a"},
                        {"method", "codex-cli"},
                        {"provider", "openai"},
                        {"status", "connected"},
                        {"profile", "default"},
                        {"alias", "Anna's work"},
                        {"email", "anna@example.com"},
                        {"models", Json::array({1, 2})}});
    store::save_record(*db, Table::accounts, {{"id", "b"}});
    for (int i = 0; i < 20; ++i) {
        store::save_record(*db, Table::tasks,
                           {{"id", std::to_string(i)},
                            {"status", "failed"},
                            {"title", "A secret plan"},
                            {"createdAt", now + 60 * i},
                            {"accountSnapshot", {{"method", "claude-cli"}}},
                            {"error", "Failure number " + std::to_string(i)}});
    }
    store::save_record(*db, Table::tasks,
                       {{"id", "with-file"},
                        {"status", "failed"},
                        {"createdAt", now + 3600},
                        {"chosenFiles", {"/home/anna/My diary.zip"}},
                        {"error", "My diary.zip is larger than 200 MB"}});
    const std::string report = build_report(*db, "/nowhere", now, "Debian");
    EXPECT_THAT(report, HasSubstr("[file] is larger than 200 MB"));
    EXPECT_THAT(report, HasSubstr("  1: codex-cli (openai), connected, shared sign-in, 2 models\n"
                                  "  2: ? (?), ?, own sign-in\n"));
    EXPECT_THAT(report, HasSubstr("\n  2023-11-14 22:32 UTC · claude-cli · Failure number 19\n"));
    EXPECT_THAT(report, testing::EndsWith("Failure number 6"));
    for (const char* const own : {"Anna", "anna@", "secret plan"})
        EXPECT_THAT(report, Not(HasSubstr(own)));
}

TEST(Report, OmitsTextsOfAgentsAndPrograms) {
    const std::string tail = std::string(500, 'x') + " my diary";
    const std::pair<std::string, std::string> cases[] = {
        {"", "no message"},
        {"Claude reported an unsuccessful result: " + tail + ". Any more",
         "Claude reported an unsuccessful result (its text is left out)"},
        {"Claude reported an unsuccessful result: usage limit reached",
         "Claude reported an unsuccessful result (its text is left out; it reads as a usage limit)"},
        {"The agent answered with an error: " + tail,
         "The agent answered with an error (its text is left out)"},
        {"Official CLI exited with code 1 and returned no answer. CLI said: " + tail,
         "Official CLI exited with code 1 and returned no answer. CLI said (its text is left out)"},
        {"The agent program ended before it answered (" + tail + ")",
         "The agent program ended before it answered (its text is left out)"},
        {"The agent program ended before it answered", "The agent program ended before it answered"},
        {"Restore point failed: error: open(\"diary.txt\"): Permission denied",
         "Restore point failed (its text is left out)"},
        {"cannot copy: No such file or directory [/media/anna/my diary/may 2026.txt]",
         "cannot copy: No such file or directory [[cesta]"},
        {"No answer from https://example.com/v1", "No answer from https://example.com/v1"},
        {"Write to anna@example.com about /home/anna/diary.txt", "Write to [e-mail] about [cesta]"}};
    for (const auto& [error, description] : cases)
        EXPECT_EQ(describe_failed_run(error), description) << error;
}

TEST(ReportPreview, ReturnsOnlyTheReportThatWasShownLast) {
    ReportPreview preview;
    EXPECT_THROW(preview.report_for(std::nullopt), Failure);
    EXPECT_THROW(preview.report_for(""), Failure);
    const std::string first = preview.save("one");
    const std::string second = preview.save("two");
    EXPECT_THROW(preview.report_for(first), Failure);
    EXPECT_EQ(preview.report_for(second), "two");
}

}  // namespace
}  // namespace support

#include "runs/run_artifacts.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "runs/test_profile.h"
#include "store/records.h"

using store::Table;

namespace {

// The note is shown on the project's page, and other agents read it.
TEST(RunArtifacts, IncludeTheReadableTextOfTheAnswer) {
    TestProfile test;
    const auto remembered = [&](const char* output) {
        runs::save_run_artifacts(
            test.profile, {{"id", "t"}, {"status", "completed"}, {"prompt", "Dig"}, {"output", output}},
            true);
        const store::Record note = store::load_record(*test.lock(), Table::memory, "auto-t");
        store::delete_record(*test.lock(), Table::memory, "auto-t");
        const std::string text{note ? base::text(*note, "text") : ""};
        return text.substr(std::min(text.find("asked: "), text.size()));
    };
    EXPECT_EQ(remembered("```tavrel-news\n{\"summary\":\"Rain\"}\n```"), "asked: Dig | answered: Rain");
    EXPECT_EQ(remembered("Half of it\n\n[[tavrel:continue]]"), "asked: Dig | answered: Half of it");
}

}  // namespace

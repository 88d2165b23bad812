#include "chat/record_filters.h"

#include <gmock/gmock.h>

#include "store/records.h"
#include "store/test_workspace.h"

using namespace store;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

TEST(RecordFilters, ChooseApprovedSkills) {
    TestWorkspace test;
    const auto guard = test.lock();
    Connection& db = *guard;
    for (const auto& [id, status] :
         {std::pair{"skill-proposal:1", "approved"}, std::pair{"skill-proposal:2", "Approved"},
          std::pair{"other:3", "approved"}})
        save_record(db, Table::settings, {{"id", id}, {"agentId", "ada"}, {"status", status}});
    ASSERT_EQ(chat::approved_skills(db, "ada").size(), 1);
    EXPECT_EQ(chat::approved_skills(db, "ada")[0]->at("id"), "skill-proposal:1");
    EXPECT_THAT(chat::approved_skills(db, "eve"), IsEmpty());
}

TEST(RecordFilters, ReadWhatARecordHolds) {
    EXPECT_THAT(chat::tools_switched_off({"browser", "changes", "worker"},
                                         {{"tools", {{"browser", false}, {"changes", true}}}}),
                ElementsAre("browser"));
    const Json entry{
        {"message",
         {{"metadata", {{"attachments", {{{"id", "a"}, {"name", "a.txt"}}}}}},
          {"content",
           {{"parts",
             {"text", {{"asset_pointer", "sediment://a"}}, {{"asset_pointer", "sediment://b"}}}}}}}}};
    std::vector<std::string> files;
    for (const chat::FileReference& file : chat::files_of_exported_message(entry))
        files.push_back(file.id + ' ' + file.name);
    EXPECT_THAT(files, ElementsAre("a a.txt", "b "));
}

}  // namespace

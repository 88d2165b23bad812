#include "providers/repository_question.h"

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "folders/repository_programs.h"
#include "store/records.h"
#include "tools/approvals.h"

namespace providers {

namespace {

// No name that can be allowed for good (tools/approvals.cpp): each answer holds for the lines that it names.
constexpr const char* question = "git settings";

// What the person has allowed for one folder.
class Answer {
  public:
    Answer(store::Workspace& workspace, const std::string& folder, const std::vector<std::string>& commands)
        : workspace_(workspace),
          row_{{"id", "repository-programs:" + base::sha256_hex(folder)},
               {"kind", "repository-programs"},
               {"folder", folder},
               {"commands", base::sha256_hex(base::join(commands, std::string_view{"\0", 1}))}} {}

    bool is_there() const {
        const auto row =
            store::load_record(*workspace_.lock(), store::Table::settings, base::text(row_, "id"));
        return row && base::member(*row, "commands") == row_["commands"];
    }
    void keep() const { store::save_record(*workspace_.lock(), store::Table::settings, row_); }

  private:
    store::Workspace& workspace_;
    const Json row_;
};

}  // namespace

void ask_about_repository(const AgentRun& agent, const std::filesystem::path& folder) {
    const auto commands = folders::programs_in_repository(folder, agent.profile_folder());
    if (commands.empty()) return;
    const Answer answer{agent.run.profile().workspace, folder.string(), commands};
    if (answer.is_there()) return;
    // Another run may have asked the same meanwhile.
    const Json told = tools::ask_for_approval(
        tools::approval_folder(agent.profile_folder(), agent.run.id()),
        {{"tool_name", question},
         {"input",
          {{"folder", folder.string()}, {"commands", base::valid_utf8(base::join(commands, "\n"))}}}},
        [&] { return agent.run.is_stopped() || answer.is_there(); });
    if (agent.run.is_stopped()) throw Failure{"Run cancelled"};
    if (base::is_text(told, "behavior", "allow")) return answer.keep();
    if (!answer.is_there())
        throw Failure{
            "Git would start programs that the settings of this folder name, and they were not allowed. "
            "Nothing was started."};
}

}  // namespace providers

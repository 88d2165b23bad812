#include "providers/folder_question.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <set>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "folders/repository_programs.h"
#include "providers/folder_contents.h"
#include "store/records.h"
#include "tools/approvals.h"

namespace providers {

namespace {

// Not a name that the user can allow permanently (tools/approvals.cpp), since each answer applies only to the
// lines that it shows.
constexpr const char* question = "what the folder does";

// The user's answers for one folder. Stored per line, because each program reads other parts of the folder.
class Answers {
  public:
    Answers(store::Workspace& workspace, const std::string& folder, const std::vector<std::string>& lines)
        : workspace_(workspace), folder_(folder), id_("repository-programs:" + base::sha256_hex(folder)) {
        for (const std::string& line : lines)
            line_hashes_.insert(base::sha256_hex(line));
    }

    bool are_allowed() const { return std::ranges::includes(allowed(*workspace_.lock()), line_hashes_); }

    // Whether these lines were refused since the start of the app. An unanswered question also counts as a
    // refusal, so that the steps of a workflow don't wait one after another, but not for the user's own
    // messages.
    bool are_refused(bool is_message) const {
        const std::lock_guard lock{mutex};
        const auto no = refused.find({folder_, line_hashes_});
        return no != refused.end() && (no->second || !is_message);
    }
    void refuse(bool was_answered) const {
        const std::lock_guard lock{mutex};
        refused[{folder_, line_hashes_}] |= was_answered;
    }

    void allow() const {
        const auto db = workspace_.lock();
        std::set<std::string> all = allowed(*db);
        all.insert(line_hashes_.begin(), line_hashes_.end());
        store::force_save_record(
            *db, store::Table::settings,
            {{"id", id_}, {"kind", "repository-programs"}, {"folder", folder_}, {"allowed", all}});
    }

  private:
    std::set<std::string> allowed(store::Connection& db) const {
        const store::Record row = store::load_record(db, store::Table::settings, id_);
        const auto lines = row ? base::texts(*row, "allowed") : std::vector<std::string>{};
        return {lines.begin(), lines.end()};
    }

    static inline std::mutex mutex;
    // Refused lines by folder. False if the user didn't answer.
    static inline std::map<std::pair<std::string, std::set<std::string>>, bool> refused;

    store::Workspace& workspace_;
    const std::string folder_;
    const std::string id_;
    std::set<std::string> line_hashes_;
};

}  // namespace

std::optional<bool> ask_about_folder(const AgentRun& agent, const std::filesystem::path& folder) {
    const auto by_git = folders::programs_in_repository(folder, agent.profile_folder());
    const FolderReader reader = folder_reader_of(agent);
    const FolderContents contents = scan_folder_contents(reader, folder, agent.run.stop());
    if (agent.run.is_stopped()) throw Failure{"Run cancelled"};
    std::vector<std::string> all = by_git;
    for (const auto* const more : {&contents.settings, &contents.files})
        all.insert(all.end(), more->begin(), more->end());
    if (all.empty()) return std::nullopt;
    const Answers answers{agent.run.profile().workspace, folder.string(), all};
    if (answers.are_allowed()) return true;
    const bool can_ignore_settings = reader.can_ignore_settings && by_git.empty() && contents.files.empty();
    if (can_ignore_settings && answers.are_refused(!agent.purpose.mark)) return false;
    const auto as_text = [](const std::vector<std::string>& lines) {
        return base::valid_utf8(base::join(lines, "\n"));
    };
    // The wait also ends when another run has received the same permission.
    const Json decision =
        tools::ask_for_approval(tools::approval_folder(agent.profile_folder(), agent.run.id()),
                                {{"tool_name", question},
                                 {"input",
                                  {{"folder", folder.string()},
                                   {"git", as_text(by_git)},
                                   {"settings", as_text(contents.settings)},
                                   {"files", as_text(contents.files)}}}},
                                [&] { return agent.run.is_stopped() || answers.are_allowed(); });
    if (agent.run.is_stopped()) throw Failure{"Run cancelled"};
    if (base::text_equals(decision, "behavior", "allow")) answers.allow();
    if (answers.are_allowed()) return true;
    if (!can_ignore_settings)
        throw Failure{
            "This folder would start programs or hand over files by itself, and that was not allowed. "
            "Nothing was started."};
    answers.refuse(base::text_equals(decision, "message", tools::declined));
    return false;
}

}  // namespace providers

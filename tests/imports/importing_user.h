#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "accounts/import_account.h"
#include "base/text.h"
#include "import/jobs.h"
#include "runs/test_profile.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/records.h"
#include "wait_until.h"

inline const std::filesystem::path files = TEST_FILES;

// A user who has Tavrel and files from other apps.
struct ImportingUser : TestProfile {
    std::string account_for(const std::string& source) {
        const std::string provider = source == "codex"         ? "openai"
                                     : source == "claude-code" ? "anthropic"
                                                               : source;
        return accounts::account_for_import(*lock(), provider);
    }

    // Waits until the file has been scanned and returns the import's record.
    Json analyze(const std::filesystem::path& file, const std::string& source) {
        return analyze(file, source, account_for(source));
    }
    Json analyze(const std::filesystem::path& file, const std::string& source, const std::string& account) {
        const std::string id = jobs.begin({.path = file, .provider = source}, account);
        Json job;
        const auto is_over = [&] {
            job = *load_record(*lock(), store::Table::import_jobs, id);
            return job["status"] == "ready" || !active.contains("import:" + id);
        };
        wait_until(is_over, "the end of an import");
        return job;
    }

    // Returns the import's report, or the error message.
    Json import(const std::filesystem::path& file, const std::string& source,
                const std::string& project = "") {
        const Json job = analyze(file, source);
        if (job["status"] != "ready") return job.value("error", "");
        return jobs.finish(job["id"], project);
    }

    // Returns all conversations by title.
    std::map<std::string, Json> chats() {
        const auto db = lock();
        std::map<std::string, Json> found;
        const auto conversations = readable_conversations(*db).conversations;
        for (const auto& chat : *conversations) {
            Json loaded = load_messages(*db, chat->id);
            found[std::string{store::shown_title(*chat->header, *chat->organization)}] = std::move(loaded);
        }
        return found;
    }

    std::filesystem::path file(const std::string& name, std::string_view text) const {
        base::write_file(folder.path / name, text);
        return folder.path / name;
    }

    imports::Jobs jobs{profile};
};

// Returns the messages of a chat in the form "user: hello".
inline std::vector<std::string> message_lines(const Json& chat) {
    std::vector<std::string> lines;
    for (const Json& message : chat["messages"])
        if (const std::string text = message["text"]; !text.empty())
            lines.push_back(message["role"].get<std::string>() + ": " + text);
    return lines;
}

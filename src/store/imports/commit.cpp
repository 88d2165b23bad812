#include "base/failure.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/chats/search.h"
#include "store/imports/imports.h"
#include "store/imports/preparation.h"
#include "store/imports/steps.h"
#include "store/records.h"

namespace store {

namespace {

// Adds prepared conversations to the workspace, one at a time.
class Merge {
  public:
    Merge(Connection& db, std::string_view project, const MergeCounts& counts)
        : db_(db), project_(project), counts_(counts) {}

    void add(const PreparedConversation& conversation) {
        if (conversation.is_new) {
            db_.run("INSERT INTO conversations(id,account_id,provider,payload) VALUES(?1,?2,?3,?4)",
                    conversation.id, conversation.account, conversation.provider, Blob{conversation.header});
            ++new_conversations_;
            new_messages_ += conversation.new_messages;
        } else if (!extend(conversation)) {
            return;
        }
        assign_project(conversation);
    }

    Json report() const {
        return {{"newConversations", new_conversations_},
                {"newMessages", new_messages_},
                {"updatedMessages", counts_.updated},
                {"conflicts", counts_.conflicts},
                {"deduplicated", true}};
    }

  private:
    // Returns false if the conversation was deleted meanwhile. It stays deleted.
    bool extend(const PreparedConversation& conversation) {
        const std::string& id = conversation.id;
        const std::string temporary_id = temporary_conversation_id(id);
        if (!conversation_exists(db_, id)) {
            db_.run("DELETE FROM messages WHERE conversation_id=?1", temporary_id);
            db_.run("DELETE FROM source_records WHERE conversation_id=?1", temporary_id);
            return false;
        }
        db_.run("UPDATE source_records SET conversation_id=?2 WHERE conversation_id=?1", temporary_id, id);
        if (conversation.new_messages > 0) {
            db_.run("UPDATE messages SET conversation_id=?2 WHERE conversation_id=?1", temporary_id, id);
            db_.run("UPDATE conversations SET payload=?2 WHERE id=?1", id, Blob{conversation.header});
            index_conversation(db_, id);
            new_messages_ += conversation.new_messages;
        }
        for (const Json& message : conversation.differing) {
            // The earlier text stays in the index.
            if (merge_message(db_, id, message, counts_)) index_message(db_, id, base::text(message, "text"));
        }
        return true;
    }

    void assign_project(const PreparedConversation& conversation) {
        Record stored;
        try {
            stored = load_organization_strict(db_, conversation.id);
        } catch (const Failure&) {
            return;  // its project is unknown; the import continues
        }
        Json organization = *stored;
        const std::string project = conversation.project.value_or(std::string{project_});
        // A project that was deleted meanwhile is ignored.
        const bool needs_project = base::text(organization, "projectId").empty() && !project.empty() &&
                                   has_record(db_, Table::projects, project);
        const bool needs_title = conversation.is_new && !conversation.shown_title.empty();
        if (!needs_project && !needs_title) return;
        if (!organization.is_object()) organization = Json::object();
        if (needs_project) organization["projectId"] = project;
        if (needs_title) organization["title"] = conversation.shown_title;
        save_organization(db_, conversation.id, organization);
    }

    Connection& db_;
    std::string_view project_;
    MergeCounts counts_;
    std::uint64_t new_conversations_ = 0;
    std::uint64_t new_messages_ = 0;
};

std::int64_t last_conversation_row(Connection& db) {
    Rows rows = db.query("SELECT coalesce(max(rowid),0) FROM conversations");
    rows.next();
    return rows.integer(0);
}

void complete_job(Connection& db, std::string_view id, const Json& report) {
    const Record record = load_record(db, Table::import_jobs, id);
    if (!record) return;
    Json job = *record;
    job["status"] = "completed";
    job["report"] = report;
    save_record(db, Table::source_imports, job);
    save_record(db, Table::import_jobs, job);
}

// Adds the whole import in one transaction.
Json finish_import(Connection& db, std::string_view job, std::string_view project,
                   const Preparation& preparation, const std::function<void()>& check_canceled) {
    Savepoint savepoint{db, "finish_import"};
    const std::int64_t before = last_conversation_row(db);
    Merge merge{db, project, preparation.counts};
    for (const PreparedConversation& conversation : preparation.conversations) {
        check_canceled();
        merge.add(conversation);
    }
    check_canceled();
    db.run("DELETE FROM staged WHERE job_id=?1", job);
    const Json report = merge.report();
    complete_job(db, job, report);
    savepoint.release();
    index_conversations_later(db, before + 1, last_conversation_row(db));
    for (const auto& [first, last] : preparation.message_rows)
        index_messages_later(db, first, last);
    return report;
}

}  // namespace

Json commit_import(Workspace& workspace, std::string_view job, std::string_view project,
                   const std::atomic<bool>& cancelled) {
    if (!project.empty() && !has_record(*workspace.lock(), Table::projects, project))
        throw Failure{"Destination project does not exist"};
    const auto check_canceled = [&] {
        if (cancelled) throw Failure{"Import cancelled; no history changes committed"};
    };

    const std::lock_guard import_lock{workspace.import_mutex()};
    try {
        check_canceled();
        clear_abandoned_imports(workspace);  // they may have the same messages
        const Preparation preparation = prepare_import(workspace, job, check_canceled);
        return finish_import(*workspace.lock(), job, project, preparation, check_canceled);
    } catch (...) {
        clear_import_or_retry_later(workspace, job);
        throw;
    }
}

void delete_staged(Workspace& workspace, std::string_view job) {
    const std::lock_guard import_lock{workspace.import_mutex()};
    clear_import_or_retry_later(workspace, job);
}

}  // namespace store

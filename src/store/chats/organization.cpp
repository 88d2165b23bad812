#include "store/chats/organization.h"

#include <algorithm>

#include "base/failure.h"
#include "store/chats/conversations.h"
#include "store/chats/efforts.h"
#include "store/records.h"
#include "store/unreadable_records.h"

namespace store {

namespace {

constexpr std::size_t max_tags = 50;
constexpr std::size_t max_title_bytes = 500;
constexpr const char* invalid_organization = "Invalid saved conversation settings";
constexpr const char* invalid_changes = "Invalid conversation changes";

bool is_short_text(const Json& value, std::size_t max_bytes) {
    return value.is_string() && value.get_ref<const std::string&>().size() <= max_bytes;
}

bool are_tags(const Json& value) {
    return value.is_array() && value.size() <= max_tags &&
           std::all_of(value.begin(), value.end(), [](const Json& tag) { return tag.is_string(); });
}

bool is_chat_choice(const Json& value) {
    if (value.is_null()) return true;
    if (!value.is_object() || value.size() > 3) return false;
    for (const char* const key : {"accountId", "model", "effort"}) {
        if (value.contains(key) && !is_short_text(value[key], 200)) return false;
    }
    return is_effort(base::member(value, "effort"));
}

bool may_change(const std::string& key, const Json& value) {
    if (key == "tags") return are_tags(value);
    if (key == "title") return is_short_text(value, max_title_bytes);
    if (key == "pinned" || key == "archived") return value.is_boolean();
    if (key == "projectId") return value.is_string();
    return key == "chatChoice" && is_chat_choice(value);
}

}  // namespace

bool is_effort(const Json& value) {
    if (value.is_null() || value == "") return true;
    return value.is_string() && std::ranges::count(efforts, value.get_ref<const std::string&>()) > 0;
}

const Record& default_organization() {
    static const Record organization = std::make_shared<const Json>(Json{
        {"archived", false}, {"pinned", false}, {"projectId", ""}, {"tags", Json::array()}, {"title", ""}});
    return organization;
}

Record load_organization(Connection& db, std::string_view conversation) {
    try {
        return load_organization_strict(db, conversation);
    } catch (const Failure&) {
        mark_unreadable(db, {"conversations", std::string{conversation}});
        return default_organization();
    }
}

Record load_organization_strict(Connection& db, std::string_view conversation) {
    Rows rows = db.query("SELECT payload FROM organization WHERE conversation_id=?1", conversation);
    if (!rows.next()) return default_organization();
    return db.payloads.open("organization", conversation, rows.text(0));
}

void save_organization(Connection& db, std::string_view conversation, const Json& organization) {
    const std::string_view project = base::text(organization, "projectId");
    if (!project.empty() && !has_record(db, Table::projects, project)) throw Failure{"Unknown project"};
    load_organization_strict(db, conversation);
    db.run(
        "INSERT INTO organization(conversation_id,payload) VALUES(?1,?2) "
        "ON CONFLICT(conversation_id) DO UPDATE SET payload=excluded.payload",
        conversation, Blob{seal_payload(organization)});
}

void replace_organization(Connection& db, std::string_view conversation, const Json& organization) {
    if (base::array(organization, "tags").size() > max_tags ||
        base::text(organization, "title").size() > max_title_bytes)
        throw Failure{"Organization values are too long"};
    Savepoint savepoint{db, "replace_organization"};
    save_organization(db, conversation, organization);
    index_conversation(db, conversation);
    savepoint.release();
}

Json patch_organization(Connection& db, std::string_view conversation, const Json& patch) {
    if (!patch.is_object()) throw Failure{invalid_changes};
    if (patch.empty()) throw Failure{"No conversation changes supplied"};
    for (const auto& [key, value] : patch.items()) {
        if (!may_change(key, value)) throw Failure{invalid_changes};
    }

    Savepoint savepoint{db, "patch_organization"};
    if (!conversation_exists(db, conversation)) throw Failure{"Conversation not found"};
    Json organization = *load_organization(db, conversation);
    if (!organization.is_object()) throw Failure{invalid_organization};
    organization.update(patch);
    save_organization(db, conversation, organization);
    index_conversation(db, conversation);
    savepoint.release();
    return organization;
}

Json patch_organizations(Connection& db, const Json& patches) {
    if (!patches.is_object()) throw Failure{invalid_changes};
    Json undoing = Json::object();
    Savepoint savepoint{db, "patch_organizations"};
    for (const auto& [conversation, patch] : patches.items()) {
        if (!conversation_exists(db, conversation)) continue;
        const Record before = load_organization(db, conversation);
        patch_organization(db, conversation, patch);
        for (const auto& [key, value] : patch.items())
            undoing[conversation][key] = before->value(key, base::member(*default_organization(), key));
    }
    if (undoing.empty()) throw Failure{"Conversation not found"};
    savepoint.release();
    return undoing;
}

void set_project(Connection& db, std::string_view conversation, std::string_view project) {
    Json organization = *load_organization(db, conversation);
    if (organization.is_null()) organization = Json::object();
    if (!organization.is_object()) throw Failure{invalid_organization};
    organization["projectId"] = project;
    save_organization(db, conversation, organization);
}

void assign_conversations(Connection& db, const std::vector<std::string>& conversations,
                          std::string_view project) {
    if (conversations.size() > 1000) throw Failure{"Select at most 1000 conversations at once"};
    if (!project.empty() && !has_record(db, Table::projects, project))
        throw Failure{"Unknown destination project"};

    Savepoint savepoint{db, "assign_conversations"};
    for (const std::string& conversation : conversations) {
        set_project(db, conversation, project);
        index_conversation(db, conversation);
    }
    savepoint.release();
}

}  // namespace store

#include "skills/packs.h"

#include <algorithm>
#include <set>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "chat/record_checks.h"
#include "skills/settings_rows.h"
#include "store/records.h"

namespace skills {

namespace {

using store::Connection;
using store::Record;
using store::Table;

// Accepts a UUID with or without hyphens, in braces or as a URN.
bool is_uuid(std::string text) {
    if (text.starts_with("urn:uuid:")) text.erase(0, 9);
    if (text.starts_with('{') && text.ends_with('}')) text = text.substr(1, text.size() - 2);
    if (text.size() == 36) {
        for (const std::size_t at : {23, 18, 13, 8}) {
            if (text[at] != '-') return false;
            text.erase(at, 1);
        }
    }
    return text.size() == 32 && text.find_first_not_of("0123456789abcdefABCDEF") == std::string::npos;
}

bool is_text_up_to(const Json& value, std::size_t max_length, bool may_be_blank = false) {
    if (!value.is_string()) return false;
    const std::string_view text = value.get_ref<const std::string&>();
    return base::count_characters(text) <= max_length && (may_be_blank || !base::trim(text).empty());
}

bool is_text_with_prefix(const Json& value, std::string_view start, std::size_t min_length,
                         std::size_t max_length) {
    if (!value.is_string()) return false;
    const std::string_view text = value.get_ref<const std::string&>();
    return text.starts_with(start) && text.size() >= min_length && text.size() <= max_length;
}

void check_skill(const Json& skill) {
    const auto require = [](bool condition, const char* message) {
        if (!condition) throw Failure{message};
    };
    require(is_text_with_prefix(base::member(skill, "id"), "skill-proposal:", 16, 199),
            "Invalid pack skill identity");
    require(is_text_up_to(base::member(skill, "name"), 80), "Invalid pack skill name");
    require(is_text_up_to(base::member(skill, "description"), 300, true), "Invalid pack skill description");
    require(is_text_up_to(base::member(skill, "instructions"), 6000), "Invalid pack skill instructions");
    require(is_text_with_prefix(base::member(skill, "source"), "pack:", 5, 80), "Invalid pack source");
}

// Returns the result if the operation was already carried out. Fails if the id belongs to another request.
std::optional<Json> earlier_result(Connection& db, const std::string& id, const std::string& digest) {
    const Record done = store::load_record_strict(db, Table::settings, id);
    if (!done) return std::nullopt;
    if (!base::text_equals(*done, "digest", digest))
        throw Failure{"This pack operation belongs to a different request"};
    return base::member(*done, "result");
}

void add_agent(Connection& db, const Json& agent, std::string_view id) {
    if (!base::text_equals(agent, "id", id) || store::has_record(db, Table::agents, id))
        throw Failure{"The new agent identity is already used; refresh the view"};
    chat::save_checked_record(db, {{"kind", "agents"}, {"value", agent}});
}

// Returns the records of those skills of the pack that the agent doesn't have yet.
std::vector<Json> new_skills(Connection& db, const Json& skills, std::string_view agent,
                             const std::string& agent_name) {
    std::set<std::string, std::less<>> names, ids;
    const std::vector<Record> known = load_learned_skills(db, agent);
    for (const Record& skill : known)
        names.emplace(base::text(*skill, "name"));
    std::vector<Json> added;
    for (const Json& skill : skills) {
        check_skill(skill);
        const std::string id{base::text(skill, "id")};
        if (!base::text_equals(skill, "agentId", agent) || !base::text_equals(skill, "status", "approved") ||
            !ids.insert(id).second)
            throw Failure{"Invalid pack skill assignment"};
        if (!names.emplace(base::text(skill, "name")).second) continue;
        if (store::has_record(db, Table::settings, id))
            throw Failure{"The pack skill identity is already used"};
        Json row = {{"agentName", agent_name}, {"at", base::now_seconds()}};
        for (const char* const name :
             {"id", "agentId", "name", "description", "instructions", "source", "status"})
            row[name] = skill[name];
        added.push_back(std::move(row));
    }
    if (!added.empty() && known.size() + added.size() > max_learned_skills) {
        throw Failure{
            "The agent has no room for the whole pack. Remove some skills in Settings and try again."};
    }
    return added;
}

}  // namespace

Json apply_role_pack(Connection& db, const Json& request) {
    const std::string operation{base::text(request, "operationId")};
    if (!is_uuid(operation)) throw Failure{"Invalid pack operation"};
    const std::string id = "role-pack-operation:" + operation;
    const std::string digest = base::sha256_hex(base::serialize_json(request));
    if (auto result = earlier_result(db, id, digest)) return std::move(*result);

    const std::string_view agent_id = base::text(request, "agentId");
    if (agent_id.empty() || agent_id.size() > 199) throw Failure{"Choose an agent"};
    const Json& skills = base::member(request, "skills");
    if (!skills.is_array()) throw Failure{"Missing pack skills"};
    if (skills.size() > max_learned_skills) throw Failure{"The pack has too many skills"};

    std::optional<store::Savepoint> savepoint;
    base::or_fail("Cannot start the pack save", [&] { savepoint.emplace(db, "role_pack"); });
    if (const Json& agent = base::member(request, "agent"); !agent.is_null()) add_agent(db, agent, agent_id);
    const Record agent = store::load_record_strict(db, Table::agents, agent_id);
    if (!agent) throw Failure{"The agent no longer exists"};
    const std::string name{base::text(*agent, "name", "Agent")};
    const std::vector<Json> added = new_skills(db, skills, agent_id, name);
    for (const Json& skill : added)
        chat::save_checked_record(db, {{"kind", "settings"}, {"value", skill}});
    const Json result = {{"added", added.size()}, {"agentName", name}};
    store::save_record(db, Table::settings,
                       {{"id", id},
                        {"kind", "role-pack-operation"},
                        {"digest", digest},
                        {"result", result},
                        {"at", base::now_seconds()}});
    base::or_fail("Cannot commit the pack save", [&] { savepoint->release(); });
    return result;
}

}  // namespace skills

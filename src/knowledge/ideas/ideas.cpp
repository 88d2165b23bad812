#include "knowledge/ideas/ideas.h"

#include <algorithm>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "knowledge/ideas/shared_list.h"
#include "store/records.h"

namespace ideas {

namespace {

using store::Connection;
using store::Table;

constexpr std::size_t max_length = 2000;

std::string id_of(const Json& payload) {
    const std::optional<std::string> id = base::optional_text(payload, "id");
    if (!id) throw Failure{"Choose an idea"};
    return *id;
}

bool done_of(const Json& payload) {
    const Json& done = base::member(payload, "done");
    if (!done.is_boolean()) throw Failure{"Choose a completion state"};
    return done.get<bool>();
}

void require_confirmation(const Json& payload, const char* missing) {
    if (!base::flag(payload, "confirmed")) throw Failure{missing};
}

Json list_response(const char* status, Json ideas) {
    return {{"status", status}, {"tasks", std::move(ideas)}, {"checkedAt", base::now_seconds()}};
}

// List in the workspace, newest first

std::string text_of(const Json& payload) {
    const std::string_view text = base::trim(base::text(payload, "text"));
    if (text.empty() || base::count_characters(text) > max_length)
        throw Failure{"Write the idea in up to 2000 characters"};
    return std::string{text};
}

auto has_id(const std::string& id) {
    return [&id](const Json& idea) { return base::text_equals(idea, "id", id); };
}

Json& find(Json& ideas, const std::string& id) {
    const auto found = std::ranges::find_if(ideas, has_id(id));
    if (found == ideas.end()) throw Failure{"This idea is no longer in the list"};
    return *found;
}

Json add(Json& ideas, const Json& payload) {
    Json idea{{"id", base::new_uuid()}, {"title", text_of(payload)}, {"done", false}};
    ideas.insert(ideas.begin(), idea);
    return idea;
}

Json edit(Json& ideas, const Json& payload) {
    const std::string id = id_of(payload);
    const std::string text = text_of(payload);
    Json& idea = find(ideas, id);
    idea["title"] = text;
    return idea;
}

Json set_done(Json& ideas, const Json& payload) {
    const std::string id = id_of(payload);
    const bool done = done_of(payload);
    find(ideas, id)["done"] = done;
    return {{"id", id}, {"done", done}};
}

Json remove(Json& ideas, const Json& payload) {
    require_confirmation(payload, "Confirm deleting this idea");
    const std::string id = id_of(payload);
    find(ideas, id);
    ideas.erase(std::remove_if(ideas.begin(), ideas.end(), has_id(id)), ideas.end());
    return {{"id", id}, {"deleted", true}};
}

constexpr struct {
    std::string_view name;
    Json (*change)(Json& ideas, const Json& payload);
} changes[] = {{"add", add}, {"edit", edit}, {"toggle", set_done}, {"delete", remove}};

Json run_local_action(Connection& db, const std::string& action, const Json& payload) {
    const store::Record row = store::load_record(db, Table::settings, local_list_id);
    Json ideas = row ? base::array(*row, "tasks") : Json::array();
    if (action == "list") return list_response("local", std::move(ideas));
    for (const auto& [name, change] : changes) {
        if (action != name) continue;
        Json result = change(ideas, payload);
        store::save_record(db, Table::settings, {{"id", local_list_id}, {"tasks", std::move(ideas)}});
        return result;
    }
    throw Failure{"Unknown ideas action"};
}

// Shared list

// Returns the length as the service counts it: characters outside the Basic Multilingual Plane count as two.
std::size_t utf16_length(std::string_view text) {
    const auto is_long = [](unsigned char byte) { return byte >= 0xF0; };
    return base::count_characters(text) + static_cast<std::size_t>(std::ranges::count_if(text, is_long));
}

Json add_to_shared_list(const Json& link, const Json& payload) {
    require_confirmation(payload, "Confirm sending this idea to ZelMail");
    const std::string_view text = base::trim(base::text(payload, "text"));
    if (text.empty() || utf16_length(text) > max_length) throw Failure{"An idea needs 1–2000 characters"};
    // This id lets the service recognize an idea that is sent again.
    const std::string_view source = base::text(payload, "sourceId");
    if (!source.starts_with("tavrel-") || source.size() > 100 || !base::is_plain_id(source) ||
        source.find('_') != std::string_view::npos)
        throw Failure{"Missing stable Tavrel request identity"};
    return add_shared(link, {{"text", text}, {"sourceId", source}});
}

Json set_done_in_shared_list(const Json& link, const Json& payload) {
    require_confirmation(payload, "Confirm updating the shared idea");
    const std::string id = id_of(payload);
    const bool done = done_of(payload);
    if (std::ranges::none_of(load_shared(link), has_id(id)))
        throw Failure{"This idea is no longer in the shared list. Refresh before updating it."};
    set_shared_done(link, id, done);
    return {{"id", id}, {"done", done}};
}

Json run_shared_action(const Json& link, const std::string& action, const Json& payload) {
    if (action == "list") return list_response("connected", load_shared(link));
    if (action == "add") return add_to_shared_list(link, payload);
    if (action == "toggle") return set_done_in_shared_list(link, payload);
    throw Failure{"Unknown shared ideas action"};
}

Json disconnect(Connection& db, const Json& payload) {
    require_confirmation(payload, "Confirm disconnecting shared ideas");
    store::save_record(db, Table::settings,
                       {{"id", link_id}, {"enabled", false}, {"url", ""}, {"token", ""}});
    return run_local_action(db, "list", nullptr);
}

}  // namespace

Json run_action(store::Workspace& workspace, const std::string& action, const Json& payload) {
    const store::Record link = store::load_record_strict(*workspace.lock(), Table::settings, link_id);
    if (action == "disconnect") return disconnect(*workspace.lock(), payload);
    if (is_linked(link)) return run_shared_action(*link, action, payload);
    return run_local_action(*workspace.lock(), action, payload);
}

}  // namespace ideas

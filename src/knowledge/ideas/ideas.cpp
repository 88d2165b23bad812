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

constexpr std::size_t longest = 2000;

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

void need_confirmation(const Json& payload, const char* missing) {
    if (!base::flag(payload, "confirmed")) throw Failure{missing};
}

Json list_of(const char* status, Json ideas) {
    return {{"status", status}, {"tasks", std::move(ideas)}, {"checkedAt", base::now_seconds()}};
}

// List in the workspace, newest first

std::string text_of(const Json& payload) {
    const std::string_view text = base::trim(base::text(payload, "text"));
    if (text.empty() || base::count_characters(text) > longest)
        throw Failure{"Write the idea in up to 2000 characters"};
    return std::string{text};
}

auto has_id(const std::string& id) {
    return [&id](const Json& idea) { return base::is_text(idea, "id", id); };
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

Json mark(Json& ideas, const Json& payload) {
    const std::string id = id_of(payload);
    const bool done = done_of(payload);
    find(ideas, id)["done"] = done;
    return {{"id", id}, {"done", done}};
}

Json remove(Json& ideas, const Json& payload) {
    need_confirmation(payload, "Confirm deleting this idea");
    const std::string id = id_of(payload);
    find(ideas, id);
    ideas.erase(std::remove_if(ideas.begin(), ideas.end(), has_id(id)), ideas.end());
    return {{"id", id}, {"deleted", true}};
}

constexpr struct {
    std::string_view name;
    Json (*change)(Json& ideas, const Json& payload);
} changes[] = {{"add", add}, {"edit", edit}, {"toggle", mark}, {"delete", remove}};

Json act_on_own(Connection& db, const std::string& action, const Json& payload) {
    const store::Record row = store::load_record(db, Table::settings, own_list_id);
    Json ideas = row ? base::array(*row, "tasks") : Json::array();
    if (action == "list") return list_of("local", std::move(ideas));
    for (const auto& [name, change] : changes) {
        if (action != name) continue;
        Json result = change(ideas, payload);
        store::save_record(db, Table::settings, {{"id", own_list_id}, {"tasks", std::move(ideas)}});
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

Json add_to_shared(const Json& link, const Json& payload) {
    need_confirmation(payload, "Confirm sending this idea to ZelMail");
    const std::string_view text = base::trim(base::text(payload, "text"));
    if (text.empty() || utf16_length(text) > longest) throw Failure{"An idea needs 1–2000 characters"};
    // This id lets the service recognize an idea that is sent again.
    const std::string_view source = base::text(payload, "sourceId");
    if (!source.starts_with("tavrel-") || source.size() > 100 || !base::is_plain_id(source) ||
        source.find('_') != std::string_view::npos)
        throw Failure{"Missing stable Tavrel request identity"};
    return add_shared(link, {{"text", text}, {"sourceId", source}});
}

Json mark_in_shared(const Json& link, const Json& payload) {
    need_confirmation(payload, "Confirm updating the shared idea");
    const std::string id = id_of(payload);
    const bool done = done_of(payload);
    if (std::ranges::none_of(load_shared(link), has_id(id)))
        throw Failure{"This idea is no longer in the shared list. Refresh before updating it."};
    mark_shared(link, id, done);
    return {{"id", id}, {"done", done}};
}

Json act_on_shared(const Json& link, const std::string& action, const Json& payload) {
    if (action == "list") return list_of("connected", load_shared(link));
    if (action == "add") return add_to_shared(link, payload);
    if (action == "toggle") return mark_in_shared(link, payload);
    throw Failure{"Unknown shared ideas action"};
}

Json disconnect(Connection& db, const Json& payload) {
    need_confirmation(payload, "Confirm disconnecting shared ideas");
    store::save_record(db, Table::settings,
                       {{"id", link_id}, {"enabled", false}, {"url", ""}, {"token", ""}});
    return act_on_own(db, "list", nullptr);
}

}  // namespace

Json act(store::Workspace& workspace, const std::string& action, const Json& payload) {
    const store::Record link = store::load_needed(*workspace.lock(), Table::settings, link_id);
    if (action == "disconnect") return disconnect(*workspace.lock(), payload);
    if (is_linked(link)) return act_on_shared(*link, action, payload);
    return act_on_own(*workspace.lock(), action, payload);
}

}  // namespace ideas

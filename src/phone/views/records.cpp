#include "phone/views/records.h"

#include <algorithm>

#include "base/text.h"
#include "base/time.h"
#include "net/url.h"
#include "store/rights.h"

namespace phone {

namespace {

using store::QuickRecord;
using store::Table;

constexpr std::string_view persona_prefix = "v3-";

std::string avatar_url(std::string_view avatar, std::string_view agent) {
    constexpr std::string_view photos[] = {"pepa", "emil", "tonda", "karel"};
    const std::string folder = "/avatars/";
    if (avatar.starts_with("data:image/")) return "/api/avatar?agent=" + net::percent_encode(agent);
    if (avatar.starts_with(persona_prefix))
        return folder + std::string{avatar.substr(persona_prefix.size())} + "-animated.svg";
    if (avatar.starts_with("agent-avatar-")) return folder + std::string{avatar} + ".webp";
    const bool is_photo = std::ranges::count(photos, avatar) > 0;
    return folder + "agent-" + std::string{is_photo ? avatar : "zozeva"} + ".jpg";
}

std::vector<std::string> texts(const QuickRecord& record, std::string_view member) {
    std::vector<std::string> found;
    for (const std::string_view text : record.texts(member))
        if (!text.empty()) found.emplace_back(text);
    return found;
}

std::shared_ptr<const ShownAgent> read_agent(std::int64_t row, const QuickRecord& agent) {
    const std::string_view avatar = agent.text("avatar");
    const std::string id{agent.text("id")};
    const store::Rights rights = store::rights_of_agent({{"permission", agent.text("permission")}});
    Json card{{"avatar", avatar_url(avatar, id)},
              {"juniors", texts(agent, "juniors")},
              {"mode", rights == store::Rights::everything ? "Full auto" : "Ptát se"}};
    for (const char* const member : {"id", "name", "role", "model"})
        card[member] = agent.value(member);
    const bool has_persona = avatar.starts_with(persona_prefix);
    return std::make_shared<const ShownAgent>(
        ShownAgent{.row = row,
                   .id = id,
                   .account = std::string{agent.text("accountId")},
                   .persona = std::string{has_persona ? avatar.substr(persona_prefix.size()) : ""},
                   .projects = texts(agent, "projects"),
                   .card = std::move(card)});
}

std::shared_ptr<const ShownProject> read_project(std::int64_t row, const QuickRecord& project) {
    const std::string id{project.text("id")};
    const std::string_view icon = project.text("icon");
    Json card{{"id", id},
              {"name", project.value("name")},
              {"brief", base::collapse_spaces(project.text("description"), 300)}};
    card["icon"] = icon.starts_with("data:") ? Json("/api/project-icon?project=" + net::percent_encode(id))
                                             : project.value("icon");
    return std::make_shared<const ShownProject>(ShownProject{.row = row, .id = id, .card = std::move(card)});
}

std::shared_ptr<const ShownNote> read_note(std::int64_t row, const QuickRecord& note) {
    if (note.flag("generated") || note.text("projectId").empty()) return nullptr;
    return std::make_shared<const ShownNote>(
        ShownNote{.row = row,
                  .project = std::string{note.text("projectId")},
                  .text = base::collapse_spaces(note.text("text"), 280)});
}

}  // namespace

std::shared_ptr<const store::CachedList<ShownAgent>> shown_agents(store::Workspace& workspace) {
    return store::cached_list<ShownAgent>(workspace, Table::agents, read_agent);
}

std::shared_ptr<const store::CachedList<ShownProject>> shown_projects(store::Workspace& workspace) {
    return store::cached_list<ShownProject>(workspace, Table::projects, read_project);
}

std::shared_ptr<const store::CachedList<ShownNote>> shown_notes(store::Workspace& workspace) {
    return store::cached_list<ShownNote>(workspace, Table::memory, read_note);
}

std::string image_link(std::string_view path) {
    return "/api/image?path=" + net::percent_encode(path);
}

std::uint64_t seconds_of(const Json& time) {
    constexpr double milliseconds = 1e12;
    const double value = base::json_seconds(time);
    const double seconds = value > milliseconds ? value / 1000 : value;
    constexpr double limit = 1.8e19;
    return seconds > 0 ? static_cast<std::uint64_t>(std::min(seconds, limit)) : 0;
}

}  // namespace phone

#include "store/chats/listing.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <functional>
#include <limits>

#include "base/failure.h"
#include "base/time.h"
#include "store/chats/search.h"
#include "store/record_index.h"
#include "store/records.h"

namespace store {

namespace {

constexpr std::size_t page_size = 100;
constexpr std::size_t max_related = 20;

// Returns the records for search hits such as "tasks:ID".
Json related_records(Connection& db, const std::unordered_set<std::string>& hits) {
    static constexpr std::pair<std::string_view, Table> tables[] = {{"tasks", Table::tasks},
                                                                    {"projects", Table::projects},
                                                                    {"agents", Table::agents},
                                                                    {"memory", Table::memory}};
    Json related = Json::array();
    for (const std::string& hit : hits) {
        const std::size_t colon = hit.find(':');
        if (colon == std::string::npos) continue;
        const auto table = std::ranges::find(tables, std::string_view{hit}.substr(0, colon),
                                             &std::pair<std::string_view, Table>::first);
        if (table == std::end(tables)) continue;
        const std::string id = hit.substr(colon + 1);
        const Record record = load_record(db, table->second, id);
        if (!record) continue;
        Json title;
        for (const char* const key : {"name", "text", "prompt"}) {
            if (title.is_null()) title = base::member(*record, key);
        }
        related.push_back({{"id", id}, {"kind", table->first}, {"title", std::move(title)}});
        if (related.size() == max_related) break;
    }
    return related;
}

// Returns midnight (UTC) of a date such as "2024-01-31", nullopt for any other text.
std::optional<double> day(const std::string& text) {
    if (text.size() != 10) return std::nullopt;
    const auto seconds = base::parse_date_time(text + "T00:00:00Z");
    if (!seconds) return std::nullopt;
    return static_cast<double>(*seconds);
}

// The conditions of a search, parsed once and applied to every conversation.
class Filter {
  public:
    Filter(const SearchResults& found, const Search& search)
        : found_(found),
          search_(search),
          from_(day(search.from).value_or(-std::numeric_limits<double>::infinity())),
          to_(day(search.to).value_or(std::numeric_limits<double>::infinity()) + 86'399) {}

    bool matches(const Conversation& conversation) const {
        if (conversation.is_hidden || conversation.is_archived != search_.archived) return false;
        if (conversation.time < from_ || conversation.time > to_) return false;
        if (found_.hits && !found_.hits->contains(conversation.id)) return false;
        if (search_.unfiled && !base::text(*conversation.organization, "projectId").empty()) return false;
        return matches_value(search_.account, conversation.account) &&
               matches_value(search_.provider, conversation.provider) &&
               matches_value(search_.project, *conversation.organization, "projectId") &&
               matches_value(search_.agent, *conversation.header, "agentId") &&
               matches_value(search_.kind, *conversation.header, "type");
    }

  private:
    static bool matches_value(const std::string& expected, std::string_view value) {
        return expected.empty() || expected == value;
    }
    static bool matches_value(const std::string& expected, const Json& record, std::string_view member) {
        return expected.empty() || base::text_equals(record, member, expected);
    }
    const SearchResults& found_;
    const Search& search_;
    double from_;
    double to_;
};

// Returns the last use of each conversation, from the index of tasks. A task that runs in a hidden
// conversation counts for the chat in which it was asked for (`origin`).
std::shared_ptr<const LastUses> last_uses(Connection& db) {
    struct CachedUses {
        std::shared_ptr<const LastUses> uses;
        std::uint64_t tasks = 0;
    };
    CachedUses& cached = db.cached<CachedUses>();
    const std::uint64_t tasks = db.version("tasks");
    if (cached.uses && cached.tasks == tasks) return cached.uses;
    fill_record_index(db, Table::tasks);
    auto uses = std::make_shared<LastUses>();
    Rows rows = db.query(
        "SELECT iif(origin='',conversation,origin) AS chat,max(time),max(row) FROM temp.record_index "
        "WHERE table_id=?1 GROUP BY chat ORDER BY max(row)",
        static_cast<int>(Table::tasks));
    double latest = 0;  // later rows are no older, even if the clock was set back
    while (rows.next()) {
        latest = std::max(latest, rows.number(1));
        uses->emplace(rows.text_copy(0), LastUse{latest, rows.integer(2)});
    }
    cached = {std::move(uses), tasks};
    return cached.uses;
}

struct ListedConversation {
    const Conversation* conversation;
    LastUse last_use;
};

// A conversation without requests counts as last used when it was created.
LastUse last_use_of(const Conversation& conversation, const LastUses& uses) {
    const auto use = uses.find(conversation.id);
    LastUse last = use == uses.end() ? LastUse{} : use->second;
    if (std::isfinite(conversation.time)) last.at = std::max(last.at, conversation.time);
    return last;
}

void sort_by_last_use(std::vector<ListedConversation>& listed, const LastUses& uses) {
    for (ListedConversation& item : listed)
        item.last_use = last_use_of(*item.conversation, uses);
    std::ranges::stable_sort(listed, std::greater{}, &ListedConversation::last_use);
}

Json list_item(const Conversation& conversation) {
    Json item = conversation.header->is_object() ? *conversation.header : Json::object();
    const std::string_view own_title = base::text(*conversation.organization, "title");
    if (!own_title.empty()) {
        item["originalTitle"] = base::member(*conversation.header, "title");
        item["title"] = own_title;
    }
    item["organization"] = *conversation.organization;
    return item;
}

Json finite_or_null(double value) {
    return std::isfinite(value) ? Json(value) : Json();
}

}  // namespace

Search read_search(const Json& filters) {
    constexpr const char* invalid = "Invalid search filters";
    if (!filters.is_object()) throw Failure{invalid};
    const auto text = [&](const char* key) {
        const Json& value = base::member(filters, key);
        if (!value.is_null() && !value.is_string()) throw Failure{invalid};
        return value.is_null() ? std::string{} : value.get<std::string>();
    };
    const Json& archived = base::member(filters, "archived");
    const Json& offset = base::member(filters, "offset");
    const bool is_valid_offset = offset.is_number_integer() && offset >= 0 && offset <= 0xFFFF'FFFFu;
    if ((!archived.is_null() && !archived.is_boolean()) || (!offset.is_null() && !is_valid_offset))
        throw Failure{invalid};
    return {
        .query = text("query"),
        .account = text("account"),
        .provider = text("provider"),
        .project = text("project"),
        .agent = text("agent"),
        .kind = text("kind"),
        .from = text("from"),
        .to = text("to"),
        .unfiled = base::flag(filters, "unfiled"),
        .archived = archived.is_boolean() && archived.get<bool>(),
        .offset = is_valid_offset ? offset.get<std::uint32_t>() : 0,
        .by_use = base::text_equals(filters, "order", "used") || base::text_equals(filters, "order", "title"),
        .by_title = base::text_equals(filters, "order", "title"),
        .lines = base::flag(filters, "lines"),
        .ids = base::flag(filters, "ids")};
}

SearchResults find_conversations(Connection& db, const Search& search) {
    SearchResults found;
    const ReadableConversations readable = readable_conversations(db);
    found.conversations = readable.conversations;
    found.unreadable = readable.omitted;
    if (auto hits = find_text(db, search.query)) {
        found.hits.emplace(std::make_move_iterator(hits->begin()), std::make_move_iterator(hits->end()));
        found.related = related_records(db, *found.hits);
    }
    if (search.by_title && found.hits) {
        const auto titled = find_text(db, search.query, "conversation");
        found.title_hits.insert(titled->begin(), titled->end());
    }
    if (search.by_use) found.last_uses = last_uses(db);
    found.indexing = index_state(db) == IndexState::building;
    found.index_failed = index_state(db) == IndexState::failed;
    return found;
}

Json list_conversations(const SearchResults& found, const Search& search) {
    const Filter filter{found, search};
    std::vector<ListedConversation> listed;
    for (auto item = found.conversations->rbegin(); item != found.conversations->rend(); ++item) {
        if (filter.matches(**item)) listed.push_back({item->get()});
    }
    if (found.last_uses) sort_by_last_use(listed, *found.last_uses);
    std::ranges::stable_partition(
        listed, [](const ListedConversation& item) { return item.conversation->is_pinned; });
    if (!found.title_hits.empty())
        std::ranges::stable_partition(listed, [&](const ListedConversation& item) {
            return found.title_hits.contains(item.conversation->id);
        });

    Json items = Json::array();
    if (search.ids) {
        for (const ListedConversation& item : listed)
            items.push_back(item.conversation->id);
        return {{"ids", std::move(items)}};
    }
    for (std::size_t i = search.offset; i < listed.size() && items.size() < page_size; ++i) {
        items.push_back(list_item(*listed[i].conversation));
        if (found.last_uses) items.back()["lastUsed"] = listed[i].last_use.at;
    }
    return {
        {"total", listed.size()},     {"items", std::move(items)},         {"related", found.related},
        {"indexing", found.indexing}, {"indexFailed", found.index_failed}, {"unreadable", found.unreadable}};
}

Json activity_overview(const SearchResults& found) {
    struct Recent {
        double at;
        const Conversation* conversation;
    };
    struct Project {
        std::uint64_t count = 0;
        double latest = 0;
        std::string title;
    };
    std::unordered_map<std::string_view, Project> projects;
    std::vector<Recent> recent;
    for (const auto& item : *found.conversations) {
        if (item->is_hidden || item->is_archived) continue;
        const double at = found.last_uses ? last_use_of(*item, *found.last_uses).at : item->time;
        Project& project = projects[base::text(*item->organization, "projectId")];
        ++project.count;
        if (at >= project.latest) {
            project.latest = at;
            project.title = shown_title(*item->header, *item->organization);
        }
        recent.push_back({at, item.get()});
    }
    std::stable_sort(recent.begin(), recent.end(),
                     [](const Recent& a, const Recent& b) { return a.at > b.at; });
    if (recent.size() > 8) recent.resize(8);

    Json overview{{"projects", Json::object()}, {"recent", Json::array()}};
    for (const auto& [id, project] : projects) {
        overview["projects"][std::string{id}] = {{"conversations", project.count},
                                                 {"lastActivity", finite_or_null(project.latest)},
                                                 {"lastTitle", project.title}};
    }
    for (const auto& [at, conversation] : recent) {
        const Json& header = *conversation->header;
        overview["recent"].push_back(
            {{"id", conversation->id},
             {"title", shown_title(*conversation->header, *conversation->organization)},
             {"projectId", base::text(*conversation->organization, "projectId")},
             {"provider", base::member(header, "provider")},
             {"type", base::member(header, "type")},
             {"agentId", base::member(header, "agentId")},
             {"at", finite_or_null(at)}});
    }
    return overview;
}

}  // namespace store

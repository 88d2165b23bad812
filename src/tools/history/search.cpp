#include <algorithm>
#include <limits>
#include <set>

#include "base/failure.h"
#include "base/local_time.h"
#include "base/parallel.h"
#include "base/text.h"
#include "base/time.h"
#include "store/chats/conversations.h"
#include "store/private_answers.h"
#include "store/quick_record.h"
#include "store/records.h"
#include "tools/history/history.h"

namespace history {

namespace {

constexpr double no_time = std::numeric_limits<double>::max();

struct SearchQuery {
    std::vector<std::string> words;  // in lower case
    double from = -no_time;
    double before = std::numeric_limits<double>::infinity();
    std::size_t max_results = 10;
};

// Returns the words of the text: at least three letters or digits in a row. Two are enough in scripts with
// three bytes per character, such as Chinese or Korean.
std::vector<std::string> words_of(std::string_view text) {
    std::vector<std::string> words;
    const char* start = text.data();
    const auto end_word = [&](const char* end) {
        const std::string_view word{start, static_cast<std::size_t>(end - start)};
        if (base::count_characters(word) > 2 || word.size() >= 6) words.emplace_back(word);
    };
    while (!text.empty()) {
        const char* const at = text.data();
        if (base::is_alphanumeric(base::next_character(text))) continue;
        end_word(at);
        start = text.data();
    }
    end_word(text.data());
    return words;
}

// Returns the start of the day in the user's time zone: an agent that is asked for today's chats has the date
// from the user's calendar.
std::optional<double> start_of_day(const Json& arguments, const char* name, std::chrono::days after = {}) {
    const auto written = base::parse_date_time(std::string{base::text(arguments, name)} + "T00:00:00Z");
    if (!written) return std::nullopt;
    const std::chrono::local_seconds midnight{std::chrono::seconds{*written}};
    return static_cast<double>(
        base::TimeZone{}.start_of_day(std::chrono::floor<std::chrono::days>(midnight) + after));
}

SearchQuery read_query(const Json& arguments) {
    SearchQuery query{.words = words_of(base::lower(base::text(arguments, "query")))};
    if (const auto from = start_of_day(arguments, "from")) query.from = *from;
    if (const auto next = start_of_day(arguments, "to", std::chrono::days{1})) query.before = *next;
    const Json& max_results = base::member(arguments, "limit");
    if (max_results.is_number_unsigned())
        query.max_results = std::clamp<std::size_t>(max_results.get<std::size_t>(), 1, 20);
    return query;
}

// Returns the text around the first match.
std::string snippet(std::string_view text, const std::vector<std::string>& words) {
    const std::string lowered = base::lower(text);
    std::size_t start = std::string::npos;
    for (const std::string& word : words)
        start = std::min(start, lowered.find(word));
    std::size_t before = 0;
    if (start != std::string::npos)
        before = base::count_characters(std::string_view{lowered}.substr(0, start));
    if (before > 120) text.remove_prefix(base::first_characters(text, before - 120).size());
    return base::collapse_spaces(base::first_characters(text, 320));
}

// Search result for one conversation.
class Hit {
  public:
    Hit(const SearchQuery& query, std::string id, Conversation conversation)
        : query_(&query), id_(std::move(id)), conversation_(std::move(conversation)) {}

    void read(store::Connection& db) {
        store::Rows rows =
            db.query("SELECT payload FROM messages WHERE conversation_id=?1 ORDER BY position,id", id_);
        for (; rows.next(); ++messages_) {
            try {
                const store::QuickRecord message{rows.text(0)};
                if (!message.text("metadata", store::only_for).empty()) continue;
                const double time = in_seconds(message.seconds("timestamp"));
                if (time >= query_->from && time < query_->before) match_message(message.text("text"), time);
            } catch (const Failure&) {
                // Skip an unreadable message; the others are still searched.
            }
        }
    }

    explicit operator bool() const { return hits_ > 0; }

    bool operator>(const Hit& other) const {
        return std::tuple{found_.size(), hits_, last_} >
               std::tuple{other.found_.size(), other.hits_, other.last_};
    }

    Json describe(store::Connection& db) const {
        Json hit = {{"id", id_},
                    {"title", store::shown_title(conversation_.header, conversation_.organization)},
                    {"project", project_name(db)},
                    {"source", base::member(conversation_.header, "provider")},
                    {"dates", first_ < no_time ? day_of(first_) + " – " + day_of(last_) : "unknown"},
                    {"messages", messages_},
                    {"snippet", snippet_}};
        if (!query_->words.empty() && latest_at_ != snippet_at_)
            hit["latest"] = {{"date", day_of(latest_time_)},
                             {"offset", latest_at_},
                             {"snippet", snippet(latest_, query_->words)}};
        return hit;
    }

  private:
    void match_message(std::string_view text, double time) {
        const std::size_t known = found_.size();
        std::size_t matching = 0;
        if (!query_->words.empty()) {
            const std::string lowered = base::lower(text);
            for (const std::string& word : query_->words) {
                if (!::memmem(lowered.data(), lowered.size(), word.data(), word.size())) continue;
                ++matching;
                found_.insert(word);
            }
            if (matching == 0) return;
            if (latest_at_ == nowhere || time >= latest_time_) {
                latest_ = text;
                latest_at_ = messages_;
                latest_time_ = time;
            }
        }
        if (snippet_.empty() || matching > known) {
            snippet_ = snippet(text, query_->words);
            snippet_at_ = messages_;
        }
        hits_ += std::max<std::size_t>(matching, 1);
        first_ = std::min(first_, time);
        last_ = std::max(last_, time);
    }

    std::string project_name(store::Connection& db) const {
        const std::string_view id = base::text(conversation_.organization, "projectId");
        if (id.empty()) return "no project";
        const store::Record project = store::load_record(db, store::Table::projects, id);
        return std::string{project ? base::text(*project, "name", id) : id};
    }

    static constexpr std::size_t nowhere = std::string::npos;

    const SearchQuery* query_;
    std::string id_;
    Conversation conversation_;
    std::set<std::string_view> found_;
    std::size_t hits_ = 0;
    std::size_t messages_ = 0;
    double first_ = no_time;
    double last_ = 0;
    std::string snippet_;
    std::size_t snippet_at_ = nowhere;
    std::string latest_;
    std::size_t latest_at_ = nowhere;
    double latest_time_ = 0;
};

std::vector<std::string> all_conversations(store::Connection& db) {
    return base::or_fail("History unavailable", [&] {
        std::vector<std::string> ids;
        store::Rows rows = db.query("SELECT id FROM conversations ORDER BY rowid DESC");
        while (rows.next())
            ids.push_back(rows.text_copy(0));
        return ids;
    });
}

std::optional<Hit> search_conversation(store::Connection& db, const Scope& scope, const SearchQuery& query,
                                       const std::string& id) {
    if (!scope.excluded.empty() && id == scope.excluded) return std::nullopt;
    auto conversation = find_visible(db, scope, id);
    if (!conversation) return std::nullopt;
    Hit hit{query, id, std::move(*conversation)};
    hit.read(db);
    if (!hit) return std::nullopt;
    return hit;
}

}  // namespace

std::string search(ConnectionPool& connections, const Scope& scope, const Json& arguments) {
    const SearchQuery query = read_query(arguments);
    const auto ids = connections.with_one(all_conversations);
    std::vector<std::optional<Hit>> searched(ids.size());
    base::in_parallel(ids.size(), [&](std::size_t i) {
        searched[i] = connections.with_one(
            [&](store::Connection& db) { return search_conversation(db, scope, query, ids[i]); });
    });

    std::vector<const Hit*> hits;
    for (const std::optional<Hit>& hit : searched) {
        if (hit) hits.push_back(&*hit);
    }
    if (hits.empty())
        return "No matching conversations in the history you can see. Try other words or a wider date range.";
    std::ranges::stable_sort(hits, [](const Hit* a, const Hit* b) { return *a > *b; });
    hits.resize(std::min(hits.size(), query.max_results));

    const Json results = connections.with_one([&](store::Connection& db) {
        Json list = Json::array();
        for (const Hit* const hit : hits)
            list.push_back(hit->describe(db));
        return list;
    });
    return Json{
        {"next",
         "Call read_conversation with an id to read it. latest is the newest mention in that chat; for "
         "the current state of a long chat read from its offset."},
        {"results", results}}
        .dump(2, ' ', false, Json::error_handler_t::replace);
}

}  // namespace history

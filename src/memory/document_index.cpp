#include "memory/document_index.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <optional>
#include <set>
#include <unordered_map>

#include "base/failure.h"
#include "base/parallel.h"
#include "memory/words.h"
#include "store/quick_record.h"

namespace memory {

namespace {

using store::Connection;

struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
};
using PassageNumbers = std::vector<std::uint32_t>;
template <class Value>
using StringMap = std::unordered_map<std::string, Value, Hash, std::equal_to<>>;
using Words = StringMap<PassageNumbers>;

// Row of the table `attachments` with its sealed payload.
struct SealedRow {
    std::int64_t row;
    std::string payload;
};

struct IndexedDocument {
    Json summary;  // null if the row is not a document
    Words words;   // each with the passages that contain it, counted from 0
};

IndexedDocument read_document(const std::string& payload) {
    constexpr const char* passages = "passages";
    constexpr std::string_view omitted[] = {passages};
    const store::QuickRecord record{payload};
    if (record.text("kind") != "document") return {};
    const std::vector<std::string_view> texts = record.texts(passages);
    IndexedDocument document{summarize_document(record.without(omitted), texts.size()), {}};
    for (std::uint32_t position = 0; position < texts.size(); ++position) {
        for_each_word(texts[position], [&](std::string_view word) {
            auto found = document.words.find(word);
            if (found == document.words.end()) found = document.words.emplace(word, PassageNumbers{}).first;
            if (found->second.empty() || found->second.back() != position) found->second.push_back(position);
        });
    }
    return document;
}

// Like read_document(), but returns an empty result if the row can't be opened, so that the other documents
// are still indexed.
IndexedDocument read(const std::string& payload) {
    try {
        return read_document(payload);
    } catch (const Failure&) {
        return {};
    }
}

struct Document {
    std::uint32_t first = 0;  // number of its first passage, counted over all documents
    std::uint32_t count = 0;
    Json summary;

    bool is_available_in(std::string_view project) const {
        return base::text_equals(summary, "scope", "shared") || base::text(summary, "projectId") == project;
    }
};

struct Match {
    double score;
    std::int64_t row;
    std::uint32_t position;  // passage's position in the document, from 0
    bool is_before(const Match& other) const {
        return std::tie(other.score, row, position) < std::tie(score, other.row, other.position);
    }
};

class Index {
  public:
    // Marks rows written since the last call as unread, and removes deleted ones.
    void find_changed_rows(Connection& db) {
        const std::uint64_t version = db.version("attachments");
        if (version == version_) return;
        const auto changed = version_ ? db.rows_written_since("attachments", version_) : std::nullopt;
        version_ = version;
        if (changed) {
            for (const std::int64_t row : *changed)
                check_row(db, row);
            return;
        }
        std::vector<std::int64_t> rows;
        for (const auto& [row, known] : rows_)
            rows.push_back(row);
        store::Rows present = db.query("SELECT rowid FROM attachments");
        while (present.next())
            rows.push_back(present.integer(0));
        std::ranges::sort(rows);
        const auto duplicates = std::ranges::unique(rows);
        rows.erase(duplicates.begin(), duplicates.end());
        for (const std::int64_t row : rows)
            check_row(db, row);
    }

    // Returns the next unread row, nullopt if there is none.
    std::optional<SealedRow> next(Connection& db) {
        std::vector<SealedRow> rows = next(db, 1);
        return rows.empty() ? std::nullopt : std::optional{std::move(rows.front())};
    }

    // Adds a document to the index, unless another thread has already done so or the row has changed since it
    // was read.
    void add(const SealedRow& sealed, IndexedDocument read) {
        const auto unread = unread_.find(sealed.row);
        if (unread == unread_.end() || unread->second != store::payload_digest(sealed.payload)) return;
        Row& known = rows_[sealed.row];
        known.digest = unread->second;
        unread_.erase(unread);
        if (read.summary.is_null()) return;
        const auto count = base::integer(read.summary, "passages");
        known.document = Document{passages_, static_cast<std::uint32_t>(count), std::move(read.summary)};
        lengths_.resize(passages_ + known.document->count);
        for (auto& [word, positions] : read.words) {
            const auto [all, is_new] = words_.try_emplace(word);
            if (is_new) forms_[word_stem(word)].push_back(&all->second);
            for (const std::uint32_t position : positions) {
                all->second.push_back(passages_ + position);
                ++lengths_[passages_ + position];
            }
        }
        passages_ += known.document->count;
    }

    void read_all(Connection& db) {
        find_changed_rows(db);
        constexpr std::size_t max_bytes = 32 << 20;
        while (!unread_.empty()) {
            const std::vector<SealedRow> rows = next(db, max_bytes);
            std::vector<IndexedDocument> all(rows.size());
            base::in_parallel(rows.size(), [&](std::size_t i) { all[i] = read(rows[i].payload); });
            for (std::size_t i = 0; i < rows.size(); ++i)
                add(rows[i], std::move(all[i]));
        }
    }

    std::vector<Json> summaries() const {
        std::vector<Json> all;
        for (const auto& [row, known] : rows_) {
            if (known.document) all.push_back(known.document->summary);
        }
        return all;
    }

    std::vector<Match> find(std::string_view project, const std::vector<std::string_view>& words,
                            std::size_t max_matches, Ranking ranking) const {
        const std::vector<double> scores =
            ranking == Ranking::more_words ? count_words(words) : score_passages(project, words);
        std::vector<Match> matches;
        for (const auto& [row, known] : rows_) {
            if (!known.document || !known.document->is_available_in(project)) continue;
            for (std::uint32_t position = 0; position < known.document->count; ++position) {
                if (const double score = scores[known.document->first + position]; score > 0)
                    matches.push_back({score, row, position});
            }
        }
        const auto end = matches.begin() + static_cast<std::ptrdiff_t>(std::min(max_matches, matches.size()));
        std::partial_sort(matches.begin(), end, matches.end(),
                          [](const Match& left, const Match& right) { return left.is_before(right); });
        matches.erase(end, matches.end());
        return matches;
    }

  private:
    struct Row {
        std::uint64_t digest = 0;
        std::optional<Document> document;
    };

    // Returns for each passage how many of the words it contains.
    std::vector<double> count_words(const std::vector<std::string_view>& words) const {
        std::vector<double> counts(passages_);
        for (const std::string_view word : words) {
            if (const auto found = words_.find(word); found != words_.end()) {
                for (const std::uint32_t passage : found->second)
                    ++counts[passage];
            }
        }
        return counts;
    }

    // Scores the passages by BM25 with its usual constants: matches count more for rare words and in short
    // passages. How often a passage contains a word isn't stored; it matters little in texts this short.
    std::vector<double> score_passages(std::string_view project,
                                       const std::vector<std::string_view>& words) const {
        std::vector<bool> is_searched(passages_);
        double all = 0;
        double length = 0;
        for (const auto& [row, known] : rows_) {
            if (!known.document || !known.document->is_available_in(project)) continue;
            const auto first = lengths_.begin() + known.document->first;
            length += std::accumulate(first, first + known.document->count, 0.0);
            all += known.document->count;
            std::fill_n(is_searched.begin() + known.document->first, known.document->count, true);
        }
        std::set<std::string> stems;
        for (const std::string_view word : words)
            stems.insert(word_stem(word));
        std::vector<double> scores(passages_);
        for (const std::string& stem : stems) {
            const PassageNumbers matching = passages_with(stem, is_searched);
            const auto count = static_cast<double>(matching.size());
            const double weight = std::log(1 + (all - count + 0.5) / (count + 0.5));
            for (const std::uint32_t passage : matching)
                scores[passage] += weight * 2.2 / (1.3 + 0.9 * lengths_[passage] * all / length);
        }
        return scores;
    }

    PassageNumbers passages_with(const std::string& stem, const std::vector<bool>& is_searched) const {
        PassageNumbers matching;
        const auto forms = forms_.find(stem);
        if (forms == forms_.end()) return matching;
        for (const PassageNumbers* const passages : forms->second) {
            std::ranges::copy_if(*passages, std::back_inserter(matching),
                                 [&](std::uint32_t passage) { return is_searched[passage]; });
        }
        std::ranges::sort(matching);
        const auto duplicates = std::ranges::unique(matching);
        matching.erase(duplicates.begin(), duplicates.end());
        return matching;
    }

    // Returns unread rows until their payloads reach `max_bytes`, but at least one if there are any.
    std::vector<SealedRow> next(Connection& db, std::size_t max_bytes) {
        std::vector<SealedRow> rows;
        std::size_t bytes = 0;
        for (auto unread = unread_.begin(); unread != unread_.end() && bytes < max_bytes;) {
            store::Rows found = db.query("SELECT payload FROM attachments WHERE rowid=?1", unread->first);
            if (!found.next()) {
                unread = unread_.erase(unread);
                continue;
            }
            rows.push_back({unread->first, found.text_copy(0)});
            bytes += rows.back().payload.size();
            unread->second = store::payload_digest(rows.back().payload);
            ++unread;
        }
        return rows;
    }

    void check_row(Connection& db, std::int64_t row) {
        store::Rows found = db.query("SELECT payload FROM attachments WHERE rowid=?1", row);
        const bool is_there = found.next();
        const std::uint64_t digest = is_there ? store::payload_digest(found.text(0)) : 0;
        const auto known = rows_.find(row);
        if (is_there && known != rows_.end() && known->second.digest == digest) return;
        if (known != rows_.end()) remove(known);
        unread_.erase(row);
        if (is_there) unread_[row] = digest;
    }

    // Removes a row. Its passages stay in the word lists until at least half of them, and at least 20,000,
    // are obsolete; then the whole index is rebuilt.
    void remove(std::map<std::int64_t, Row>::iterator known) {
        constexpr std::uint32_t min_obsolete_passages = 20'000;
        if (known->second.document) obsolete_ += known->second.document->count;
        rows_.erase(known);
        if (obsolete_ < std::max(min_obsolete_passages, passages_ / 2)) return;
        for (const auto& [row, kept] : rows_)
            unread_[row] = kept.digest;
        rows_.clear();
        forms_.clear();
        words_.clear();
        lengths_.clear();
        passages_ = obsolete_ = 0;
    }

    std::uint64_t version_ = 0;
    std::map<std::int64_t, Row> rows_;
    std::map<std::int64_t, std::uint64_t> unread_;  // digest of each row's payload
    Words words_;
    StringMap<std::vector<const PassageNumbers*>> forms_;  // passages of all words with this stem
    std::vector<std::uint32_t> lengths_;                   // number of different words in each passage
    std::uint32_t passages_ = 0;  // number of passages of all documents, including obsolete ones
    std::uint32_t obsolete_ = 0;  // passages of deleted or changed documents
};

}  // namespace

Json summarize_document(const Json& document, std::size_t passages) {
    Json summary = {{"passages", passages}};
    for (const char* const member : {"id", "title", "projectId", "scope", "bytes", "chars", "addedAt"})
        summary[member] = base::member(document, member);
    return summary;
}

std::vector<Json> document_summaries(Connection& db) {
    Index& index = db.cached<Index>();
    index.read_all(db);
    return index.summaries();
}

std::vector<Passage> find_passages(Connection& db, std::string_view project,
                                   const std::vector<std::string_view>& words, std::size_t max_matches,
                                   Ranking ranking) {
    Index& index = db.cached<Index>();
    index.read_all(db);
    const std::vector<Match> matches = index.find(project, words, max_matches, ranking);
    std::vector<Passage> passages(matches.size());
    for (std::size_t i = 0; i < matches.size(); ++i) {
        if (!passages[i].text.empty()) continue;  // already set, from an earlier match in this document
        store::Rows found = db.query("SELECT payload FROM attachments WHERE rowid=?1", matches[i].row);
        if (!found.next()) continue;
        const store::QuickRecord document{found.text(0)};
        const std::vector<std::string_view> texts = document.texts("passages");
        const Json title = document.value("title");
        for (std::size_t other = i; other < matches.size(); ++other) {
            if (matches[other].row != matches[i].row) continue;
            const std::uint32_t position = matches[other].position;
            passages[other] = {matches[i].row, title.is_string() ? title.get<std::string>() : "Document",
                               position + 1, std::string{texts[position]}};
        }
    }
    return passages;
}

bool read_next_document(store::Workspace& workspace) {
    std::optional<SealedRow> next;
    {
        const auto db = workspace.lock();
        Index& index = db->cached<Index>();
        index.find_changed_rows(*db);
        next = index.next(*db);
    }
    if (!next) return false;
    IndexedDocument document = read(next->payload);
    workspace.lock()->cached<Index>().add(*next, std::move(document));
    return true;
}

}  // namespace memory

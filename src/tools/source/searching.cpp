#include <atomic>

#include "base/failure.h"
#include "base/open_files.h"
#include "base/parallel.h"
#include "base/sanitize.h"
#include "base/text.h"
#include "tools/source/tools.h"
#include "tools/source/walk.h"

namespace source {

namespace {

constexpr std::size_t max_files = 50'000;
constexpr std::size_t max_hits = 60;
constexpr std::size_t max_searched_bytes = 2 << 20;
constexpr std::size_t files_per_group = 64;

class Search {
  public:
    Search(const Project& project, std::string_view query)
        : words_(base::lower(query)),
          top_(project.folder()),
          files_(collect_files(project, project.open(""), max_files)) {}

    // Returns the first hits in the order of the files.
    std::vector<std::string> run() {
        const std::size_t groups = (files_.size() + files_per_group - 1) / files_per_group;
        std::vector<std::vector<std::string>> found(groups);
        std::atomic<std::size_t> hits = 0;
        base::in_parallel(groups, [&](std::size_t group) {
            // Groups start in order, so the hits so far all come before this group.
            if (hits >= max_hits) return;
            found[group] = search_group(group * files_per_group);
            hits += found[group].size();
        });
        std::vector<std::string> first;
        for (std::vector<std::string>& group : found) {
            for (std::string& hit : group) {
                if (first.size() < max_hits) first.push_back(std::move(hit));
            }
        }
        return first;
    }

  private:
    std::vector<std::string> search_group(std::size_t begin) const {
        std::vector<std::string> hits;
        TreeReader reader{top_};
        for (std::size_t i = begin; i < std::min(begin + files_per_group, files_.size()); ++i) {
            const File& file = files_[i];
            if (has_words(file.path))
                hits.push_back(base::to_single_line(file.path) + " (name)");
            else if (auto line = find_line(reader, file))
                hits.push_back(base::to_single_line(file.path) + std::move(*line));
        }
        return hits;
    }

    bool has_words(std::string_view text) const {
        const std::string lowered = base::lower(text);
        return ::memmem(lowered.data(), lowered.size(), words_.data(), words_.size()) != nullptr;
    }

    // Returns the first matching line as ":12: the line". Unreadable files have no match.
    std::optional<std::string> find_line(TreeReader& reader, const File& file) const {
        if (file.bytes > max_searched_bytes) return std::nullopt;
        std::string text;
        try {
            text = base::read_open_file(reader.open(file.path).file.get(), max_searched_bytes + 1);
        } catch (const Failure&) {
            return std::nullopt;
        }
        if (text.size() > max_searched_bytes || !has_words(text) || !base::is_utf8(text)) return std::nullopt;
        std::size_t number = 0;
        for (const std::string_view line : base::lines(text)) {
            ++number;
            if (!has_words(line)) continue;
            return ":" + std::to_string(number) + ": " +
                   std::string{base::first_characters(base::trim(line), 160)};
        }
        return std::nullopt;
    }

    std::string words_;
    int top_;
    std::vector<File> files_;
};

}  // namespace

std::string search_files(const SharedFolders& shared, const Json& arguments) {
    constexpr const char* no_query = "Give text to search for";
    const std::string_view name = required_text(arguments, "project", "Name the project");
    const std::string_view query = required_text(arguments, "query", no_query);
    if (base::trim(query).empty()) throw Failure{no_query};
    const std::vector<std::string> hits = Search{Project{shared, name}, query}.run();
    return hits.empty() ? "Nothing found." : base::join(hits, "\n");
}

}  // namespace source

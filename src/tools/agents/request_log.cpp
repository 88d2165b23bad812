#include "tools/agents/request_log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <unordered_map>

#include "base/failure.h"
#include "base/open_files.h"
#include "base/text.h"

namespace agent_tools {

namespace {

constexpr std::size_t max_log_bytes = 64 << 20;
constexpr const char* new_attempt = R"({"kind":"new-attempt"})";

base::Descriptor open_log(const std::filesystem::path& folder, int flags) {
    constexpr int always = O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
    return base::Descriptor{::open((folder / "requests.jsonl").c_str(), flags | always, 0600)};
}

// Whether the last line was cut off, for example by a full disk. The next entry then needs a new line.
bool ends_within_line(int file, off_t size) {
    char last = '\n';
    return size > 0 && ::pread(file, &last, 1, size - 1) == 1 && last != '\n';
}

void append(int file, const std::string& line) {
    struct stat status {};
    if (file < 0 || ::fstat(file, &status) != 0 || !S_ISREG(status.st_mode))
        throw Failure{"Cannot record the request"};
    const std::string text = (ends_within_line(file, status.st_size) ? "\n" : "") + line + '\n';
    if (::write(file, text.data(), text.size()) == static_cast<ssize_t>(text.size())) return;
    [[maybe_unused]] const int ignored = ::ftruncate(file, status.st_size);
    throw Failure{"Cannot record the request"};
}

// Occurrences of a line in the current attempt (`in_attempt`), and the most in any attempt so far
// (`max_in_attempt`).
struct Count {
    std::size_t attempt = 0;
    std::size_t in_attempt = 0;
    std::size_t max_in_attempt = 0;
};

}  // namespace

void log_request(const std::filesystem::path& folder, const Json& request) {
    append(open_log(folder, O_RDWR | O_APPEND | O_CREAT).get(), base::serialize_json(request));
}

void log_new_attempt(const std::filesystem::path& folder) {
    const base::Descriptor log = open_log(folder, O_RDWR | O_APPEND);
    if (log) append(log.get(), new_attempt);
}

std::vector<Json> read_requests(const std::filesystem::path& folder, const char* name) {
    const base::Descriptor log = open_log(folder, O_RDONLY);
    struct stat status {};
    if (!log || ::fstat(log.get(), &status) != 0 || !S_ISREG(status.st_mode)) return {};
    const std::string text = base::read_open_file(log.get(), max_log_bytes);

    std::vector<Json> requests;
    std::unordered_map<std::string_view, Count> counts;
    std::size_t attempt = 0;
    for (const std::string_view line : base::lines(text)) {
        if (line == new_attempt) {
            ++attempt;
            continue;
        }
        Count& count = counts[line];
        if (count.attempt != attempt) count = {attempt, 0, count.max_in_attempt};
        if (++count.in_attempt <= count.max_in_attempt) continue;
        count.max_in_attempt = count.in_attempt;
        std::optional<Json> request = base::parse_json(line);
        if (request && base::member(*request, name).is_string()) requests.push_back(std::move(*request));
    }
    return requests;
}

}  // namespace agent_tools

#include "net/served_file.h"

#include <algorithm>
#include <fmt/format.h>
#include <sys/stat.h>

#include "base/numbers.h"

namespace net {

namespace {

struct Range {
    std::uint64_t begin;
    std::uint64_t end;
};

// Reads "bytes=5-9", "bytes=5-" or "bytes=-5". For anything else, returns nullopt: the whole file.
std::optional<Range> read_range(std::string_view range, std::uint64_t size) {
    constexpr std::string_view unit = "bytes=";
    const std::size_t dash = range.find('-');
    if (!range.starts_with(unit) || dash == std::string_view::npos) return std::nullopt;
    const std::string_view first_text = range.substr(unit.size(), dash - unit.size());
    const std::string_view last_text = range.substr(dash + 1);
    const auto first = base::parse_number<std::uint64_t>(first_text);
    const auto last = base::parse_number<std::uint64_t>(last_text);
    if (first && (last || last_text.empty())) return Range{*first, last && *last < size ? *last + 1 : size};
    if (last && first_text.empty()) return Range{size - std::min(*last, size), size};
    return std::nullopt;
}

void send(int file, Range part, Stream& stream) {
    std::string bytes(256 << 10, '\0');
    while (part.begin < part.end) {
        const auto wanted = std::min<std::uint64_t>(bytes.size(), part.end - part.begin);
        const ssize_t count = ::pread(file, bytes.data(), wanted, static_cast<off_t>(part.begin));
        if (count <= 0 || !stream.write({bytes.data(), static_cast<std::size_t>(count)})) return;
        part.begin += static_cast<std::uint64_t>(count);
    }
}

}  // namespace

ServerResponse serve_file(const ServerRequest& request, std::string_view type, base::Descriptor file) {
    struct stat about {};
    if (::fstat(file.get(), &about) != 0 || !S_ISREG(about.st_mode))
        return make_response("text/plain", "Not Found", 404);
    const auto size = static_cast<std::uint64_t>(about.st_size);
    const std::optional<Range> range = read_range(request.header("Range"), size);
    const Range part = range.value_or(Range{0, size});
    ServerResponse answer;
    answer.headers = {{"Content-Type", std::string{type}}, {"Accept-Ranges", "bytes"}};
    if (range && part.begin >= part.end) {
        answer.status = 416;
        answer.headers.emplace_back("Content-Range", fmt::format("bytes */{}", size));
        return answer;
    }
    if (range) {
        answer.status = 206;
        answer.headers.emplace_back("Content-Range",
                                    fmt::format("bytes {}-{}/{}", part.begin, part.end - 1, size));
    }
    answer.length = part.end - part.begin;
    answer.stream = [file = std::make_shared<base::Descriptor>(std::move(file)), part](Stream& stream) {
        send(file->get(), part, stream);
    };
    return answer;
}

}  // namespace net

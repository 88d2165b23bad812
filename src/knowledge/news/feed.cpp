#include "knowledge/news/feed.h"

#include <algorithm>
#include <optional>

#include "base/text.h"
#include "knowledge/news/dates.h"
#include "net/html.h"
#include "net/url.h"

namespace news {

namespace {

constexpr std::size_t max_stories = 15;
constexpr auto none = std::string_view::npos;

// A piece of the feed, and the same in lowercase for finding tags.
struct Piece {
    std::string_view text;
    std::string_view lower;
    Piece slice(std::size_t start, std::size_t end) const {
        return {text.substr(start, end - start), lower.substr(start, end - start)};
    }
};

// Returns the position of the next "<name" that is followed by one of `ends`, not by a longer name.
std::size_t find_tag(const Piece& piece, std::string_view name, std::size_t from, std::string_view ends) {
    const std::string opening = "<" + std::string{name};
    for (std::size_t start = piece.lower.find(opening, from); start != none;
         start = piece.lower.find(opening, start + opening.size())) {
        const std::size_t next = start + opening.size();
        if (next < piece.lower.size() && ends.find(piece.lower[next]) != none) return start;
    }
    return none;
}

std::string without_tags(std::string_view text) {
    std::string plain;
    while (true) {
        const std::size_t start = text.find('<');
        plain += text.substr(0, start);
        const std::size_t end = text.find('>', start);
        if (start == none || end == none) return base::collapse_spaces(plain);
        plain += ' ';
        text.remove_prefix(end + 1);
    }
}

std::string_view without_cdata(std::string_view text) {
    constexpr std::string_view opening = "<![CDATA[";
    constexpr std::string_view closing = "]]>";
    if (text.size() < opening.size() + closing.size() || !text.starts_with(opening) ||
        !text.ends_with(closing))
        return text;
    return text.substr(opening.size(), text.size() - opening.size() - closing.size());
}

// Returns the text of the first element with that name.
std::optional<std::string> text_of(const Piece& piece, std::string_view name) {
    const std::size_t start = find_tag(piece, name, 0, "\t\n\r />");
    const std::size_t opened = piece.text.find('>', start);
    if (start == none || opened == none) return std::nullopt;
    if (piece.text[opened - 1] == '/') return "";
    const std::size_t end = piece.lower.find("</" + std::string{name} + ">", opened);
    if (end == none) return std::nullopt;
    const std::string_view content = base::trim(piece.text.substr(opened + 1, end - opened - 1));
    const std::string_view text = without_cdata(content);
    const std::string plain = without_tags(net::decode_html_entities(text));
    // Text that came from a web page can be encoded twice, by the page and by the feed.
    return text.size() < content.size() ? plain : base::collapse_spaces(net::decode_html_entities(plain));
}

bool is_web_url(std::string_view text) {
    return text.size() >= 4 && text.starts_with("http");
}

// Returns the `href` of a tag, in single or double quotes.
std::optional<std::string> href_of(const Piece& tag) {
    for (const char quote : {'"', '\''}) {
        const std::string opening = std::string{"href="} + quote;
        const std::size_t start = tag.lower.find(opening);
        if (start == none) continue;
        const std::size_t end = tag.text.find(quote, start + opening.size());
        if (end == none) continue;
        const std::size_t begin = start + opening.size();
        return net::decode_html_entities(tag.text.substr(begin, end - begin));
    }
    return std::nullopt;
}

bool is_story_link(const Piece& tag) {
    return tag.lower.find("rel=") == none || tag.lower.find("rel=\"alternate\"") != none ||
           tag.lower.find("rel='alternate'") != none;
}

std::optional<std::string> atom_link(const Piece& story) {
    for (std::size_t start = story.lower.find("<link"); start != none;) {
        const std::size_t end = story.text.find('>', start);
        if (end == none) return std::nullopt;
        const Piece tag = story.slice(start, end);
        if (is_story_link(tag)) {
            if (auto target = href_of(tag)) return target;
        }
        start = story.lower.find("<link", end);
    }
    return std::nullopt;
}

std::string link_of(const Piece& story) {
    if (const auto link = text_of(story, "link"); link && is_web_url(*link)) return *link;
    if (const auto link = atom_link(story)) return *link;
    return text_of(story, "guid").value_or("");
}

std::optional<std::int64_t> date_of(const Piece& story) {
    for (const char* const name : {"pubdate", "published", "updated", "dc:date"}) {
        const auto text = text_of(story, name);
        if (const auto date = text ? parse_feed_date(*text) : std::nullopt) return date;
    }
    return std::nullopt;
}

std::string summary_of(const Piece& story) {
    for (const char* const name : {"description", "summary", "content"}) {
        if (const auto text = text_of(story, name); text && !text->empty()) return *text;
    }
    return {};
}

std::string feed_name(const std::string& address, const Piece& feed) {
    std::size_t head = feed.lower.find("<item");
    if (head == none) head = feed.lower.find("<entry");
    const auto title = text_of(feed.slice(0, std::min(head, feed.text.size())), "title");
    if (title && !title->empty()) return *title;
    const auto url = net::parse_url(address);
    return url ? url->host : "";
}

std::optional<Story> parse_story(const Piece& piece, std::string_view source) {
    const std::string title = text_of(piece, "title").value_or("");
    const std::string link = link_of(piece);
    const auto date = date_of(piece);
    if (title.empty() || !is_web_url(link) || !date) return std::nullopt;
    return Story{.title = std::string{base::first_characters(title, 300)},
                 .link = link,
                 .source = std::string{base::first_characters(source, 80)},
                 .summary = std::string{base::first_characters(summary_of(piece), 160)},
                 .published = *date};
}

void add_stories(std::vector<Story>& stories, const Piece& feed, std::string_view tag,
                 std::string_view source) {
    const std::string closing = "</" + std::string{tag} + ">";
    std::size_t start = find_tag(feed, tag, 0, "\t\n\r >");
    while (start != none) {
        const std::size_t end = feed.lower.find(closing, start);
        if (end == none) return;
        if (auto story = parse_story(feed.slice(start, end), source)) stories.push_back(std::move(*story));
        start = find_tag(feed, tag, end, "\t\n\r >");
    }
}

}  // namespace

std::vector<Story> parse_feed(const std::string& address, std::string_view text) {
    const std::string lower = base::ascii_lower(text);
    const Piece feed{text, lower};
    const std::string source = feed_name(address, feed);
    std::vector<Story> stories;
    add_stories(stories, feed, "item", source);
    add_stories(stories, feed, "entry", source);
    std::ranges::stable_sort(stories, std::greater{}, &Story::published);
    if (stories.size() > max_stories) stories.resize(max_stories);
    return stories;
}

bool looks_like_feed(std::string_view text) {
    const std::string lower = base::ascii_lower(text);
    return lower.find("<item") != none || lower.find("<entry") != none;
}

}  // namespace news

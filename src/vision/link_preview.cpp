#include "vision/link_preview.h"

#include <algorithm>
#include <optional>

#include "base/failure.h"
#include "base/numbers.h"
#include "base/text.h"
#include "net/charsets.h"
#include "net/html.h"
#include "net/url.h"
#include "vision/pictures.h"
#include "vision/rules.h"
#include "vision/web.h"

namespace vision {

namespace {

constexpr std::string_view video_hosts[] = {"youtu.be", "youtube.com", "m.youtube.com", "vimeo.com"};
constexpr std::string_view decorative_path_words[] = {"sprite",   "favicon", "/icon", "pixel",
                                                      "tracking", "spacer",  "emoji"};

enum class Meaning { title, description, site, picture, video, type };
constexpr std::pair<std::string_view, Meaning> meanings[] = {
    {"og:title", Meaning::title},
    {"twitter:title", Meaning::title},
    {"description", Meaning::description},
    {"og:description", Meaning::description},
    {"twitter:description", Meaning::description},
    {"og:site_name", Meaning::site},
    {"og:image", Meaning::picture},
    {"og:image:url", Meaning::picture},
    {"og:image:secure_url", Meaning::picture},
    {"twitter:image", Meaning::picture},
    {"twitter:image:src", Meaning::picture},
    {"og:video", Meaning::video},
    {"og:video:url", Meaning::video},
    {"twitter:player", Meaning::video},
    {"og:type", Meaning::type},
};

// A tag up to its ">", as written and in lowercase.
struct Tag {
    explicit Tag(std::string_view text) : written(text), lower(base::ascii_lower(text)) {}

    bool is(std::string_view beginning) const { return lower.starts_with(beginning); }

    std::optional<std::string> attribute(std::string_view name) const {
        for (std::size_t at = lower.find(name); at != std::string::npos; at = lower.find(name, at + 1)) {
            const std::size_t end = at + name.size();
            if (at > 0 && !continues_name(lower[at - 1]) && end < lower.size() && lower[end] == '=')
                return net::decode_html_entities(value(written.substr(end + 1)));
        }
        return std::nullopt;
    }

    std::string_view written;
    std::string lower;

  private:
    static bool continues_name(char c) {
        return c == '-' || (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z');
    }
    static std::string_view value(std::string_view rest) {
        if (rest.starts_with('"') || rest.starts_with('\''))
            return rest.substr(1, rest.find(rest.front(), 1) - 1);
        const auto pieces = base::words(rest);
        return pieces.empty() || pieces.front().data() != rest.data() ? std::string_view{} : pieces.front();
    }
};

// Parses "80" and "80px"; nullopt for "50%".
std::optional<std::uint32_t> pixels(std::string_view size) {
    return base::parse_number<std::uint32_t>(size.substr(0, size.find("px")));
}

class Reader {
  public:
    explicit Reader(const std::string& page) : page_(net::parse_url(page)) {}

    void read(std::string_view markup) {
        bool is_in_title = false;
        while (true) {
            const std::size_t start = markup.find('<');
            if (start == std::string_view::npos) return;
            if (is_in_title && title.empty())
                title = net::decode_html_entities(base::trim(markup.substr(0, start)));
            markup.remove_prefix(start);
            const std::size_t end = markup.find('>');
            const Tag tag{markup.substr(0, end)};
            is_in_title = tag.is("<title");
            process_tag(tag);
            if (end == std::string_view::npos) return;
            markup.remove_prefix(end + 1);
        }
    }

    std::string title;
    std::string site;
    std::string description;
    std::vector<std::string> images;
    bool is_video = false;

  private:
    void process_tag(const Tag& tag) {
        if (tag.is("<meta")) return process_meta(tag);
        if (tag.is("<img")) return process_image(tag);
        if (tag.is("<link") && base::ascii_lower(tag.attribute("rel").value_or("")) == "image_src")
            add_picture(tag.attribute("href").value_or(""));
    }

    void process_meta(const Tag& tag) {
        auto name = tag.attribute("property");
        if (!name) name = tag.attribute("name");
        const std::string key = base::ascii_lower(name.value_or(""));
        const auto* const found =
            std::ranges::find(meanings, key, &std::pair<std::string_view, Meaning>::first);
        if (found == std::end(meanings)) return;
        const std::string content = tag.attribute("content").value_or("");
        switch (found->second) {
            case Meaning::title:
                if (!content.empty()) title = clean_board_text(content, 200);
                break;
            case Meaning::description:
                if (description.empty()) description = clean_board_text(content, 300);
                break;
            case Meaning::site:
                site = clean_board_text(content, 80);
                break;
            case Meaning::picture:
                add_picture(content);
                break;
            case Meaning::video:
                is_video = true;
                break;
            case Meaning::type:
                is_video = is_video || content.find("video") != std::string::npos;
                break;
        }
    }

    void process_image(const Tag& tag) {
        constexpr std::uint32_t min_side = 120;
        for (const char* const side : {"width", "height"}) {
            const auto size = pixels(tag.attribute(side).value_or(""));
            if (size && *size < min_side) return;
        }
        auto source = tag.attribute("src");
        if (!source) source = tag.attribute("data-src");
        add_picture(source.value_or(""));
    }

    void add_picture(std::string_view address) {
        constexpr std::size_t max_images = 12;
        address = base::trim(address);
        if (address.empty() || address.starts_with("data:") || !page_ || images.size() == max_images) return;
        const auto url = net::parse_url(address, *page_);
        if (!url || (url->scheme != "https" && url->scheme != "http")) return;
        const std::string path = base::ascii_lower(url->path);
        const auto is_in_path = [&](std::string_view word) { return path.find(word) != std::string::npos; };
        if (path.ends_with(".svg") || path.ends_with(".ico") ||
            std::ranges::any_of(decorative_path_words, is_in_path))
            return;
        std::string text = url->text();
        if (std::ranges::count(images, text) == 0) images.push_back(std::move(text));
    }

    std::optional<net::Url> page_;
};

std::string host_of(const std::string& address) {
    const auto url = net::parse_url(address);
    return url ? url->host : "";
}

}  // namespace

Json read_link_preview(const std::string& address, const std::string& page, std::string_view markup) {
    Reader reader{page};
    reader.read(markup);
    std::string host = host_of(address);
    while (host.starts_with("www."))
        host.erase(0, 4);
    const bool has_site = !base::trim(reader.site).empty();
    return {{"url", address},
            {"title", reader.title},
            {"site", has_site ? reader.site : host},
            {"host", host},
            {"description", reader.description},
            {"images", reader.images},
            {"video", reader.is_video || std::ranges::count(video_hosts, host) > 0}};
}

Json build_link_preview(std::string_view given) {
    constexpr std::size_t max_page_bytes = 3 << 20;
    const std::string address = check_board_web_address(given);
    if (address.empty()) throw Failure{"Paste a web address"};
    // The address may be that of a picture.
    const Download page = fetch_board_download(address, max_picture_bytes);
    if (!page.content_type.starts_with("image/")) {
        if (page.bytes.size() > max_page_bytes) throw Failure{"The file is too large"};
        return read_link_preview(address, page.url, net::decode_page(page.bytes, page.content_type));
    }
    return {{"url", address},    {"title", ""},         {"site", ""},    {"host", host_of(address)},
            {"description", ""}, {"images", {address}}, {"video", false}};
}

}  // namespace vision

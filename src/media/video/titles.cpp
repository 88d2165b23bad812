#include "media/video/titles.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/accents.h"
#include "base/failure.h"
#include "base/text.h"
#include "media/video/fonts.h"

namespace media {

namespace {

constexpr std::size_t most_characters = 160;

int font_size(pictures::Size size) {
    return std::max(24, std::min(size.width, size.height) / 25);
}

std::size_t line_width(pictures::Size size) {
    return std::max(6, static_cast<int>(0.8 * size.width / (0.65 * font_size(size))));
}

// Arrows, signs and emoji that the font lacks.
bool is_undrawable(char32_t c) {
    const bool is_sign = (c >= 0x2190 && c < 0x2200) || (c >= 0x2300 && c < 0x2C00 && c != U'◊');
    return c > 0xFFFF || is_sign || c == 0xFE0F;
}

std::vector<std::string> lines_of(const std::vector<std::string_view>& words, std::size_t width) {
    std::vector<std::string> lines;
    for (std::string_view word : words) {
        const std::size_t length = base::count_characters(word);
        if (!lines.empty() && base::count_characters(lines.back()) + 1 + length <= width) {
            lines.back().append(" ").append(word);
            continue;
        }
        while (base::count_characters(word) > width) {
            lines.emplace_back(base::first_characters(word, width));
            word.remove_prefix(lines.back().size());
        }
        lines.emplace_back(word);
    }
    return lines;
}

void check_title(std::string_view title) {
    if (base::count_characters(title) > most_characters)
        throw Failure{"Titles may contain at most 160 characters"};
    while (!title.empty())
        if (is_undrawable(base::next_character(title)))
            throw Failure{
                "The current caption font does not support emoji. Use plain text for the rendered title"};
}

void add(std::vector<Title>& titles, std::string_view text, const std::optional<TimeSpan>& shown) {
    if (base::trim(text).empty()) return;
    check_title(text);
    titles.push_back({base::join_accents(text), shown});
}

}  // namespace

std::vector<Title> read_slide_captions(const Json& options, const std::vector<TimeSpan>& pieces) {
    std::vector<Title> titles;
    const Json& each = base::member(options, "slideCaptions");
    if (!each.is_array()) {
        add(titles, base::text(options, "caption"), std::nullopt);
        return titles;
    }
    if (each.size() != pieces.size()) throw Failure{"Each slide needs its own title entry"};
    for (std::size_t i = 0; i < pieces.size(); ++i) {
        if (!each[i].is_string()) throw Failure{"Slide title must be text"};
        add(titles, each[i].get_ref<const std::string&>(),
            pieces.size() > 1 ? std::optional{pieces[i]} : std::nullopt);
    }
    return titles;
}

std::string wrap_title(std::string_view title, pictures::Size size) {
    const std::vector<std::string_view> words = base::words(title);
    std::size_t width = line_width(size);
    std::vector<std::string> lines = lines_of(words, width);
    // As narrow as this number of lines and the longest word allow, so that they are of one length.
    std::size_t longest = 0;
    for (const std::string_view word : words)
        longest = std::max(longest, base::count_characters(word));
    while (--width >= longest) {
        std::vector<std::string> narrower = lines_of(words, width);
        if (narrower.size() > lines.size()) break;
        lines = std::move(narrower);
    }
    return base::join(lines, "\n");
}

std::string draw_titles(Studio& studio, const std::vector<Title>& titles, pictures::Size size) {
    std::string filters;
    if (!titles.empty() && !std::filesystem::exists(title_font)) throw Failure{"Caption font is unavailable"};
    for (std::size_t i = 0; i < titles.size(); ++i) {
        const auto& [text, shown] = titles[i];
        // From a file, so that nothing in a title is an instruction.
        const std::string file = fmt::format("caption-{}.txt", i);
        base::or_say("Cannot prepare caption", [&] { studio.write(file, wrap_title(text, size)); });
        filters += fmt::format(
            ",drawtext=fontfile={}:textfile={}:expansion=none:fontsize={}:line_spacing=6:fontcolor=white:"
            "box=1:boxcolor=black@0.65:boxborderw=16:x=(w-text_w)/2:y=h*0.12{}",
            title_font, file, font_size(size), shown ? build_overlay_enable_expression(*shown) : "");
    }
    return filters;
}

}  // namespace media

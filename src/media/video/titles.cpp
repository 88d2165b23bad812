#include "media/video/titles.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

#include "base/accents.h"
#include "base/failure.h"
#include "base/text.h"
#include "media/video/captions.h"
#include "media/video/fonts.h"

namespace media {

namespace {

constexpr std::size_t max_characters = 160;

int font_size(pictures::Size size) {
    return std::max(24, std::min(size.width, size.height) / 25);
}

std::size_t line_width(pictures::Size size) {
    return std::max(6, static_cast<int>(0.8 * size.width / (0.65 * font_size(size))));
}

// Whether the character is an arrow, a symbol or an emoji that the font lacks.
bool is_unsupported(char32_t c) {
    const bool is_symbol = (c >= 0x2190 && c < 0x2200) || (c >= 0x2300 && c < 0x2C00 && c != U'◊');
    return c > 0xFFFF || is_symbol || c == 0xFE0F;
}

// Whether OpenBrowser Sans has the character. It covers the Latin, Greek and Cyrillic scripts.
bool is_in_title_font(char32_t c) {
    return c < 0x0530 || (c >= 0x1E00 && c < 0x2E80) || (c >= 0xFB00 && c < 0xFB07);
}
bool is_in_title_font(std::string_view text) {
    while (!text.empty())
        if (!is_in_title_font(base::next_character(text))) return false;
    return true;
}

// East Asian characters are twice as wide.
std::size_t width_of(char32_t c) {
    const bool is_wide = (c >= 0x1100 && c < 0x1200) || (c >= 0x2E80 && c < 0xA4D0) ||
                         (c >= 0xAC00 && c < 0xD7B0) || (c >= 0xF900 && c < 0xFB00) ||
                         (c >= 0xFE30 && c < 0xFE50) || (c >= 0xFF00 && c < 0xFF61);
    return is_wide ? 2 : 1;
}
std::size_t width_of(std::string_view text) {
    std::size_t width = 0;
    while (!text.empty())
        width += width_of(base::next_character(text));
    return width;
}

// Cuts off the part of a word that fits into a line. Adds a hyphen if the cut is between letters.
std::string split_word(std::string_view& word, std::size_t width) {
    constexpr std::size_t min_rest = 3;
    std::string part;
    char32_t last = 0;
    for (std::size_t used_width = 0; base::count_characters(word) > min_rest;) {
        std::string_view rest = word;
        const char32_t c = base::next_character(rest);
        used_width += width_of(c);
        if (used_width >= width && !part.empty()) break;
        part.append(word.substr(0, word.size() - rest.size()));
        word = rest;
        last = c;
    }
    std::string_view rest = word;
    const bool splits_letters = is_in_title_font(last) && base::is_alphanumeric(last) &&
                                base::is_alphanumeric(base::next_character(rest));
    return splits_letters ? part + '-' : part;
}

std::vector<std::string> wrap_words(const std::vector<std::string_view>& words, std::size_t width) {
    std::vector<std::string> lines;
    for (std::string_view word : words) {
        if (!lines.empty() && width_of(lines.back()) + 1 + width_of(word) <= width) {
            lines.back().append(" ").append(word);
            continue;
        }
        while (width_of(word) > width)
            lines.push_back(split_word(word, width));
        lines.emplace_back(word);
    }
    return lines;
}

void check_title(std::string_view title) {
    if (base::count_characters(title) > max_characters)
        throw Failure{"Titles may contain at most 160 characters"};
    while (!title.empty())
        if (is_unsupported(base::next_character(title)))
            throw Failure{
                "The current caption font does not support emoji. Use plain text for the rendered title"};
}

void add_title(std::vector<Title>& titles, std::string_view text, const std::optional<TimeSpan>& span) {
    if (base::trim(text).empty()) return;
    check_title(text);
    titles.push_back({base::compose_accents(text), span});
}

}  // namespace

std::vector<Title> read_slide_captions(const Json& options, const std::vector<TimeSpan>& segment_times) {
    std::vector<Title> titles;
    const Json& each = base::member(options, "slideCaptions");
    if (!each.is_array()) {
        add_title(titles, base::text(options, "caption"), std::nullopt);
        return titles;
    }
    if (each.size() != segment_times.size()) throw Failure{"Each slide needs its own title entry"};
    for (std::size_t i = 0; i < segment_times.size(); ++i) {
        if (!each[i].is_string()) throw Failure{"Slide title must be text"};
        add_title(titles, each[i].get_ref<const std::string&>(),
                  segment_times.size() > 1 ? std::optional{segment_times[i]} : std::nullopt);
    }
    return titles;
}

std::string wrap_title(std::string_view title, pictures::Size size) {
    const std::vector<std::string_view> words = base::words(title);
    std::size_t width = line_width(size);
    std::vector<std::string> lines = wrap_words(words, width);
    // Narrow the lines as far as their number and the longest word allow, to get similar lengths.
    std::size_t longest_word = 0;
    for (const std::string_view word : words)
        longest_word = std::max(longest_word, width_of(word));
    while (--width >= longest_word) {
        std::vector<std::string> narrower = wrap_words(words, width);
        if (narrower.size() > lines.size()) break;
        lines = std::move(narrower);
    }
    return base::join(lines, "\n");
}

namespace {

// Returns the title as a subtitle script, for letters that the title font lacks. As with captions, the engine
// then joins and orders them and finds a font for each.
std::string build_script(const Title& title, pictures::Size size) {
    constexpr double line_height = 1.36;  // relative to the font size; subtitle scripts measure fonts by it
    constexpr double always = 10'000;
    const TimeSpan span = title.span.value_or(TimeSpan{0, always});
    std::string text;
    for (const char c : wrap_title(title.text, size)) {
        if (c == '\n')
            text += "\\N";
        else if (c != '\\' && c != '{' && c != '}')  // commands
            text += c;
    }
    return fmt::format(
        "[Script Info]\nScriptType: v4.00+\nPlayResX: {0}\nPlayResY: {1}\nWrapStyle: 2\n\n[V4+ Styles]\n"
        "Format: Name, Fontname, Fontsize, PrimaryColour, BackColour, OutlineColour, BorderStyle, Outline, "
        "Shadow, Alignment, MarginL, MarginR, MarginV, Encoding\n"
        "Style: Title,{2},{3},&H00FFFFFF,&H59000000,&H00000000,4,0,16,8,0,0,{4},-1\n\n[Events]\n"
        "Format: Layer, Start, End, Style, Text\nDialogue: 0,{5},{6},Title,{7}\n",
        size.width, size.height, caption_font, std::lround(font_size(size) * line_height),
        std::lround(size.height * 0.12), format_script_time(span.start), format_script_time(span.end), text);
}

// Fails if no font has all letters of the title. The engine looks for fonts only when it draws, so this
// renders a frame from the middle of the time in which the title is shown.
void check_fonts(EngineSession& engine, const Title& title, const std::string& filter) {
    const TimeSpan span = title.span.value_or(TimeSpan{});
    const std::string moment = format_seconds((span.start + span.end) / 2);
    const std::string report =
        engine.run({"-f", "lavfi", "-i", "color=s=64x64:d=0.1", "-vf",
                    fmt::format("setpts=PTS+{}/TB,{}", moment, filter), "-frames:v", "1", "-f", "null", "-"},
                   EngineSession::info);
    if (report.find("failed to find any fallback with glyph") != std::string::npos)
        throw Failure{"No font on this computer has all letters of this title"};
}

std::string other_fonts_filter(EngineSession& engine, const Title& title, pictures::Size size,
                               const std::string& name) {
    const std::string file = name + ".ass";
    base::or_fail("Cannot prepare caption", [&] { engine.write(file, build_script(title, size)); });
    const std::string filter = fmt::format("ass={}:fontsdir={}", file, fonts_folder);
    check_fonts(engine, title, filter);
    return ',' + filter;
}

std::string title_font_filter(EngineSession& engine, const Title& title, pictures::Size size,
                              const std::string& name) {
    if (!std::filesystem::exists(title_font)) throw Failure{"Caption font is unavailable"};
    // Passed in a file, so that the title can't contain filter syntax.
    const std::string file = name + ".txt";
    base::or_fail("Cannot prepare caption", [&] { engine.write(file, wrap_title(title.text, size)); });
    return fmt::format(
        ",drawtext=fontfile={}:textfile={}:expansion=none:fontsize={}:line_spacing=6:fontcolor=white:"
        "box=1:boxcolor=black@0.65:boxborderw=16:x=(w-text_w)/2:y=h*0.12{}",
        title_font, file, font_size(size), title.span ? build_overlay_enable_expression(*title.span) : "");
}

}  // namespace

std::string build_title_filters(EngineSession& engine, const std::vector<Title>& titles,
                                pictures::Size size) {
    std::string filters;
    for (std::size_t i = 0; i < titles.size(); ++i) {
        const auto build_filter = is_in_title_font(titles[i].text) ? title_font_filter : other_fonts_filter;
        filters += build_filter(engine, titles[i], size, fmt::format("caption-{}", i));
    }
    return filters;
}

}  // namespace media

#include "media/video/captions.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

#include "base/text.h"
#include "media/video/fonts.h"

namespace media {

namespace {

constexpr std::size_t max_words = 5;  // per line
constexpr double max_pause = 0.6;
constexpr double letter_width = 0.58;     // relative to the font size, with some margin
constexpr double max_letter_width = 0.5;  // highest average in a word, relative to the font size

struct Layout {
    int font_size;
    int outline;
    int side_margin;
    int bottom_margin;
    double text_width;       // width between the margins
    std::size_t line_width;  // in characters
};

int rounded(double value) {
    return static_cast<int>(std::lround(value));
}

// Returns the text layout for a picture size. Upright videos get larger margins: apps cover their edges.
Layout layout_of(pictures::Size size) {
    const double width = size.width;
    const double height = size.height;
    const bool is_tall = height / width >= 1.7;
    Layout layout{};
    layout.side_margin = rounded(is_tall ? 180 * height / 1920 : 0.06 * width);
    layout.bottom_margin = rounded(is_tall ? 500 * height / 1920 : height * (width > height ? 0.08 : 0.12));
    layout.font_size = std::clamp(rounded(std::min(width, height) / 13), 28, 96);
    layout.outline = std::max(2, rounded(layout.font_size / 9.0));
    layout.text_width = std::max(0, size.width - 2 * layout.side_margin);
    layout.line_width =
        std::clamp(static_cast<int>(layout.text_width / (layout.font_size * letter_width)), 8, 30);
    return layout;
}

bool begins_word(std::string_view text, std::string_view trimmed) {
    if (!base::is_space(base::next_character(text))) return false;
    while (!trimmed.empty())
        if (base::is_alphanumeric(base::next_character(trimmed))) return true;
    return false;
}

bool ends_sentence(std::string_view word) {
    return word.ends_with('.') || word.ends_with('!') || word.ends_with('?') || word.ends_with("…");
}

std::size_t width_of(const std::vector<CaptionWord>& line) {
    std::size_t width = line.size() - 1;
    for (const CaptionWord& word : line)
        width += base::count_characters(word.text);
    return width;
}

std::vector<std::vector<CaptionWord>> lines_of(const std::vector<CaptionWord>& words,
                                               std::size_t line_width) {
    std::vector<std::vector<CaptionWord>> lines;
    for (const CaptionWord& word : words) {
        const bool is_new = lines.empty() || lines.back().size() == max_words ||
                            width_of(lines.back()) + 1 + base::count_characters(word.text) > line_width ||
                            word.start - lines.back().back().end > max_pause ||
                            ends_sentence(lines.back().back().text);
        if (is_new) lines.emplace_back();
        lines.back().push_back(word);
    }
    return lines;
}

// Removes characters that the script would read as commands.
std::string clean(std::string_view word) {
    std::string cleaned;
    while (!word.empty()) {
        const char32_t c = base::next_character(word);
        if (c == '\\' || c == '{' || c == '}')
            cleaned += ' ';
        else if (!base::is_control(c))
            base::append_character(cleaned, c);
    }
    return cleaned;
}

// Events of the subtitle script. They never overlap, since the engine would draw both lines above each other.
class Events {
  public:
    void add(double start, double end, std::string_view text) {
        start = std::max(start, last_end_);
        if (end - start < 0.01) return;
        script_ += fmt::format("Dialogue: 0,{},{},Default,,0,0,0,,{}\n", format_script_time(start),
                               format_script_time(end), text);
        last_end_ = end;
    }
    const std::string& script() const { return script_; }

  private:
    std::string script_;
    double last_end_ = 0;
};

// Returns a command for a smaller font if the line, usually one long word, is too wide; otherwise empty.
std::string font_size_command(const std::vector<CaptionWord>& line, const Layout& layout) {
    const int size =
        static_cast<int>(layout.text_width / (static_cast<double>(width_of(line)) * max_letter_width));
    return size < layout.font_size ? fmt::format("{{\\fs{}}}", size) : "";
}

std::string format_line(const std::vector<CaptionWord>& line, const CaptionWord* spoken_word) {
    std::string text;
    for (const CaptionWord& word : line) {
        if (!text.empty()) text += ' ';
        text += &word == spoken_word ? "{\\c&H0000DCFF&}" + clean(word.text) + "{\\c&H00FFFFFF&}"
                                     : clean(word.text);
    }
    return text;
}

void add_line(Events& events, const std::vector<CaptionWord>& line, const Layout& layout, bool is_karaoke) {
    const std::string size = font_size_command(line, layout);
    const CaptionWord& first = line.front();
    const CaptionWord& last = line.back();
    if (!is_karaoke) {
        events.add(first.start, std::max(last.end, first.start + 0.25), size + format_line(line, nullptr));
        return;
    }
    for (const CaptionWord& word : line) {
        const double end = &word == &last ? std::max(word.end, word.start + 0.25)
                                          : std::max((&word + 1)->start, word.start + 0.05);
        events.add(word.start, end, size + format_line(line, &word));
    }
}

}  // namespace

std::string format_script_time(double seconds) {
    const long hundredths = std::lround(std::max(0.0, seconds) * 100);
    return fmt::format("{}:{:02}:{:02}.{:02}", hundredths / 360000, hundredths / 6000 % 60,
                       hundredths / 100 % 60, hundredths % 100);
}

std::vector<CaptionWord> build_caption_words(const std::vector<SpokenPiece>& pieces) {
    std::vector<CaptionWord> words;
    for (const auto& [text, start, end] : pieces) {
        const std::string_view trimmed = base::trim(text);
        // The recognizer writes its markers in brackets.
        if (trimmed.empty() || trimmed.starts_with('<') || trimmed.starts_with('[')) continue;
        if (words.empty() || begins_word(text, trimmed)) {
            words.push_back({std::string{trimmed}, start, std::max(start, end)});
        } else {
            words.back().text += trimmed;
            words.back().end = std::max(words.back().end, end);
        }
    }
    for (std::size_t i = 1; i < words.size(); ++i)
        words[i - 1].end = std::min(words[i - 1].end, words[i].start);
    return words;
}

std::string build_caption_subtitle_script(const std::vector<CaptionWord>& words, pictures::Size size,
                                          bool is_karaoke) {
    const Layout layout = layout_of(size);
    Events events;
    for (const auto& line : lines_of(words, layout.line_width))
        add_line(events, line, layout, is_karaoke);
    return fmt::format(
        "[Script Info]\n"
        "ScriptType: v4.00+\n"
        "PlayResX: {}\n"
        "PlayResY: {}\n"
        "WrapStyle: 0\n"
        "ScaledBorderAndShadow: yes\n"
        "\n"
        "[V4+ Styles]\n"
        "Format: Name, Fontname, Fontsize, PrimaryColour, SecondaryColour, OutlineColour, BackColour, Bold, "
        "Italic, Underline, StrikeOut, ScaleX, ScaleY, Spacing, Angle, BorderStyle, Outline, Shadow, "
        "Alignment, "
        "MarginL, MarginR, MarginV, Encoding\n"
        "Style: "
        "Default,{},{},&H00FFFFFF,&H0000DCFF,&H00000000,&H64000000,-1,0,0,0,100,100,0,0,1,{},1,2,{},{},{},1\n"
        "\n"
        "[Events]\n"
        "Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text\n"
        "{}",
        size.width, size.height, caption_font, layout.font_size, layout.outline, layout.side_margin,
        layout.side_margin, layout.bottom_margin, events.script());
}

}  // namespace media

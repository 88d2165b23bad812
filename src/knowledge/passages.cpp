#include "knowledge/passages.h"

#include "base/text.h"

namespace knowledge {

namespace {

constexpr std::size_t most_characters = 1200;

class Splitter {
  public:
    void add_line(std::string_view line) {
        const std::size_t length = base::count_characters(line);
        make_room(length);
        if (length > most_characters) {
            add_sentences(line);
            return;
        }
        if (!passage_.empty()) append("\n", 1);
        append(line, length);
    }
    std::vector<std::string> finish() {
        end_passage();
        return std::move(passages_);
    }

  private:
    void add_sentences(std::string_view line) {
        while (!line.empty()) {
            const std::size_t end = line.find_first_of(".!?");
            const std::string_view sentence = line.substr(0, end == line.npos ? end : end + 1);
            line.remove_prefix(sentence.size());
            add_sentence(sentence);
        }
        start_with(std::string{base::trim(passage_)});  // the next lines are added to the rest
    }
    void add_sentence(std::string_view sentence) {
        const std::size_t length = base::count_characters(sentence);
        make_room(length);
        if (length <= most_characters) {
            append(sentence, length);
            return;
        }
        while (!sentence.empty()) {
            const std::string_view part = base::first_characters(sentence, most_characters);
            append(part, most_characters);
            end_passage();
            sentence.remove_prefix(part.size());
        }
    }
    void make_room(std::size_t length) {
        if (length_ + length > most_characters) end_passage();
    }
    void append(std::string_view text, std::size_t length) {
        passage_ += text;
        length_ += length;
    }
    void end_passage() {
        if (const std::string_view text = base::trim(passage_); !text.empty()) passages_.emplace_back(text);
        start_with({});
    }
    void start_with(std::string text) {
        passage_ = std::move(text);
        length_ = base::count_characters(passage_);
    }

    std::vector<std::string> passages_;
    std::string passage_;     // the current one
    std::size_t length_ = 0;  // in characters
};

}  // namespace

std::vector<std::string> split_into_passages(std::string_view text) {
    Splitter splitter;
    for (const std::string_view line : base::split(text, '\n')) {
        if (const std::string clean = base::collapse(line); !clean.empty()) splitter.add_line(clean);
    }
    return splitter.finish();
}

}  // namespace knowledge

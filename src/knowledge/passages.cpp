#include "knowledge/passages.h"

#include "base/text.h"

namespace knowledge {

namespace {

constexpr std::size_t max_characters = 1200;

class Splitter {
  public:
    void add_line(std::string_view line) {
        const std::size_t length = base::count_characters(line);
        end_passage_if_full(length);
        if (length > max_characters) {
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
        reset(std::string{base::trim(passage_)});  // the next lines are added to the rest
    }
    void add_sentence(std::string_view sentence) {
        const std::size_t length = base::count_characters(sentence);
        end_passage_if_full(length);
        if (length <= max_characters) {
            append(sentence, length);
            return;
        }
        while (!sentence.empty()) {
            const std::string_view part = base::first_characters(sentence, max_characters);
            append(part, max_characters);
            end_passage();
            sentence.remove_prefix(part.size());
        }
    }
    void end_passage_if_full(std::size_t length) {
        if (length_ + length > max_characters) end_passage();
    }
    void append(std::string_view text, std::size_t length) {
        passage_ += text;
        length_ += length;
    }
    void end_passage() {
        if (const std::string_view text = base::trim(passage_); !text.empty()) passages_.emplace_back(text);
        reset({});
    }
    void reset(std::string text) {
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
        if (const std::string clean = base::collapse_spaces(line); !clean.empty()) splitter.add_line(clean);
    }
    return splitter.finish();
}

}  // namespace knowledge

#include "import/gemini.h"

#include <algorithm>
#include <map>

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "import/json_stream_reader.h"
#include "import/names.h"
#include "import/streams.h"

namespace imports {

namespace {

constexpr const char* too_large = "Conversation data exceeds 1 GiB decompressed limit";

// Returns only the members that are used, since a long history has very many entries.
Json used_members(const Json& entry) {
    Json used = Json::object();
    for (const char* const key : {"time", "title", "safeHtmlItem", "subtitles", "attachedFiles"})
        if (const Json& value = base::member(entry, key); !value.is_null()) used[key] = value;
    return used;
}

class Activity {
  public:
    // Fails with `not_a_list` if the stream contains anything else.
    void add_list(Stream stream, const char* not_a_list) {
        const auto counted = [this, stream = std::move(stream)](char* bytes, std::size_t max_bytes) {
            const std::size_t count = stream(bytes, max_bytes);
            bytes_ += count;
            return count;
        };
        JsonStreamReader json{counted, not_a_list};
        read_array(json, [&](std::string text) {
            if (bytes_ > gibibyte) throw Failure{too_large};
            const std::optional<Json> entry = parse_value(std::move(text));
            if (!entry) throw Failure{not_a_list};
            entries.push_back(used_members(*entry));
        });
        if (json.peek() != '\0') throw Failure{not_a_list};
    }

    std::vector<Json> entries;

  private:
    std::uint64_t bytes_ = 0;  // total of all archive members
};

void read_archive(int file, Activity& activity) {
    const archives::ArchiveReader archive = open_archive(file);
    bool has_html = false;
    for (std::size_t i = 0; i < archive.members.size(); ++i) {
        const std::string& name = archive.members[i].name;
        if (is_gemini_activity(name)) {
            activity.add_list(open_member(archive, i, gibibyte),
                              "The Gemini file in the ZIP is not a list of activity");
        } else if (is_gemini_html(name)) {
            has_html = true;
        }
    }
    if (activity.entries.empty() && has_html) throw Failure{gemini_html_message};
}

std::string_view prompt_of(const Json& entry) {
    std::string_view title = base::text(entry, "title");
    for (const std::string_view prefix : {"Prompted ", "Prompted: ", "Zadaný dotaz: ", "Zadáno: "}) {
        if (!title.starts_with(prefix)) continue;
        title.remove_prefix(prefix.size());
        break;
    }
    return base::trim(title);
}

// Returns the text of a page that Gemini wrote. It is in `subtitles`, where other entries have notes.
std::string canvas_text(const Json& entry) {
    if (!base::text(entry, "title").starts_with("Created Gemini Canvas")) return {};
    std::vector<std::string> texts;
    for (const Json& part : base::array(entry, "subtitles"))
        if (const std::string_view text = base::trim(base::text(part, "name")); !text.empty())
            texts.emplace_back(text);
    return base::join(texts, "\n\n");
}

std::string answer_of(const Json& entry) {
    std::vector<std::string> texts;
    for (const Json& part : base::array(entry, "safeHtmlItem")) {
        std::string text = plain_text(base::text(part, "html"));
        if (!text.empty()) texts.push_back(std::move(text));
    }
    return texts.empty() ? canvas_text(entry) : base::join(texts, "\n\n");
}

// Returns the attached files with their original names, which are in the notes. In the export, each file has
// another name.
Json files_of(const Json& entry) {
    Json files = Json::array();
    for (const std::string& file : base::texts(entry, "attachedFiles")) {
        std::string_view name = file;
        for (const Json& note : base::array(entry, "subtitles"))
            if (base::text_equals(note, "url", file)) name = base::text(note, "name");
        name.remove_prefix(std::min(name.find_first_not_of("- "), name.size()));
        files.push_back({{"file", file}, {"name", name}});
    }
    return files;
}

struct TimedEntry {
    std::int64_t milliseconds;
    const Json* entry;
};

std::optional<std::int64_t> milliseconds_of(std::string_view time) {
    const std::optional<std::int64_t> seconds = base::parse_date_time(time);
    if (!seconds) return std::nullopt;
    std::int64_t fraction = 0;
    if (const std::size_t dot = time.find('.'); dot != std::string_view::npos) {
        std::int64_t unit = 100;
        for (std::size_t i = dot + 1; i < time.size() && time[i] >= '0' && time[i] <= '9'; ++i, unit /= 10)
            fraction += unit * (time[i] - '0');
    }
    return *seconds * 1000 + fraction;
}

Json message(const std::string& time, const char* id_suffix, const char* role, std::string text) {
    return {{"id", time + id_suffix}, {"role", role}, {"content", std::move(text)}, {"timestamp", time}};
}

Json conversation_of(const std::string& day, std::vector<TimedEntry>& timed_entries) {
    constexpr std::size_t title_length = 60;
    std::ranges::stable_sort(timed_entries, {}, &TimedEntry::milliseconds);
    Json messages = Json::array();
    for (const auto& [at, entry] : timed_entries) {
        const std::string time{base::text(*entry, "time")};
        messages.push_back(message(time, "-u", "user", std::string{prompt_of(*entry)}));
        if (Json files = files_of(*entry); !files.empty()) messages.back()["files"] = std::move(files);
        std::string answer = answer_of(*entry);
        if (!answer.empty()) messages.push_back(message(time, "-a", "assistant", std::move(answer)));
    }
    const Json& first = *timed_entries.front().entry;
    return {{"id", "gemini-" + day},
            {"title", day + ' ' + std::string{base::first_characters(prompt_of(first), title_length)}},
            {"create_time", first["time"]},
            {"messages", std::move(messages)}};
}

std::vector<Json> gemini_conversations(const std::vector<Json>& activity) {
    std::map<std::string, std::vector<TimedEntry>> days;
    for (const Json& entry : activity) {
        const std::string_view time = base::text(entry, "time");
        const std::optional<std::int64_t> at = milliseconds_of(time);
        if (at && !prompt_of(entry).empty()) days[std::string{time.substr(0, 10)}].push_back({*at, &entry});
    }
    std::vector<Json> conversations;
    for (auto& [day, timed_entries] : days)
        conversations.push_back(conversation_of(day, timed_entries));
    return conversations;
}

}  // namespace

std::string plain_text(std::string_view html) {
    static constexpr std::string_view block_tags[] = {"p", "div", "br", "li", "h1", "h2", "h3", "tr"};
    std::string text;
    while (!html.empty()) {
        const std::size_t tag = std::min(html.find('<'), html.size());
        text += html.substr(0, tag);
        html.remove_prefix(tag);
        const std::size_t end = html.find('>');
        if (end == std::string_view::npos) break;
        std::string_view name = html.substr(1, end - 1);
        // Separates table cells, whose texts would otherwise become one word.
        if (name == "/td" || name == "/th") text += '\t';
        name.remove_prefix(std::min(name.find_first_not_of('/'), name.size()));
        name = name.substr(0, name.find_first_of("/ "));
        if (std::ranges::count(block_tags, base::ascii_lower(name)) > 0 && !text.ends_with('\n'))
            text += '\n';
        html.remove_prefix(end + 1);
    }
    constexpr std::pair<const char*, const char*> html_entities[] = {
        {"&lt;", "<"}, {"&gt;", ">"}, {"&quot;", "\""}, {"&#39;", "'"}, {"&nbsp;", " "}, {"&amp;", "&"}};
    for (const auto& [entity, character] : html_entities)
        text = base::replace_all(std::move(text), entity, character);
    return std::string{base::trim(text)};
}

void read_gemini_activity(const std::filesystem::path& path, const Consumer& consume) {
    OpenFile opened = open_file(path, "Cannot open the selected export", "Cannot open the selected export");
    Activity activity;
    if (lower_extension(path.native()) == "zip") {
        read_archive(opened.file.get(), activity);
    } else {
        activity.add_list(bounded(file_stream(std::move(opened.file)), gibibyte),
                          "This file is not a Gemini activity list in JSON");
    }
    std::vector<Json> conversations = gemini_conversations(activity.entries);
    if (conversations.empty()) throw Failure{"No Gemini activity found in this export"};
    for (Json& conversation : conversations)
        consume(make_record(std::move(conversation)));
}

}  // namespace imports

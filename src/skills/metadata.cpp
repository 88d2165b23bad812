#include <algorithm>
#include <set>

#include "base/text.h"
#include "skills/package.h"

namespace skills {

namespace {

constexpr const char* only_literal = "Only literal descriptive metadata values are supported";
constexpr std::string_view structured = "[{!&*";

bool is_literal(std::string_view value) {
    return !value.empty() && structured.find(value.front()) == structured.npos;
}

std::string without_quotes(std::string_view value) {
    constexpr std::string_view quotes = "\"'";
    const std::size_t first = value.find_first_not_of(quotes);
    if (first == value.npos) return {};
    return std::string{value.substr(first, value.find_last_not_of(quotes) - first + 1)};
}

bool has_only(std::string_view text, std::string_view allowed) {
    return !text.empty() && std::ranges::all_of(text, [&](char c) {
        return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || allowed.find(c) != allowed.npos;
    });
}

// Whether the line contains a character that YAML treats as a line break, which could hide another field.
bool has_hidden_break(std::string_view line) {
    constexpr std::string_view breaks[] = {"\r", "\u0085", "\u2028", "\u2029"};
    return std::ranges::any_of(breaks, [&](std::string_view one) { return line.find(one) != line.npos; });
}

bool is_name(std::string_view name) {
    return has_only(name, "-") && name.size() <= 64 && !name.starts_with('-') && !name.ends_with('-');
}

class MetadataReader {
  public:
    Metadata read(std::string_view text) {
        if (!text.starts_with("---\n")) {
            metadata_.reasons = {"A native skill requires name and description metadata"};
            return std::move(metadata_);
        }
        text.remove_prefix(4);
        const std::vector<std::string_view> lines = base::lines(text);
        const auto end = std::ranges::find(lines, "---");
        std::for_each(lines.begin(), end, [&](std::string_view line) { read_line(line); });
        if (end == lines.end()) add_reason("Missing closing skill metadata marker");
        metadata_.name = base::text(metadata_.fields, "name");
        if (!is_name(metadata_.name) || base::trim(base::text(metadata_.fields, "description")).empty())
            add_reason("Use a lowercase skill name and a nonempty description");
        return std::move(metadata_);
    }

  private:
    void add_reason(std::string reason) { metadata_.reasons.push_back(std::move(reason)); }

    void read_line(std::string_view line) {
        if (has_hidden_break(line)) add_reason("Unsupported skill metadata syntax");
        const std::string_view start = base::trim(line);
        if (start.empty() || start.front() == '#') return;
        if (line.find('\t') != line.npos || std::string_view{"!&*"}.find(start.front()) != start.npos ||
            line.find("<<:") != line.npos) {
            add_reason("Unsupported YAML aliases/tags or indentation");
        } else if (line.front() == ' ') {
            continue_field(start);
        } else if (const std::size_t colon = line.find(':'); colon == line.npos) {
            add_reason("Unsupported skill metadata syntax");
        } else {
            start_field(std::string{line.substr(0, colon)}, base::trim(line.substr(colon + 1)));
        }
    }

    void start_field(const std::string& key, std::string_view value) {
        constexpr std::string_view blocks[] = {">", "|", ">-", "|-"};
        constexpr std::string_view plain[] = {"name", "description", "license", "compatibility"};
        field_ = key;
        if (!seen_keys_.insert(key).second) add_reason("Duplicate skill metadata field");
        if (key == "description" && std::ranges::count(blocks, value) > 0) {
            metadata_.fields[key] = "";
            field_ = block;
        } else if (std::ranges::count(plain, key) > 0) {
            if (is_literal(value))
                metadata_.fields[key] = without_quotes(value);
            else
                add_reason(only_literal);
        } else if (key == "metadata" && value.empty()) {
            metadata_.fields[key] = Json::object();
        } else {
            add_reason("Skill directive '" + key +
                       "' requires a permission-aware adapter; it is not enabled");
        }
    }

    // Reads an indented line, which belongs to the field above it.
    void continue_field(std::string_view line) {
        if (field_ == block) {
            const std::string unfinished = std::string{base::text(metadata_.fields, "description")} + ' ';
            metadata_.fields["description"] = base::trim(unfinished + std::string{line});
        } else if (field_ == "metadata") {
            add_entry(line);
        } else {
            add_reason(
                "Unsupported multiline metadata; only description blocks and flat metadata are supported");
        }
    }

    void add_entry(std::string_view line) {
        const std::size_t colon = line.find(':');
        const std::string key{line.substr(0, colon)};
        const std::string_view value =
            colon == line.npos ? std::string_view{} : base::trim(line.substr(colon + 1));
        if (!has_only(base::ascii_lower(key), "-_.") || !is_literal(value)) {
            add_reason("Only a flat string metadata map is supported");
            return;
        }
        Json& entries = metadata_.fields["metadata"];
        if (entries.contains(key)) add_reason("Duplicate descriptive metadata key");
        entries[key] = without_quotes(value);
    }

    static constexpr std::string_view block = "description:";  // no key contains a colon
    Metadata metadata_;
    std::set<std::string> seen_keys_;
    std::string field_;
};

}  // namespace

Metadata read_metadata(std::string_view text) {
    return MetadataReader{}.read(text);
}

}  // namespace skills

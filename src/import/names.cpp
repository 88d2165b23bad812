#include "import/names.h"

#include <algorithm>

#include "base/text.h"

namespace imports {

namespace {

bool is_ascii_alphanumeric(char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// Whether the member is one of the "._" files that macOS adds to archives.
bool is_macos_metadata(std::string_view member) {
    return base_name(member).starts_with("._");
}

bool is_gemini_member(std::string_view member, std::string_view extension) {
    const std::string lower = base::lower(member);
    return !is_macos_metadata(member) && lower.find("gemini") != std::string::npos &&
           lower.ends_with(extension);
}

}  // namespace

std::string_view base_name(std::string_view name) {
    return name.substr(name.rfind('/') + 1);
}

std::string lower_base_name(std::string_view name) {
    return base::ascii_lower(base_name(name));
}

std::string lower_extension(std::string_view name) {
    const std::string_view last = base_name(name);
    const std::size_t dot = last.rfind('.');
    if (dot == std::string_view::npos || dot == 0 || last == "..") return {};
    return base::ascii_lower(last.substr(dot + 1));
}

bool is_conversations_file(std::string_view name) {
    if (name == "conversations.json") return true;
    return (name.starts_with("conversations-") || name.starts_with("conversations_")) &&
           name.ends_with(".json");
}

bool is_gemini_activity(std::string_view member) {
    return is_gemini_member(member, ".json");
}

bool is_gemini_html(std::string_view member) {
    return is_gemini_member(member, ".html");
}

bool is_gemini_file(std::string_view member) {
    return is_gemini_member(member, "") && !is_gemini_html(member) && !is_gemini_activity(member);
}

bool is_session_member(std::string_view member) {
    std::string name = base::ascii_lower(member);
    std::ranges::replace(name, '\\', '/');
    if (!name.ends_with(".jsonl")) return false;
    return std::ranges::none_of(base::split(name, '/'),
                                [](std::string_view part) { return part.starts_with('.'); });
}

std::optional<std::string_view> export_part(std::string_view member) {
    static constexpr std::string_view parts[] = {"projects", "memories", "frames", "users", "login_history"};
    const std::string name = base::ascii_lower(member);
    const std::string_view last = base_name(name);
    if (!last.ends_with(".json") || is_macos_metadata(last)) return std::nullopt;
    const std::string_view stem = last.substr(0, last.size() - 5);
    for (const std::string_view part : parts) {
        if (stem == part || stem.starts_with(std::string{part} + '-')) return part;
    }
    const std::string_view folder =
        base_name(std::string_view{name}.substr(0, name.size() - std::min(name.size(), last.size() + 1)));
    for (const std::string_view part : {parts[0], parts[1]}) {
        if (folder == part) return part;
    }
    return std::nullopt;
}

std::optional<std::string> chat_file_id(std::string_view member) {
    constexpr std::string_view data = ".dat";
    const std::string_view name = base_name(member);
    if (name.starts_with("file-") || name.starts_with("file_")) {
        const auto* const end = std::find_if_not(name.begin() + 5, name.end(), is_ascii_alphanumeric);
        if (end > name.begin() + 5) return std::string{name.begin(), end};
    }
    if (name.size() > data.size() && name.ends_with(data))
        return std::string{name.substr(0, name.size() - data.size())};
    return std::nullopt;
}

}  // namespace imports

#pragma once

#include <optional>
#include <string>
#include <string_view>

// Recognizes the files and archive members of an export by their names.
namespace imports {

std::string_view base_name(std::string_view name);  // after the last "/"
std::string lower_base_name(std::string_view name);
std::string lower_extension(std::string_view name);  // without the dot; empty for ".json"

bool is_conversations_file(std::string_view lower_base_name);
bool is_gemini_activity(std::string_view member);
bool is_gemini_html(std::string_view member);     // the same activity, exported as HTML
bool is_gemini_file(std::string_view member);     // a picture or file that the activity refers to
bool is_session_member(std::string_view member);  // an agent's session log, except in hidden folders

// Returns "projects", "memories", "frames", "users" or "login_history", nullopt for any other member. Current
// exports have a file for each project and memory, in a folder with that name.
std::optional<std::string_view> export_part(std::string_view member);

// Returns the id by which the messages of a ChatGPT export refer to this file.
std::optional<std::string> chat_file_id(std::string_view member);

}  // namespace imports

#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "promotion/media_store.h"

// The files of the library. What the person chose is only ever read.
namespace promotion {

bool is_media(const std::filesystem::path& file);  // a picture or video that the library takes, by its name

bool is_phone_photo(const std::filesystem::path& file);  // HEIC or AVIF, by its name

// The JPEG that takes the place of a phone's photo, with all of its pixels; nothing for other files.
std::optional<std::string> as_jpeg(const std::filesystem::path& file);

// What people call a copy, without the ending of a file: "Mr. Baker" has none.
std::string title_of(const Json& copy);

// The same as the name of a file, with the kind that agents leave out.
std::string file_name_of(const Json& copy);

// Copies one file into a project's library and gives the copy's record, in which `more` stands too. The run
// that brings it is null for the person's own.
Json import_selected_media(const Library& library, const std::string& project,
                           const std::filesystem::path& file, const Json& run = nullptr,
                           const Json& more = Json::object());

// Between one and twenty files, all looked at before the first is copied. Gives their records.
Json import_chosen_media_files(const store::Profile& profile, const std::string& project,
                               const std::vector<std::filesystem::path>& files);
Json choose_local_media_files(const store::Profile& profile, const std::string& project);  // asks which

// A file of which a page has nothing but the bytes.
Json import_dropped_media(const store::Profile& profile, const std::string& project, const std::string& name,
                          const std::string& base64);

// The pictures and videos among the files that the person gave an agent's run. It may always use them.
std::vector<Json> store_chat_media_attachment(const store::Profile& profile, const std::string& project,
                                              const std::string& run,
                                              const std::vector<std::filesystem::path>& files);

// Removes a copy that nothing uses.
void remove_media_library_copy(const store::Profile& profile, const std::string& id);

// With the project go the records of its media, but for what posts show. Their files stay as long as somebody
// may go back to a copy of the workspace that knows them (app/sweep.cpp).
void forget_media_of(store::Connection& db, std::string_view project);

// Saves a duplicate where the person wants it; gives that place, nothing when they let it be.
std::optional<std::filesystem::path> export_media_library_copy(const store::Profile& profile,
                                                               const std::string& id);

}  // namespace promotion

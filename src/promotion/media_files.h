#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "promotion/media_store.h"

// Files of the media library. The user's original files are only read.
namespace promotion {

bool is_media(const std::filesystem::path& file);  // a supported picture or video, by its extension

bool is_phone_photo(const std::filesystem::path& file);  // HEIC or AVIF, by its extension

// Converts a phone's photo to a JPEG of the same size. Returns nullopt for other files.
std::optional<std::string> phone_photo_to_jpeg(const std::filesystem::path& file);

// Returns the copy's name without the extension of a media file. "Mr. Baker" has none.
std::string title_of(const Json& copy);

// Returns the copy's name as a file name. Adds the extension if it is missing, as in names from agents.
std::string file_name_of(const Json& copy);

// Copies a file into a project's library and returns the record of the copy, which includes the members of
// `more`. `run` is the id of the run that adds it, or null for the user.
Json import_selected_media(const WorkspaceAccess& workspace, const std::string& project,
                           const std::filesystem::path& file, const Json& run = nullptr,
                           const Json& more = Json::object());

// Imports 1 to 20 files and returns their records. Checks all files before it copies the first.
Json import_chosen_media_files(const store::Profile& profile, const std::string& project,
                               const std::vector<std::filesystem::path>& files);
Json choose_local_media_files(const store::Profile& profile, const std::string& project);  // in a file dialog

// Imports a file of which the page has only the content.
Json import_dropped_media(const store::Profile& profile, const std::string& project, const std::string& name,
                          const std::string& base64);

// Returns the library's copies of the pictures and videos that the user attached to a run, importing them if
// necessary. The run may always use them.
std::vector<Json> store_chat_media_attachment(const store::Profile& profile, const std::string& project,
                                              const std::string& run,
                                              const std::vector<std::filesystem::path>& files);

// Removes a copy. Fails if a post, job or task still needs it.
void remove_media_library_copy(const store::Profile& profile, const std::string& id);

// Deletes the media records of a deleted project, except copies that posts show. The files stay as long as a
// backup of the workspace needs them (app/stale_files.cpp).
void delete_project_media(store::Connection& db, std::string_view project);

// Saves a duplicate where the user chooses and returns its path, nullopt if they cancel.
std::optional<std::filesystem::path> export_media_library_copy(const store::Profile& profile,
                                                               const std::string& id);

}  // namespace promotion

#pragma once

#include "store/profile.h"

// Files of each project in one list: those that the user keeps in its folder, those that agents work on, and
// those sent in its chats. The workspace is not locked while files are read or copied.
namespace chat {

// With a `projectId`, returns the contents of one `folder`, or with `find` the files with this name in all
// folders of the project. The `place` "all" combines the user's files with those that agents work on. Without
// a project, returns the first files of each.
Json list_files(const store::Profile& profile, const Json& payload);

// Copies files into the project's folder or a subfolder; with a `place`, into the folder that is listed
// there. A file whose name is taken gets a number. Returns the paths of the copies.
Json add_files(const store::Profile& profile, const Json& payload);

// Opens a file in one of Tavrel's folders. A file that could run is only shown in its folder: {shown: true}.
Json open_file(const store::Profile& profile, const Json& payload);
Json show_file(const store::Profile& profile, const Json& payload);

Json preview_file(const store::Profile& profile, const Json& payload);  // small JPEG in base64, or null

Json open_project_folder(const store::Profile& profile, const Json& payload);  // creates it if it is missing

}  // namespace chat

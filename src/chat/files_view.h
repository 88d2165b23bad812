#pragma once

#include "store/profile.h"

// The files of each project as one list: what people keep in its folder, what agents work on, and what went
// along with its chats. Files are read and copied while the workspace is free for others.
namespace chat {

// With a `projectId` all that one `folder` of it holds; with `find` the files of that name wherever they lie.
// The `place` "all" is its folder as people see it: what they keep there and what agents work on. Without a
// project the first files of each.
Json list_files(const store::Profile& profile, const Json& payload);

// Copies files into the project's folder, or one in it; with a `place` into the folder that is listed there.
// What has a name that is taken gets a number. Gives the paths of the copies.
Json add_files(const store::Profile& profile, const Json& payload);

// Opens what lies in one of Tavrel's places; what could run is only shown: {shown: true}.
Json open_file(const store::Profile& profile, const Json& payload);
Json show_file(const store::Profile& profile, const Json& payload);

Json preview_file(const store::Profile& profile, const Json& payload);  // a small JPEG as base64, or null

Json open_project_folder(const store::Profile& profile, const Json& payload);  // made when it is missing

}  // namespace chat

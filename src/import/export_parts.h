#pragma once

#include <filesystem>

#include "store/workspace.h"

namespace imports {

// What a Claude export holds beside its conversations: projects with their instructions and documents, and
// what Claude remembers. Both read the file; only the second writes, all of it or nothing.
Json preview_export_parts(store::Workspace& workspace, const std::filesystem::path& path);
Json import_export_parts(store::Workspace& workspace, const std::filesystem::path& path);

}  // namespace imports

#pragma once

#include <filesystem>

#include "store/workspace.h"

namespace imports {

// Parts of a Claude export other than conversations: projects with their instructions and documents, and
// Claude's memory. The preview writes nothing; the import writes everything or nothing.
Json preview_export_parts(store::Workspace& workspace, const std::filesystem::path& path);
Json import_export_parts(store::Workspace& workspace, const std::filesystem::path& path);

}  // namespace imports

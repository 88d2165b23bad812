#include "app/setup.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/core.h>

#include "app/about.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/folders.h"

namespace app {

namespace {

bool is_profile_name(std::string_view name) {
    const auto fits = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
    };
    return !name.empty() && name.size() <= 40 && std::all_of(name.begin(), name.end(), fits);
}

}  // namespace

std::optional<Setup> set_up() {
    Setup setup;
    setup.data_folder = platform::data_folder() / identifier;
    setup.folder = setup.data_folder;
    setup.title = "Tavrel — Your AI agent workspace";
    const char* const name = std::getenv("QUARN_WORKSPACE_PROFILE");
    if (name && base::is_utf8(name)) {
        if (!is_profile_name(name)) throw Failure{"Invalid workspace profile name"};
        setup.folder = setup.data_folder / "workspaces" / name;
        setup.title = fmt::format("Tavrel — TEST · {}", name);
    }
    base::make_private_folder(setup.folder);
    return setup;
}

}  // namespace app

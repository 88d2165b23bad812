#include "tools/source/sensitive.h"

#include <algorithm>

#include "base/text.h"

namespace source {

namespace fs = std::filesystem;

namespace {

bool is_sensitive_name(std::string name) {
    name.erase(name.find_last_not_of(". ") + 1);
    name = base::ascii_lower(name);
    constexpr std::string_view names[] = {".git",
                                          ".ssh",
                                          ".aws",
                                          ".azure",
                                          ".codex",
                                          ".gnupg",
                                          ".npmrc",
                                          ".netrc",
                                          "id_rsa",
                                          "id_dsa",
                                          ".claude",
                                          ".gemini",
                                          ".pypirc",
                                          "id_ecdsa",
                                          "auth.json",
                                          "id_ed25519",
                                          "credentials",
                                          "credentials.json",
                                          ".credentials.json",
                                          "oauth_creds.json"};
    constexpr std::string_view endings[] = {".pem", ".key", ".pfx", ".p12"};
    const auto ends = [&](std::string_view ending) { return name.ends_with(ending); };
    return name.find(':') != std::string::npos || name.starts_with(".env") ||
           std::ranges::count(names, name) > 0 || std::ranges::any_of(endings, ends);
}

}  // namespace

bool is_sensitive(const fs::path& path) {
    return std::any_of(path.begin(), path.end(), [](const fs::path& step) {
        return step != "." && step != ".." && is_sensitive_name(step.native());
    });
}

}  // namespace source

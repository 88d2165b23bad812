#include "net/inline_scripts.h"

#include "base/ids.h"
#include "base/text.h"

namespace net {

std::vector<std::string> inline_script_sources(std::string_view page) {
    constexpr std::string_view opening = "<script>";
    std::vector<std::string> sources;
    for (std::size_t at = page.find(opening); at != page.npos;) {
        at += opening.size();
        const std::size_t next = page.find(opening, at);
        const std::string_view part = page.substr(at, next == page.npos ? next : next - at);
        at = next;
        const std::size_t end = part.find("</script>");
        if (end == part.npos) continue;
        // Browsers normalize line ends to LF before they compute the hash.
        std::string script = base::replace_all(std::string{part.substr(0, end)}, "\r\n", "\n");
        script = base::replace_all(std::move(script), "\r", "\n");
        sources.push_back("'sha256-" + base::base64(base::sha256(script)) + "'");
    }
    return sources;
}

}  // namespace net

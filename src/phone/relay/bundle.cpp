#include "phone/relay/bundle.h"

#include <fmt/format.h>

#include "base/ids.h"
#include "base/text.h"

namespace phone {

namespace {

std::vector<std::string> bundled_files() {
    std::vector<std::string> all{"", "manifest.webmanifest", "icon.svg", "icon-180.png", "icon-512.png"};
    for (const char* const subset : {"latin", "latin-ext"})
        for (const int weight : {400, 500, 600, 700, 800})
            all.push_back(fmt::format("font/plus-jakarta-sans-{}-{}-normal.woff2", subset, weight));
    return all;
}

// Returns host and port for the Content-Security-Policy: "relay.example:8080".
std::string_view host_of(std::string_view url) {
    const auto scheme_end = url.find("://");
    if (scheme_end == std::string_view::npos) return {};
    url.remove_prefix(scheme_end + 3);
    return url.substr(0, url.find('/'));
}

}  // namespace

PageBundle build_page_bundle(const Pages& pages, std::string_view relay) {
    PageBundle bundle{.files = Json::object()};
    for (const std::string& name : bundled_files()) {
        const auto file = pages.find("/" + name);
        if (!file || file->status != 200) continue;
        bundle.files[name.empty() ? "app.html" : name] = {
            {"type", net::header(file->headers, "Content-Type")}, {"b64", base::base64(file->body)}};
    }
    std::vector<std::string> lines;
    for (const auto& [name, file] : bundle.files.items())
        for (const std::string& line :
             {name, file["type"].get<std::string>(), file["b64"].get<std::string>()})
            lines.push_back(line);
    bundle.hash = base::sha256_hex(base::join(lines, "\n"));
    constexpr const char* own_source = "connect-src 'self'";
    bundle.policy =
        base::replace_all(pages.policy(), own_source, fmt::format("{} wss://{}", own_source, host_of(relay)));
    return bundle;
}

std::string PageBundle::announcement() const {
    return base::serialize_json({{"t", "bundle-have"}, {"hash", hash}});
}

std::string PageBundle::message() const {
    return base::serialize_json({{"t", "bundle"}, {"hash", hash}, {"files", files}, {"csp", policy}});
}

}  // namespace phone

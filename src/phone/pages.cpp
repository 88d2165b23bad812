#include "phone/pages.h"

#include "base/text.h"
#include "net/inline_scripts.h"

namespace phone {

namespace {

constexpr std::string_view page = "/phone/page.html";
constexpr std::string_view icons = "/project-icons/";
constexpr std::string_view fonts = "/font/";
constexpr std::string_view portraits = "/avatars/";

constexpr struct {
    std::string_view path;
    std::string_view key;
    const char* type;
    const char* cache_control;
} fixed_files[] = {
    {"/", page, "text/html; charset=utf-8", "no-store"},
    {"/manifest.webmanifest", "/phone/manifest.webmanifest", "application/manifest+json", "no-store"},
    {"/page-signatures.json", "/phone/page-signatures.json", "application/json", "no-store"},
    {"/icon.svg", "/phone/icon.svg", "image/svg+xml", "max-age=86400"},
    {"/icon-180.png", "/phone/icon-180.png", "image/png", "max-age=86400"},
    {"/icon-512.png", "/phone/icon-512.png", "image/png", "max-age=86400"},
};

constexpr std::pair<std::string_view, const char*> types[] = {
    {".svg", "image/svg+xml"}, {".webp", "image/webp"}, {".jpg", "image/jpeg"}, {".woff2", "font/woff2"}};

const char* media_type_of(std::string_view name) {
    for (const auto& [extension, type] : types)
        if (name.ends_with(extension)) return type;
    return nullptr;
}

constexpr std::string_view encrypted_only_html =
    R"(<!doctype html><meta charset="utf-8"><meta name="viewport" content="width=device-width,initial-scale=1"><title>Tavrel</title><body style="font-family:system-ui;max-width:32rem;margin:3rem auto;padding:0 1rem;line-height:1.5"><h1>Tavrel</h1><p>Telefon se teď připojuje jen přes šifrované spojení Tavrel. Na počítači otevřete <b>Nastavení › Telefon</b> a naskenujte nový QR kód.</p><p>Phone access now runs only through Tavrel's encrypted connection. On the computer open <b>Settings › Phone</b> and scan the new QR code.)";

net::ServerResponse file(const char* type, const char* cache_control, std::string bytes, int status = 200) {
    net::ServerResponse answer = net::make_response(type, std::move(bytes), status);
    answer.headers.emplace_back("Cache-Control", cache_control);
    return answer;
}

// Returns the assets by their plain name: "01-tiko-static.svg" for "/assets/01-tiko-static-DD43_N3D.svg".
std::map<std::string, std::string, std::less<>> assets_by_name(const FrontEnd& files) {
    constexpr std::string_view folder = "/assets/";
    constexpr std::size_t hash_length = 9;
    std::map<std::string, std::string, std::less<>> assets;
    for (const std::string_view key : files.keys()) {
        const auto dot = key.rfind('.');
        if (!key.starts_with(folder) || !media_type_of(key) || dot < folder.size() + hash_length) continue;
        std::string name{key.substr(folder.size(), dot - hash_length - folder.size())};
        assets.emplace(name.append(key.substr(dot)), key);
    }
    return assets;
}

std::string policy_of(std::string_view html) {
    return "default-src 'self'; script-src " + base::join(net::inline_script_sources(html), " ") +
           "; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; connect-src 'self'; "
           "manifest-src 'self'; object-src 'none'; base-uri 'none'; form-action 'none'; "
           "frame-ancestors 'none'";
}

}  // namespace

const Pages::Index& Pages::index() const {
    std::call_once(index_once_, [this] {
        index_.assets = assets_by_name(files_);
        index_.policy = policy_of(files_.find(page).value_or(""));
    });
    return index_;
}

std::optional<std::string> Pages::key_of(std::string_view path) const {
    const auto name = path.substr(path.rfind('/') + 1);
    if (path.starts_with(icons))
        return name.ends_with(".svg") ? std::optional{std::string{path}} : std::nullopt;
    const auto asset = index().assets.find(name);
    if (asset == index().assets.end() || name.ends_with(".woff2") != path.starts_with(fonts))
        return std::nullopt;
    return asset->second;
}

std::optional<net::ServerResponse> Pages::find(std::string_view path) const {
    const char* type = nullptr;
    const char* cache_control = "max-age=86400";
    std::optional<std::string> key;
    for (const auto& file : fixed_files) {
        if (path != file.path) continue;
        type = file.type;
        cache_control = file.cache_control;
        key = file.key;
    }
    if (!key) {
        if (!path.starts_with(icons) && !path.starts_with(fonts) && !path.starts_with(portraits))
            return std::nullopt;
        key = key_of(path);
        if (key) type = media_type_of(*key);
    }
    auto bytes = key ? files_.find(*key) : std::nullopt;
    return bytes ? file(type, cache_control, std::move(*bytes)) : file("text/plain", "no-store", "", 404);
}

net::ServerResponse Pages::encrypted_only_page() {
    return file("text/html; charset=utf-8", "no-store", std::string{encrypted_only_html}, 403);
}

}  // namespace phone

#include "app/assets/assets.h"

#include <algorithm>
#include <brotli/decode.h>
#include <set>

#include "app/assets/pack.h"
#include "base/text.h"
#include "net/url.h"

extern "C" const char tavrel_front_end[], tavrel_front_end_end[];

namespace assets {
namespace {

constexpr std::string_view start_page = "/index.html";

const Pack& front_end() {
    static const Pack pack = read_pack({tavrel_front_end, tavrel_front_end_end});
    return pack;
}

// Returns the Content-Security-Policy of a page. It lists hashes of scripts only, since a hash of a style
// would disable 'unsafe-inline'.
std::string policy(std::string_view page) {
    std::set<std::string_view> sums;
    for (const auto& [key, file] : front_end())
        if (key.ends_with(".js")) sums.insert(file.sums.front());
    const auto& page_sums = front_end().at(page).sums;
    sums.insert(page_sums.begin() + 1, page_sums.end());

    std::string text = "default-src 'self'; script-src 'self'";
    for (const auto sum : sums)
        text.append(" 'sha256-").append(sum).append("'");
    return text +
           "; style-src 'self' 'unsafe-inline'; img-src 'self' asset: http://asset.localhost data:; "
           "media-src 'self' asset: http://asset.localhost; font-src 'self'; connect-src ipc: "
           "http://ipc.localhost; "
           "object-src 'none'; base-uri 'none'; frame-src 'none'; form-action 'none'";
}

// Normalizes a path to the key of a file. "." and empty components are dropped. ".." stays, so that such a
// path never matches a file.
std::string key_of(std::string_view path) {
    const auto slashed = base::replace_all(std::string{path}, "\\", "/");
    std::string key;
    for (const auto piece : base::split(slashed, '/'))
        if (!piece.empty() && piece != ".") key.append("/").append(piece);
    return key;
}

std::string content_type(std::string_view path, std::string_view bytes) {
    if (!path.ends_with(".svg")) {
        const auto begins = [&](std::string_view prefix, std::size_t at = 0) {
            return bytes.substr(std::min(at, bytes.size())).starts_with(prefix);
        };
        if (begins("RIFF") && begins("WEBP", 8)) return "image/webp";
        if (begins("\xFF\xD8\xFF")) return "image/jpeg";
        if (begins("\x89PNG\r\n\x1A\n")) return "image/png";
        if (begins({"\0\0\1\0", 4})) return "image/vnd.microsoft.icon";
        if (begins("wOF2")) return "application/font-woff";
        const auto opening = base::ascii_lower(base::trim(bytes.substr(0, 64)));
        if (opening.starts_with("<!doctype html") || opening.starts_with("<html")) return "text/html";
    }
    static const std::unordered_map<std::string_view, const char*> types{
        {"css", "text/css"},          {"less", "text/css"},
        {"sass", "text/css"},         {"styl", "text/css"},
        {"csv", "text/csv"},          {"ico", "image/vnd.microsoft.icon"},
        {"js", "text/javascript"},    {"mjs", "text/javascript"},
        {"json", "application/json"}, {"jsonld", "application/ld+json"},
        {"mp4", "video/mp4"},         {"bin", "application/octet-stream"},
        {"rtf", "application/rtf"},   {"svg", "image/svg+xml"},
        {"txt", "text/plain"}};
    const auto dot = path.rfind('.');
    const auto known = dot == std::string_view::npos ? types.end() : types.find(path.substr(dot + 1));
    return known == types.end() ? "text/html" : known->second;
}

}  // namespace

std::optional<std::string> find(std::string_view key) {
    const auto file = front_end().find(key);
    if (file == front_end().end()) return {};
    const auto& [stream, plain_size, sums] = file->second;
    std::string bytes(plain_size, '\0');
    std::size_t size = bytes.size();
    const auto outcome =
        BrotliDecoderDecompress(stream.size(), reinterpret_cast<const uint8_t*>(stream.data()), &size,
                                reinterpret_cast<uint8_t*>(bytes.data()));
    if (outcome != BROTLI_DECODER_RESULT_SUCCESS || size != plain_size) return {};
    return bytes;
}

std::vector<std::string_view> keys() {
    std::vector<std::string_view> all;
    for (const auto& [key, file] : front_end())
        all.push_back(key);
    std::ranges::sort(all);
    return all;
}

Response serve(std::string_view url) {
    auto path = url.substr(0, url.find_first_of("?#"));
    if (path.ends_with('/')) path.remove_suffix(1);
    const auto decoded = base::valid_utf8(net::percent_decode(path));
    const auto requested = decoded.empty() ? "index.html" : decoded.substr(1);
    const auto key = key_of(requested);
    for (const auto& candidate : {key, key + ".html", key + "/index.html", std::string{start_page}}) {
        auto bytes = find(candidate);
        if (!bytes) continue;
        Response response{.type = content_type(requested, *bytes)};
        if (candidate.ends_with(".html")) {
            response.policy = policy(candidate);
            bytes = base::valid_utf8(*bytes);
        }
        response.body = std::move(*bytes);
        return response;
    }
    return {.status = 500, .type = "text/plain", .policy = {}, .body = "asset not found: " + requested};
}

}  // namespace assets

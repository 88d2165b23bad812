#include "app/page_files.h"

#include <fcntl.h>
#include <fmt/format.h>

#include "base/ids.h"
#include "base/text.h"
#include "net/served_file.h"

namespace app {

namespace {

std::string_view media_type_of(const std::filesystem::path& path) {
    constexpr std::pair<std::string_view, std::string_view> types[] = {
        {".mp4", "video/mp4"},   {".mov", "video/quicktime"}, {".webm", "video/webm"}, {".jpg", "image/jpeg"},
        {".jpeg", "image/jpeg"}, {".png", "image/png"},       {".webp", "image/webp"},
    };
    const std::string extension = base::ascii_lower(path.extension().string());
    for (const auto& [known, type] : types) {
        if (extension == known) return type;
    }
    return "application/octet-stream";
}

}  // namespace

net::ServerResponse serve_page_file(platform::Desktop& desktop, const net::ServerRequest& request,
                                    const std::string& path) {
    base::Descriptor file;
    if (desktop.is_allowed_for_page(path))
        file.reset(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    return net::serve_file(request, media_type_of(path), std::move(file));
}

PageFileProxy::PageFileProxy(platform::Desktop& desktop)
    : url_prefix_(fmt::format("http://asset.localhost/{}/", base::hex(base::random_bytes(32)))),
      server_({{"GET", url_prefix_ + "*",
                [this, &desktop](const net::ServerRequest& request) {
                    return serve_page_file(desktop, request, request.path.substr(url_prefix_.size()));
                }}},
              // Long, so that a paused video can still be continued.
              {.io_timeout = std::chrono::hours{12}, .this_user_only = true}) {}

std::string PageFileProxy::proxy_url() const {
    return fmt::format("http://127.0.0.1:{}", server_.port());
}

}  // namespace app

#include "app/shown_files.h"

#include <fcntl.h>
#include <fmt/format.h>

#include "base/ids.h"
#include "base/text.h"
#include "net/served_file.h"

namespace app {

namespace {

std::string_view type_of(const std::filesystem::path& path) {
    constexpr std::pair<std::string_view, std::string_view> types[] = {
        {".mp4", "video/mp4"},   {".mov", "video/quicktime"}, {".webm", "video/webm"}, {".jpg", "image/jpeg"},
        {".jpeg", "image/jpeg"}, {".png", "image/png"},       {".webp", "image/webp"},
    };
    const std::string ending = base::ascii_lower(path.extension().string());
    for (const auto& [known, type] : types) {
        if (ending == known) return type;
    }
    return "application/octet-stream";
}

}  // namespace

net::Answer serve_shown_file(platform::Desktop& desktop, const net::Incoming& request,
                             const std::string& path) {
    base::Descriptor file;
    if (desktop.is_shown_to_page(path))
        file.reset(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    return net::serve_file(request, type_of(path), std::move(file));
}

ShownFiles::ShownFiles(platform::Desktop& desktop)
    : address_(fmt::format("http://asset.localhost/{}/", base::hex(base::random_bytes(32)))),
      server_({{"GET", address_ + "*",
                [this, &desktop](const net::Incoming& request) {
                    return serve_shown_file(desktop, request, request.path.substr(address_.size()));
                }}},
              // Long, so that a paused video can still be continued.
              {.patience = std::chrono::hours{12}, .this_user_only = true}) {}

std::string ShownFiles::proxy() const {
    return fmt::format("http://127.0.0.1:{}", server_.port());
}

}  // namespace app

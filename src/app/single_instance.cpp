#include "app/single_instance.h"

#include <cstring>
#include <fcntl.h>
#include <fmt/core.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>
#include <unistd.h>

#include "base/failure.h"
#include "platform/folders.h"

namespace app {

namespace {

constexpr std::string_view shown_reply = "shown\n";
constexpr const char* socket_name = "show.socket";  // created when the app starts

// Address of the socket in a profile folder. It names the folder by its descriptor, since a socket address is
// limited to about a hundred bytes and the path may be longer.
class SocketAddress {
  public:
    explicit SocketAddress(const std::filesystem::path& folder)
        : folder_(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)) {
        const std::string path = fmt::format("/proc/self/fd/{}/{}", folder_.get(), socket_name);
        path.copy(address_.sun_path, sizeof address_.sun_path - 1);
    }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address_); }
    socklen_t size() const { return sizeof address_; }
    const char* path() const { return address_.sun_path; }

  private:
    base::Descriptor folder_;
    sockaddr_un address_{.sun_family = AF_UNIX, .sun_path = {}};
};

base::Descriptor create_socket() {
    return base::Descriptor{::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
}

bool is_same_user(const base::Descriptor& connection) {
    ucred peer{};
    socklen_t size = sizeof peer;
    return ::getsockopt(connection.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
           peer.uid == ::getuid();
}

// Reads the token that the other process sends. Gives up after a second.
std::string read_token(const base::Descriptor& connection) {
    constexpr timeval timeout{.tv_sec = 1, .tv_usec = 0};
    constexpr std::size_t maximum = 1024;
    ::setsockopt(connection.get(), SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
    std::string token(maximum, '\0');
    const ssize_t size = ::recv(connection.get(), token.data(), token.size(), MSG_WAITALL);
    token.resize(size > 0 ? static_cast<std::size_t>(size) : 0);
    return token;
}

// Returns how long to wait for the running app. If it has just started, its window may take a while.
// Otherwise it answers at once, or hangs.
std::chrono::seconds reply_timeout(const std::filesystem::path& folder) {
    constexpr std::chrono::seconds maximum{20};
    constexpr std::chrono::seconds minimum{3};
    std::error_code error;
    const auto started_at = std::filesystem::last_write_time(folder / socket_name, error);
    const auto age = std::filesystem::file_time_type::clock::now() - started_at;
    const auto remaining = std::chrono::ceil<std::chrono::seconds>(maximum - age);
    return error ? minimum : std::clamp<std::chrono::seconds>(remaining, minimum, maximum);
}

}  // namespace

std::string startup_token() {
    for (const char* const name : {"XDG_ACTIVATION_TOKEN", "DESKTOP_STARTUP_ID"})  // Wayland, X11
        if (auto token = platform::environment(name)) return *token;
    return {};
}

bool show_running_app(const std::filesystem::path& folder) {
    const SocketAddress address{folder};
    const base::Descriptor socket = create_socket();
    if (::connect(socket.get(), address.get(), address.size()) != 0 || !is_same_user(socket)) return false;
    const std::string token = startup_token();
    ::send(socket.get(), token.data(), token.size(), MSG_NOSIGNAL);
    ::shutdown(socket.get(), SHUT_WR);
    const timeval timeout{.tv_sec = reply_timeout(folder).count(), .tv_usec = 0};
    ::setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
    char answer[shown_reply.size()];
    const ssize_t count = ::recv(socket.get(), answer, sizeof answer, MSG_WAITALL);
    return count == static_cast<ssize_t>(shown_reply.size()) &&
           std::string_view{answer, shown_reply.size()} == shown_reply;
}

InstanceServer::InstanceServer(const std::filesystem::path& folder, Show show)
    : socket_(create_socket()), show_(std::move(show)) {
    const SocketAddress address{folder};
    ::unlink(address.path());  // left by a killed process: this one holds the lock
    if (::bind(socket_.get(), address.get(), address.size()) != 0 || ::listen(socket_.get(), 8) != 0) {
        return;  // not essential: a second start then reports that the workspace is already open
    }
    thread_ = std::jthread{[this] { serve(); }};
}

InstanceServer::~InstanceServer() {
    ::shutdown(socket_.get(), SHUT_RDWR);  // ends accept()
}

void InstanceServer::serve() {
    while (true) {
        const base::Descriptor connection{::accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC)};
        if (!connection) {
            if (errno == EINTR || errno == ECONNABORTED) continue;
            return;
        }
        if (is_same_user(connection) && show_(read_token(connection)))
            ::send(connection.get(), shown_reply.data(), shown_reply.size(), MSG_NOSIGNAL);
    }
}

}  // namespace app

#include "platform/servers.h"

#include <algorithm>
#include <string>
#include <sys/socket.h>
#include <sys/un.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/keeper.h"

namespace platform {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_bytes = 8 << 20;

std::string read(const fs::path& file) {
    try {
        return base::read_file(file, max_bytes);
    } catch (const Failure&) {
        return {};  // another user's process, or gone
    }
}

// Returns "TAVREL_KEEPER=ID" from the environment of the process, which all descendants of a keeper share.
// Empty if it is missing.
std::string keeper_variable_of(const fs::path& process) {
    const std::string environment = read(process / "environ");
    for (const std::string_view variable : base::split(environment, '\0'))
        if (variable.starts_with(std::string{keeper::id_variable} + "=")) return std::string{variable};
    return {};
}

// Returns the listening TCP sockets, named as in the process's list of open files: "socket:[4711]".
std::set<std::string> listening_sockets(const fs::path& process) {
    constexpr std::size_t state = 3, number = 9;
    constexpr std::string_view listens = "0A";
    std::set<std::string> sockets;
    for (const char* const kind : {"tcp", "tcp6"}) {
        const std::string table = read(process / "net" / kind);
        for (const std::string_view line : base::lines(table)) {
            const auto words = base::words(line);
            if (words.size() > number && words[state] == listens)
                sockets.insert("socket:[" + std::string{words[number]} + "]");
        }
    }
    return sockets;
}

bool is_server(const fs::path& process) {
    const std::set<std::string> sockets = listening_sockets(process);
    std::error_code error;
    for (const fs::path& open : base::entries_of(process / "fd"))
        if (sockets.contains(fs::read_symlink(open, error).string())) return true;
    return false;
}

}  // namespace

std::set<fs::path> outputs_of_servers(int program) {
    std::set<fs::path> outputs;
    const std::string keeper_variable = keeper_variable_of(fs::path{"/proc"} / std::to_string(program));
    if (keeper_variable.empty()) return outputs;
    for (const fs::path& process : base::entries_of("/proc")) {
        std::error_code error;
        const fs::path output = process / "fd" / "1";
        if (fs::is_regular_file(output, error) && keeper_variable_of(process) == keeper_variable &&
            is_server(process))
            outputs.insert(fs::read_symlink(output, error));
    }
    return outputs;
}

bool is_listening(const fs::path& socket) {
    const std::string& path = socket.native();
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    if (path.empty() || path.size() >= sizeof address.sun_path) return false;
    std::ranges::copy(path, address.sun_path);
    const base::Descriptor client{::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    return client && ::connect(client.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
}

}  // namespace platform

#include "platform/confined.h"

#include <cerrno>
#include <cstring>
#include <fmt/core.h>
#include <fstream>
#include <sys/mman.h>
#include <unistd.h>

#include "base/failure.h"
#include "platform/folders.h"
#include "system_calls.h"

namespace platform {

namespace {

namespace fs = std::filesystem;

constexpr const char* shared_memory_size = "268435456";

// Paths in /etc that confined programs may read. None of them contains personal data.
constexpr const char* readable_etc_paths[] = {
    "ld.so.cache", "ld.so.conf",      "ld.so.conf.d",  "alternatives",    "localtime",  "timezone",
    "ssl/certs",   "ssl/openssl.cnf", "nsswitch.conf", "ca-certificates", "mime.types", "fonts"};

class Arguments {
  public:
    template <class... Texts>
    void add(const Texts&... texts) {
        (all_.push_back(std::string{texts}), ...);
    }
    void mount_read_only(const fs::path& path) { add("--ro-bind", path.string(), path.string()); }
    std::vector<std::string> take() { return std::move(all_); }

  private:
    std::vector<std::string> all_;
};

void add_system(Arguments& arguments, const fs::path& etc_files) {
    arguments.mount_read_only("/usr");
    for (const char* const folder : {"/bin", "/sbin", "/lib", "/lib32", "/lib64"}) {
        std::error_code error;
        const fs::path target = fs::read_symlink(folder, error);
        if (!error)
            arguments.add("--symlink", target.string(), folder);
        else if (fs::is_directory(folder, error))
            arguments.mount_read_only(folder);
    }
    for (const char* const setting : readable_etc_paths) {
        std::error_code error;
        const fs::path path = fs::path{"/etc"} / setting;
        if (fs::exists(path, error)) arguments.mount_read_only(path);
    }
    for (const fs::path& path : base::entries_of("/etc")) {
        if (path.filename().native().starts_with("java-")) arguments.mount_read_only(path);
    }
    for (const char* const name : {"hosts", "passwd", "group"})
        arguments.add("--ro-bind", (etc_files / name).string(), fmt::format("/etc/{}", name));
    arguments.add("--proc", "/proc", "--dev", "/dev");
}

void add_mount(Arguments& arguments, const Mount& mount) {
    const std::string at = mount.at.string();
    if (mount.kind == Mount::empty)
        arguments.add("--tmpfs", at, "--remount-ro", at);
    else
        arguments.add(mount.kind == Mount::writable ? "--bind" : "--ro-bind", mount.source.string(), at);
}

base::Descriptor create_system_call_filter() {
    base::Descriptor file{::memfd_create("system-calls", MFD_CLOEXEC)};
    if (!file) throw Failure{std::strerror(errno)};
    base::write_all(file.get(), {reinterpret_cast<const char*>(system_calls), sizeof system_calls});
    if (::lseek(file.get(), 0, SEEK_SET) != 0) throw Failure{std::strerror(errno)};
    return file;
}

std::string first_line(const char* file) {
    std::ifstream opened{file};
    std::string line;
    std::getline(opened, line);
    return line;
}

}  // namespace

ConfinedProgram confine(const Program& program, const Confinement& confinement) {
    constexpr int folder = 3;
    constexpr int temporary = 4;
    constexpr int filter = 5;
    ConfinedProgram confined{.program = {.folder = "/", .environment = program.environment},
                             .open_descriptors = {}};
    if (!confined.program.environment) confined.program.environment.emplace();
    confined.open_descriptors.push_back(create_system_call_filter());
    confined.program.descriptors = {{folder, confinement.folder_descriptor},
                                    {temporary, confinement.temporary_descriptor},
                                    {filter, confined.open_descriptors.back().get()}};

    Arguments arguments;
    arguments.add(confinement.bubblewrap.string(), "--unshare-user", "--unshare-all", "--disable-userns",
                  "--cap-drop", "ALL", "--die-with-parent", "--new-session");
    add_system(arguments, confinement.etc_files);
    // Mounted first, because the following paths may be below /tmp.
    arguments.add("--bind-fd", std::to_string(temporary), "/tmp");
    for (const fs::path& path : confinement.readable)
        arguments.mount_read_only(path);
    arguments.add("--bind", confinement.home.string(), confinement.home.string());
    arguments.add("--bind-fd", std::to_string(folder), confinement.folder.string());
    for (const Mount& mount : confinement.mounts)
        add_mount(arguments, mount);
    arguments.add("--size", shared_memory_size, "--tmpfs", "/dev/shm");
    arguments.add("--remount-ro", "/dev", "--remount-ro", "/proc", "--remount-ro", "/");
    arguments.add("--chdir", (program.folder.empty() ? confinement.folder : program.folder).string(),
                  "--seccomp", std::to_string(filter), "--");
    confined.program.arguments = arguments.take();
    confined.program.arguments.insert(confined.program.arguments.end(), program.arguments.begin(),
                                      program.arguments.end());
    return confined;
}

void write_etc_files(const fs::path& folder) {
    base::make_private_folder(folder);
    const auto user = ::getuid();
    const auto group = ::getgid();
    std::string users = fmt::format("person:x:{}:{}::{}:/bin/sh\n", user, group, "/tmp");
    std::string groups = fmt::format("person:x:{}:\n", group);
    if (user != 0) users += "root:x:0:0::/:/bin/sh\n";
    if (group != 0) groups += "root:x:0:\n";
    base::write_file(folder / "hosts", "127.0.0.1 localhost\n::1 localhost\n");
    base::write_file(folder / "passwd", users);
    base::write_file(folder / "group", groups);
}

std::string confinement_problem() {
    if (!find_program("bwrap")) return "missing";
    if (first_line("/proc/sys/kernel/apparmor_restrict_unprivileged_userns") == "1") return "apparmor";
    if (first_line("/proc/sys/kernel/unprivileged_userns_clone") == "0" ||
        first_line("/proc/sys/user/max_user_namespaces") == "0")
        return "namespaces";
    return {};
}

}  // namespace platform

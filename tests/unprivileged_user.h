#pragma once

#include <filesystem>
#include <stdexcept>
#include <unistd.h>

// Drops root rights while this object exists, since root may write everywhere. The folder and its content
// then belong to the unprivileged user.
class UnprivilegedUser {
  public:
    explicit UnprivilegedUser(const std::filesystem::path& folder) : before_(::geteuid()) {
        if (before_ != 0) return;
        change_owner(folder);
        for (const auto& entry : std::filesystem::recursive_directory_iterator{folder})
            change_owner(entry);
        if (::seteuid(nobody) != 0) throw std::runtime_error{"cannot become an ordinary user"};
    }
    ~UnprivilegedUser() {
        if (::seteuid(before_) != 0) std::abort();
    }
    UnprivilegedUser(const UnprivilegedUser&) = delete;

  private:
    static constexpr uid_t nobody = 65534;
    static void change_owner(const std::filesystem::path& path) {
        if (::lchown(path.c_str(), nobody, static_cast<gid_t>(-1)) != 0)
            throw std::runtime_error{"cannot give a file away"};
    }
    const uid_t before_;
};

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <zip.h>

#include "base/files.h"

namespace archives {

// One member while it is read, piece by piece.
class Member {
  public:
    Member(zip_file_t* file, std::uint64_t claimed) : claimed_size(claimed), file_(file, &::zip_fclose) {}
    std::size_t read(char* bytes, std::size_t most);  // 0 at its end; fails when it is damaged
    std::uint64_t claimed_size;                       // honest archives can be refused before they are read

  private:
    std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> file_;
};

// A ZIP archive that is read. Only modules link what it needs.
class Archive {
  public:
    // Both fail when it is no ZIP. The bytes must outlive the archive.
    explicit Archive(base::Descriptor file);
    explicit Archive(std::string_view bytes);

    std::uint64_t size() const;
    std::string name(std::uint64_t index) const;       // whatever code page the archive keeps it in
    std::uint64_t size_of(std::uint64_t index) const;  // unpacked, as the archive claims
    Member open(std::uint64_t index) const;            // fails when it is damaged or encrypted
    std::optional<Member> find(const std::string& name) const;
    std::string read(const std::string& name, std::size_t most) const;  // its first bytes; fails without it

  private:
    std::unique_ptr<zip_t, void (*)(zip_t*)> zip_{nullptr, &::zip_discard};
    mutable const char* code_page_ = nullptr;  // of names that are no UTF-8, once it was needed
};

}  // namespace archives

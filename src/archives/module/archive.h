#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <zip.h>

#include "base/files.h"

namespace archives {

// An open member of an archive, read piece by piece.
class Member {
  public:
    Member(zip_file_t* file, std::uint64_t claimed) : claimed_size(claimed), file_(file, &::zip_fclose) {}
    std::size_t read(char* bytes, std::size_t max_bytes);  // 0 at the end; fails if the data is damaged
    std::uint64_t claimed_size;  // as the archive claims, to refuse large members before reading

  private:
    std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> file_;
};

// A ZIP archive open for reading. Only for modules, because it links libzip.
class Archive {
  public:
    // Both fail if the data is not a ZIP archive. `bytes` must outlive the archive.
    explicit Archive(base::Descriptor file);
    explicit Archive(std::string_view bytes);

    std::uint64_t size() const;
    std::string name(std::uint64_t index) const;       // converted to UTF-8 from the archive's code page
    std::uint64_t size_of(std::uint64_t index) const;  // unpacked, as stated in the archive; 0 if unknown
    Member open(std::uint64_t index) const;            // fails if the member is damaged or encrypted
    std::optional<Member> find(const std::string& name) const;
    std::string read(const std::string& name,
                     std::size_t max_bytes) const;  // its first bytes; fails if missing

  private:
    std::unique_ptr<zip_t, void (*)(zip_t*)> zip_{nullptr, &::zip_discard};
    mutable const char* code_page_ = nullptr;  // of names that are not UTF-8; null until needed
};

}  // namespace archives

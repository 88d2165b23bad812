#include "archives/module/archive.h"

#include <algorithm>

#include "base/failure.h"

namespace archives {

std::size_t Member::read(char* bytes, std::size_t most) {
    const zip_int64_t count = ::zip_fread(file_.get(), bytes, most);
    if (count < 0) throw Failure{"Damaged archive"};
    return static_cast<std::size_t>(count);
}

Archive::Archive(base::Descriptor file) {
    zip_.reset(::zip_fdopen(file.get(), 0, nullptr));
    if (!zip_) throw Failure{"No archive"};
    file.release();
}

Archive::Archive(std::string_view bytes) {
    zip_source_t* const source = ::zip_source_buffer_create(bytes.data(), bytes.size(), 0, nullptr);
    if (!source) throw Failure{"No archive"};
    zip_.reset(::zip_open_from_source(source, ZIP_RDONLY, nullptr));
    if (zip_) return;
    ::zip_source_free(source);
    throw Failure{"No archive"};
}

std::uint64_t Archive::size() const {
    return static_cast<std::uint64_t>(::zip_get_num_entries(zip_.get(), 0));
}

std::string Archive::name(std::uint64_t index) const {
    const char* const name = ::zip_get_name(zip_.get(), index, ZIP_FL_ENC_GUESS);
    return name ? name : "";
}

std::uint64_t Archive::size_of(std::uint64_t index) const {
    zip_stat_t status;
    const bool known =
        ::zip_stat_index(zip_.get(), index, 0, &status) == 0 && (status.valid & ZIP_STAT_SIZE) != 0;
    return known ? status.size : 0;
}

Member Archive::open(std::uint64_t index) const {
    zip_file_t* const file = ::zip_fopen_index(zip_.get(), index, 0);
    if (!file) throw Failure{"Unreadable member"};
    return Member{file, size_of(index)};
}

std::optional<Member> Archive::find(const std::string& name) const {
    const zip_int64_t index = ::zip_name_locate(zip_.get(), name.c_str(), ZIP_FL_NOCASE);
    if (index < 0) return std::nullopt;
    return open(static_cast<std::uint64_t>(index));
}

std::string Archive::read(const std::string& name, std::size_t most) const {
    std::optional<Member> member = find(name);
    if (!member) throw Failure{"Missing member"};
    std::string bytes;
    char piece[64 * 1024];
    while (bytes.size() < most) {
        const std::size_t count = member->read(piece, std::min(sizeof piece, most - bytes.size()));
        if (count == 0) break;
        bytes.append(piece, count);
    }
    return bytes;
}

}  // namespace archives

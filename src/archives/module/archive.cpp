#include "archives/module/archive.h"

#include <algorithm>
#include <unicode/uchar.h>
#include <unicode/ucnv.h>
#include <unicode/uloc.h>

#include "base/failure.h"
#include "base/text.h"

namespace archives {

namespace {

constexpr const char* western = "ibm-850";
constexpr const char* central_european = "ibm-852";

std::string from_code_page(const char* page, std::string_view bytes) {
    std::string text(3 * bytes.size(), ' ');  // the longest that it can get
    UErrorCode error = U_ZERO_ERROR;
    const auto length = ::ucnv_convert("UTF-8", page, text.data(), static_cast<std::int32_t>(text.size()),
                                       bytes.data(), static_cast<std::int32_t>(bytes.size()), &error);
    if (U_FAILURE(error)) return base::valid_utf8(bytes);
    text.resize(static_cast<std::size_t>(length));
    return text;
}

// Rates how likely a name was decoded correctly. Most letters of a name are lowercase; the wrong code page
// turns them into capitals and symbols.
int rate_decoding(std::string_view text) {
    int points = 0;
    while (!text.empty()) {
        const auto c = static_cast<UChar32>(base::next_character(text));
        if (c >= 0x80) points += ::u_islower(c) ? 2 : ::u_isupper(c) ? 1 : 0;
    }
    return points;
}

bool is_central_european_system() {
    constexpr std::string_view languages[] = {"cs", "sk", "pl", "hu", "sl", "hr", "ro"};
    return std::ranges::count(languages, std::string_view{::uloc_getDefault()}.substr(0, 2)) > 0;
}

}  // namespace

std::size_t Member::read(char* bytes, std::size_t max_bytes) {
    const zip_int64_t count = ::zip_fread(file_.get(), bytes, max_bytes);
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
    const auto stored = [&](std::uint64_t i) {
        const char* const name = ::zip_get_name(zip_.get(), i, ZIP_FL_ENC_RAW);
        return std::string_view{name ? name : ""};
    };
    const std::string_view name = stored(index);
    if (base::is_utf8(name)) return std::string{name};
    if (!code_page_) {
        int balance = 0;
        for (std::uint64_t i = 0; i < size(); ++i)
            if (!base::is_utf8(stored(i)))
                balance += rate_decoding(from_code_page(central_european, stored(i))) -
                           rate_decoding(from_code_page(western, stored(i)));
        const bool is_central = balance > 0 || (balance == 0 && is_central_european_system());
        code_page_ = is_central ? central_european : western;
    }
    return from_code_page(code_page_, name);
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
    zip_int64_t index = ::zip_name_locate(zip_.get(), name.c_str(), ZIP_FL_NOCASE);
    // Some Windows programs write backslashes into archives.
    if (index < 0)
        index = ::zip_name_locate(zip_.get(), base::replace_all(name, "/", "\\").c_str(), ZIP_FL_NOCASE);
    if (index < 0) return std::nullopt;
    return open(static_cast<std::uint64_t>(index));
}

std::string Archive::read(const std::string& name, std::size_t max_bytes) const {
    std::optional<Member> member = find(name);
    if (!member) throw Failure{"Missing member"};
    std::string bytes;
    char piece[64 * 1024];
    while (bytes.size() < max_bytes) {
        const std::size_t count = member->read(piece, std::min(sizeof piece, max_bytes - bytes.size()));
        if (count == 0) break;
        bytes.append(piece, count);
    }
    return bytes;
}

}  // namespace archives

#pragma once

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <utility>
#include <vector>
#include <zip.h>

#include "base/text.h"

// Changes the unpacked size that the archive declares for its first member.
inline void claim_size(const std::filesystem::path& path, std::uint32_t size) {
    std::fstream file{path, std::ios::in | std::ios::out | std::ios::binary};
    const std::string bytes{std::istreambuf_iterator<char>{file}, {}};
    file.seekp(static_cast<std::streamoff>(bytes.find("PK\1\2") + 24));
    file.write(reinterpret_cast<const char*>(&size), sizeof size);
}

// Writes an archive with these members, encrypted if there is a password. Names that aren't valid UTF-8 are
// stored unchanged.
inline void write_zip(const std::filesystem::path& path,
                      const std::vector<std::pair<std::string, std::string>>& members,
                      const char* password = nullptr) {
    zip_t* const zip = ::zip_open(path.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr);
    ASSERT_TRUE(zip);
    for (const auto& [name, content] : members) {
        zip_source_t* const source = ::zip_source_buffer(zip, content.data(), content.size(), 0);
        const zip_int64_t index = ::zip_file_add(zip, name.c_str(), source,
                                                 base::is_utf8(name) ? ZIP_FL_ENC_UTF_8 : ZIP_FL_ENC_CP437);
        ASSERT_GE(index, 0) << ::zip_strerror(zip);
        if (content.empty())  // creating a compressor for each of thousands of members is slow
            ::zip_set_file_compression(zip, static_cast<zip_uint64_t>(index), ZIP_CM_STORE, 0);
        if (password)
            ::zip_file_set_encryption(zip, static_cast<zip_uint64_t>(index), ZIP_EM_AES_256, password);
    }
    ASSERT_EQ(::zip_close(zip), 0) << ::zip_strerror(zip);
}

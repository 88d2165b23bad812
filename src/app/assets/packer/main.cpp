// Packs the build output of the front end into the file that the program embeds:
//   packer FOLDER PACK QUALITY
// Reuses the compressed streams of unchanged files from the existing pack.
#include <algorithm>
#include <brotli/encode.h>
#include <iostream>

#include "app/assets/pack.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/parallel.h"

namespace {

constexpr std::size_t max_size = 256 << 20;

struct File {
    std::filesystem::path path;
    std::string key;
    std::string line;  // its line in the index
    std::string stream;
};

std::string sum(std::string_view bytes) {
    return base::base64(base::sha256(bytes));
}

std::string compress(std::string_view bytes, int quality) {
    std::string packed(BrotliEncoderMaxCompressedSize(bytes.size()) + 16, '\0');
    std::size_t size = packed.size();
    if (!BrotliEncoderCompress(quality, BROTLI_MAX_WINDOW_BITS, BROTLI_MODE_GENERIC, bytes.size(),
                               reinterpret_cast<const uint8_t*>(bytes.data()), &size,
                               reinterpret_cast<uint8_t*>(packed.data())))
        throw Failure{"brotli failed"};
    packed.resize(size);
    return packed;
}

// Returns the inline scripts of a page, which the Content-Security-Policy allows only by their hashes.
std::vector<std::string_view> inline_scripts(std::string_view page) {
    std::vector<std::string_view> scripts;
    for (std::size_t at = 0; (at = page.find("<script", at)) != std::string_view::npos;) {
        const auto begin = page.find('>', at);
        const auto end = page.find("</script>", begin);
        if (end == std::string_view::npos) break;
        if (end > begin + 1) scripts.push_back(page.substr(begin + 1, end - begin - 1));
        at = end;
    }
    return scripts;
}

void pack(File& file, int quality, const std::unordered_map<std::string_view, std::string_view>& known) {
    const auto bytes = base::read_file(file.path, max_size);
    const auto own_sum = sum(bytes);
    const auto former = known.find(own_sum);
    file.stream = former == known.end() ? compress(bytes, quality) : std::string{former->second};
    file.line = file.key + '\t' + std::to_string(file.stream.size()) + '\t' + std::to_string(bytes.size()) +
                '\t' + own_sum;
    if (file.key.ends_with(".html"))
        for (const auto script : inline_scripts(bytes))
            file.line += '\t' + sum(script);
}

std::vector<File> files_below(const std::filesystem::path& folder) {
    std::vector<File> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator{folder})
        if (entry.is_regular_file())
            files.push_back({entry.path(), "/" + entry.path().lexically_relative(folder).string(), {}, {}});
    std::ranges::sort(files, {}, &File::key);
    return files;
}

void run(const std::filesystem::path& folder, const std::filesystem::path& target, int quality) {
    const auto former = std::filesystem::exists(target) ? base::read_file(target, max_size) : std::string{};
    std::unordered_map<std::string_view, std::string_view> known;
    for (const auto& [key, file] : assets::read_pack(former))
        known.emplace(file.sums.front(), file.stream);

    auto files = files_below(folder);
    base::in_parallel(files.size(), [&](std::size_t i) { pack(files[i], quality, known); });

    std::string bytes;
    for (const auto& file : files)
        bytes += file.line + '\n';
    bytes += '\n';
    for (const auto& file : files)
        bytes += file.stream;
    base::write_file(target, bytes, 0644);
}

}  // namespace

int main(int count, char** arguments) {
    try {
        if (count != 4) throw Failure{"Usage: packer FOLDER PACK QUALITY"};
        run(arguments[1], arguments[2], std::stoi(arguments[3]));
        return 0;
    } catch (const std::exception& failure) {
        std::cerr << "packer: " << failure.what() << '\n';
        return 1;
    }
}

#include "app/assets/pack.h"

#include <charconv>

#include "base/text.h"

namespace assets {

Pack read_pack(std::string_view bytes) {
    const auto index_end = bytes.find("\n\n");
    if (index_end == std::string_view::npos) return {};
    auto streams = bytes.substr(index_end + 2);
    Pack pack;
    for (const auto line : base::split(bytes.substr(0, index_end), '\n')) {
        const auto fields = base::split(line, '\t');
        if (fields.size() < 4) return {};
        PackedFile file;
        std::size_t packed = 0;
        std::from_chars(fields[1].begin(), fields[1].end(), packed);
        std::from_chars(fields[2].begin(), fields[2].end(), file.size);
        if (packed > streams.size()) return {};
        file.stream = streams.substr(0, packed);
        file.sums.assign(fields.begin() + 3, fields.end());
        streams.remove_prefix(packed);
        pack.emplace(fields[0], std::move(file));
    }
    return pack;
}

}  // namespace assets

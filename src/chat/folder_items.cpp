#include "chat/folder_items.h"

#include <algorithm>
#include <clocale>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <memory>
#include <sys/stat.h>

#include "base/files.h"
#include "base/parallel.h"
#include "base/text.h"

namespace chat {

namespace {

// Returns the locale for sorting: that of the desktop, or C.UTF-8 if the system doesn't support it.
locale_t sort_locale() {
    constexpr int parts = LC_COLLATE_MASK | LC_CTYPE_MASK;
    static const locale_t chosen = [] {
        const locale_t own = ::newlocale(parts, "", nullptr);
        return own ? own : ::newlocale(parts, "C.UTF-8", nullptr);
    }();
    return chosen;
}

// Inserts the length before each number, so that longer numbers come after shorter ones.
std::string prefix_numbers_with_length(const std::string& name) {
    std::string text;
    for (std::size_t at = 0; at < name.size();) {
        if (name[at] < '0' || name[at] > '9') {
            text += name[at++];
            continue;
        }
        const std::size_t end = std::min(name.find_first_not_of("0123456789", at), name.size());
        at = std::min(name.find_first_not_of('0', at), end);
        text += static_cast<char>('0' + std::min<std::size_t>(end - at, 9));
        text.append(name, at, end - at);
        at = end;
    }
    return text;
}

std::string sort_key(const std::string& name) {
    const std::string text = prefix_numbers_with_length(base::lower(name));
    std::string key(text.size() * 6 + 16, '\0');
    const std::size_t length = ::strxfrm_l(key.data(), text.c_str(), key.size(), sort_locale());
    if (length >= key.size()) return text;
    key.resize(length);
    return key;
}

// Calls work(0) … work(count - 1), on several threads if there are many.
template <class Work>
void parallel_for(std::size_t count, Work&& work) {
    constexpr std::size_t chunk_size = 1000;
    base::in_parallel((count + chunk_size - 1) / chunk_size, [&](std::size_t chunk) {
        for (std::size_t i = chunk * chunk_size; i < std::min(count, (chunk + 1) * chunk_size); ++i)
            work(i);
    });
}

// Reads type, size and modification time of a folder entry. Clears the name if it is neither a regular file
// nor a folder.
void read_status(int folder, FolderItem& item) {
    struct stat status {};
    const bool exists = ::fstatat(folder, item.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0;
    item.is_folder = exists && S_ISDIR(status.st_mode);
    item.bytes = static_cast<std::uint64_t>(status.st_size);
    item.modified_at = status.st_mtim.tv_sec;
    if (!item.is_folder && !S_ISREG(status.st_mode)) item.name.clear();
}

}  // namespace

std::vector<FolderItem> read_folder(const std::filesystem::path& folder) {
    std::vector<FolderItem> items;
    const std::unique_ptr<DIR, int (*)(DIR*)> entries{::opendir(folder.c_str()), ::closedir};
    if (!entries) return items;
    while (const dirent* const entry = ::readdir(entries.get())) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..") items.push_back({std::string{name}});
    }
    // Reading the size and time of each entry takes far longer than listing the names.
    parallel_for(items.size(), [&](std::size_t i) { read_status(::dirfd(entries.get()), items[i]); });
    std::erase_if(items, [](const FolderItem& item) { return item.name.empty(); });
    return items;
}

void sort_by_name(std::vector<FolderItem>& items) {
    struct SortEntry {
        bool is_file;
        std::string key;
        std::size_t item;
        auto operator<=>(const SortEntry&) const = default;
    };
    std::vector<SortEntry> entries(items.size());
    parallel_for(items.size(), [&](std::size_t i) {
        entries[i] = {!items[i].is_folder, sort_key(items[i].name), i};
    });
    std::ranges::sort(entries);
    std::vector<FolderItem> sorted;
    sorted.reserve(items.size());
    for (const SortEntry& entry : entries)
        sorted.push_back(std::move(items[entry.item]));
    items = std::move(sorted);
}

std::string serialize_items(const std::vector<FolderItem>& items) {
    fmt::memory_buffer text;
    const auto out = std::back_inserter(text);
    for (const FolderItem& item : items) {
        if (item.is_folder)
            fmt::format_to(out, "- {} {}/", item.modified_at, item.name);
        else
            fmt::format_to(out, "{} {} {}/", item.bytes, item.modified_at, item.name);
    }
    return fmt::to_string(text);
}

}  // namespace chat

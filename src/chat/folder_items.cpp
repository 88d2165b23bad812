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
locale_t order_of_names() {
    constexpr int parts = LC_COLLATE_MASK | LC_CTYPE_MASK;
    static const locale_t chosen = [] {
        const locale_t own = ::newlocale(parts, "", nullptr);
        return own ? own : ::newlocale(parts, "C.UTF-8", nullptr);
    }();
    return chosen;
}

// Inserts the length before each number, so that longer numbers come after shorter ones.
std::string with_lengths_of_numbers(const std::string& name) {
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
    const std::string text = with_lengths_of_numbers(base::lower(name));
    std::string key(text.size() * 6 + 16, '\0');
    const std::size_t length = ::strxfrm_l(key.data(), text.c_str(), key.size(), order_of_names());
    if (length >= key.size()) return text;
    key.resize(length);
    return key;
}

// Calls work(0) … work(count - 1), on several threads if there are many.
template <class Work>
void in_shares(std::size_t count, Work&& work) {
    constexpr std::size_t share = 1000;
    base::in_parallel((count + share - 1) / share, [&](std::size_t part) {
        for (std::size_t i = part * share; i < std::min(count, (part + 1) * share); ++i)
            work(i);
    });
}

// Reads type, size and modification time of a folder entry. Clears the name if it is neither a regular file
// nor a folder.
void look_at(int folder, Item& item) {
    struct stat status {};
    const bool is_there = ::fstatat(folder, item.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0;
    item.is_folder = is_there && S_ISDIR(status.st_mode);
    item.bytes = static_cast<std::uint64_t>(status.st_size);
    item.changed = status.st_mtim.tv_sec;
    if (!item.is_folder && !S_ISREG(status.st_mode)) item.name.clear();
}

}  // namespace

std::vector<Item> read_folder(const std::filesystem::path& folder) {
    std::vector<Item> items;
    const std::unique_ptr<DIR, int (*)(DIR*)> entries{::opendir(folder.c_str()), ::closedir};
    if (!entries) return items;
    while (const dirent* const entry = ::readdir(entries.get())) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..") items.push_back({std::string{name}});
    }
    // Reading the size and time of each entry takes far longer than listing the names.
    in_shares(items.size(), [&](std::size_t i) { look_at(::dirfd(entries.get()), items[i]); });
    std::erase_if(items, [](const Item& item) { return item.name.empty(); });
    return items;
}

void sort_by_name(std::vector<Item>& items) {
    struct Place {
        bool is_file;
        std::string key;
        std::size_t item;
        auto operator<=>(const Place&) const = default;
    };
    std::vector<Place> places(items.size());
    in_shares(items.size(), [&](std::size_t i) {
        places[i] = {!items[i].is_folder, sort_key(items[i].name), i};
    });
    std::ranges::sort(places);
    std::vector<Item> sorted;
    sorted.reserve(items.size());
    for (const Place& place : places)
        sorted.push_back(std::move(items[place.item]));
    items = std::move(sorted);
}

std::string write_items(const std::vector<Item>& items) {
    fmt::memory_buffer text;
    const auto out = std::back_inserter(text);
    for (const Item& item : items) {
        if (item.is_folder)
            fmt::format_to(out, "- {} {}/", item.changed, item.name);
        else
            fmt::format_to(out, "{} {} {}/", item.bytes, item.changed, item.name);
    }
    return fmt::to_string(text);
}

}  // namespace chat

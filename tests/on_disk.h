#pragma once

#include <fcntl.h>
#include <filesystem>
#include <linux/fiemap.h>
#include <linux/fs.h>
#include <sys/ioctl.h>

#include "base/files.h"

// Whether the file's content has been written to the disk, and so survives a power failure. Always true on
// file systems that can't tell, such as tmpfs.
inline bool is_on_disk(const std::filesystem::path& file) {
    const base::Descriptor opened{::open(file.c_str(), O_RDONLY | O_CLOEXEC)};
    if (!opened) return false;
    alignas(fiemap) char answer[sizeof(fiemap) + sizeof(fiemap_extent)]{};
    auto* const map = reinterpret_cast<fiemap*>(answer);
    map->fm_length = FIEMAP_MAX_OFFSET;
    map->fm_extent_count = 1;
    if (::ioctl(opened.get(), FS_IOC_FIEMAP, map) != 0) return true;
    return (map->fm_extents[0].fe_flags & FIEMAP_EXTENT_DELALLOC) == 0;
}

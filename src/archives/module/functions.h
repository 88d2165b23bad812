#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "archives/archives.h"

// Functions of the module, documented in archives.h.
namespace archives {

std::optional<ArchiveReader> read(int archive, std::uint64_t max_members);
Stream unpack_zstd(Stream packed);
void pack(int from, const char* name, int level, int archive, const std::stop_token& stop);

}  // namespace archives

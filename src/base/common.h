// Precompiled: what nearly every file needs and what is slow to compile.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Compiled once, in json.cpp.
extern template class nlohmann::basic_json<>;

#pragma once

// Who the application is. The version is the one that the whole system tells.
namespace app {

inline constexpr const char* product_name = "Tavrel";
inline constexpr const char* version = "0.2.98";
inline constexpr const char* identifier = "com.quarnworkspace.desktop";

}  // namespace app

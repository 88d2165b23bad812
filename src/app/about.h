#pragma once

// Name and id of the application, and addresses of its vendor.
namespace app {

inline constexpr const char* product_name = "Tavrel";
inline constexpr const char* identifier = "com.quarnworkspace.desktop";

// Set at build time with TAVREL_WEB_HOST and TAVREL_SUPPORT_ADDRESS.
inline constexpr const char* vendor_host = TAVREL_WEB_HOST;
inline constexpr const char* support_email = TAVREL_SUPPORT_ADDRESS;

}  // namespace app

#include "app/window/webkit/videos.h"

namespace window {

void serve_videos(WebKitWebContext* context, WebKitUserContentManager* content, const VideoSource& videos) {
    if (videos.proxy_url.empty()) return;
    auto* const proxy = webkit_network_proxy_settings_new(nullptr, nullptr);
    webkit_network_proxy_settings_add_proxy_for_scheme(proxy, "http", videos.proxy_url.c_str());
    webkit_website_data_manager_set_network_proxy_settings(
        webkit_web_context_get_website_data_manager(context), WEBKIT_NETWORK_PROXY_MODE_CUSTOM, proxy);
    webkit_network_proxy_settings_free(proxy);

    const std::string source = "window.tavrelFiles = '" + videos.url_prefix + "'";
    auto* const script =
        webkit_user_script_new(source.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                               WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr);
    webkit_user_content_manager_add_script(content, script);
    webkit_user_script_unref(script);
}

}  // namespace window

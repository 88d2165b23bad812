#include "app/window/webkit/shell.h"

#include <algorithm>
#include <cstring>
#include <fstream>

#include "app/window/webkit/background.h"
#include "app/window/webkit/calls.h"
#include "app/window/webkit/drops.h"
#include "app/window/webkit/pages.h"
#include "app/window/webkit/signals.h"
#include "app/window/webkit/spelling.h"
#include "app/window/webkit/user_verification.h"
#include "app/window/webkit/videos.h"

namespace window {
namespace {

constexpr gboolean developer_tools = DEVELOPER_TOOLS;

constexpr int default_width = 1440, default_height = 960, min_width = 800, min_height = 600;
constexpr guint close_timeout_ms = 2000;
constexpr guint notice_seconds = 10;
constexpr guint unresponsive_seconds = 5;

WebKitWebContext* create_context(const std::filesystem::path& storage, bool automation) {
    const Object<WebKitWebsiteDataManager> data{
        webkit_website_data_manager_new("base-data-directory", (storage / "data").c_str(),
                                        "base-cache-directory", (storage / "cache").c_str(), nullptr)};
    auto* context = webkit_web_context_new_with_website_data_manager(data.get());
    webkit_web_context_set_automation_allowed(context, automation);
    check_spelling(context);
    return context;
}

WebKitSettings* create_settings(const Settings& settings) {
    // Without a graphics card, the CPU would draw each layer of the page and then compose them.
    const auto acceleration = settings.has_graphics_card ? WEBKIT_HARDWARE_ACCELERATION_POLICY_ALWAYS
                                                         : WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER;
    return webkit_settings_new_with_settings(
        "enable-media-stream", TRUE, "enable-mock-capture-devices",
        settings.automation,  // tests have no microphone; this one beeps
        "enable-developer-extras", developer_tools, "enable-write-console-messages-to-stdout",
        developer_tools, "enable-page-cache", FALSE, "enable-back-forward-navigation-gestures", FALSE,
        "javascript-can-access-clipboard", TRUE, "hardware-acceleration-policy", acceleration, nullptr);
}

// Returns the text scale of the desktop, 1 by default.
double text_scale() {
    constexpr double default_dpi = 96 * 1024;
    int dots = -1;  // dots per inch, times 1024
    g_object_get(gtk_settings_get_default(), "gtk-xft-dpi", &dots, nullptr);
    return dots > 0 ? std::clamp(dots / default_dpi, 0.5, 3.0) : 1;
}

// Returns the area available to the window. Subtracts an estimate for panel and title bar, which grow with
// the text scale: not every window manager reports them or keeps windows on the screen.
GdkRectangle usable_screen() {
    constexpr double panel_and_title = 72;
    GdkRectangle area{0, 0, default_width, default_height};
    GdkDisplay* const display = gdk_display_get_default();
    GdkMonitor* monitor = gdk_display_get_primary_monitor(display);
    if (!monitor) monitor = gdk_display_get_monitor(display, 0);
    if (monitor) gdk_monitor_get_workarea(monitor, &area);
    area.height -= static_cast<int>(panel_and_title * text_scale());
    return area;
}

// `dark`: nullopt restores the user's setting for all programs.
void prefer_dark(std::optional<bool> dark) {
    constexpr const char* name = "gtk-application-prefer-dark-theme";
    GtkSettings* const settings = gtk_settings_get_default();
    if (dark)
        g_object_set(settings, name, *dark, nullptr);
    else
        gtk_settings_reset_property(settings, name);
}

bool is_start_page(std::string_view url) {
    return url.substr(0, url.find('#')) == std::string{assets::origin} + "/";
}

// Permits only the app's own page; a command opens other links. Without this, a middle click on a link to a
// file would replace the page.
gboolean decide_navigation(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type) {
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return FALSE;
    auto* action =
        webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    const bool is_own =
        is_start_page(webkit_uri_request_get_uri(webkit_navigation_action_get_request(action)));
    if (is_own && type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION) return FALSE;
    webkit_policy_decision_ignore(decision);
    return TRUE;
}

// Permits the microphone, which the page uses only while the user speaks to it. Everything else is denied,
// such as the camera.
gboolean decide_permission(WebKitPermissionRequest* request) {
    const bool is_microphone =
        WEBKIT_IS_USER_MEDIA_PERMISSION_REQUEST(request) &&
        !webkit_user_media_permission_is_for_video_device(WEBKIT_USER_MEDIA_PERMISSION_REQUEST(request));
    (is_microphone ? webkit_permission_request_allow : webkit_permission_request_deny)(request);
    return TRUE;
}

// Removes all items that neither edit text nor copy something. Returns TRUE if nothing is left, which hides
// the menu.
gboolean filter_context_menu(WebKitContextMenu* menu, WebKitHitTestResult* hit) {
    GList* items = g_list_copy(webkit_context_menu_get_items(menu));
    for (GList* link = items; link; link = link->next) {
        auto* item = WEBKIT_CONTEXT_MENU_ITEM(link->data);
        switch (webkit_context_menu_item_get_stock_action(item)) {
            case WEBKIT_CONTEXT_MENU_ACTION_COPY:
            case WEBKIT_CONTEXT_MENU_ACTION_CUT:
            case WEBKIT_CONTEXT_MENU_ACTION_PASTE:
            case WEBKIT_CONTEXT_MENU_ACTION_PASTE_AS_PLAIN_TEXT:
            case WEBKIT_CONTEXT_MENU_ACTION_DELETE:
            case WEBKIT_CONTEXT_MENU_ACTION_SELECT_ALL:
            case WEBKIT_CONTEXT_MENU_ACTION_SPELLING_GUESS:
                break;
            case WEBKIT_CONTEXT_MENU_ACTION_COPY_LINK_TO_CLIPBOARD:
                if (!is_app_url(webkit_hit_test_result_get_link_uri(hit))) break;
                webkit_context_menu_remove(menu, item);
                break;
            case WEBKIT_CONTEXT_MENU_ACTION_INSPECT_ELEMENT:
                if (developer_tools) break;
                [[fallthrough]];
            default:
                webkit_context_menu_remove(menu, item);
        }
    }
    g_list_free(items);
    return webkit_context_menu_get_n_items(menu) == 0;
}

// Sets the icon for the task list, for desktops without a desktop entry of the app.
void set_icon(GtkWindow* window, Program& program) {
    constexpr int size = 128;
    const std::string picture = program.page("/brand/tavrel-app.png").body;
    const Object<GdkPixbufLoader> loader{gdk_pixbuf_loader_new()};
    gdk_pixbuf_loader_set_size(loader.get(), size, size);
    const auto* bytes = reinterpret_cast<const guchar*>(picture.data());
    gdk_pixbuf_loader_write(loader.get(), bytes, picture.size(), nullptr);
    if (gdk_pixbuf_loader_close(loader.get(), nullptr))
        gtk_window_set_icon(window, gdk_pixbuf_loader_get_pixbuf(loader.get()));
}

}  // namespace

WebKitShell::WebKitShell(const Settings& settings, Program& program)
    : program_(program), storage_(settings.folder / "window"), long_texts_(program) {
    desktop_.connect(
        {.clicked = [this](const std::string& token) { bring_to_front(token); }, .dark = prefer_dark});
    create_view(settings);
    create_window(settings);
    webkit_web_view_load_uri(view_, (std::string{assets::origin} + "/").c_str());
}

void WebKitShell::create_view(const Settings& settings) {
    const Object<WebKitWebContext> context{create_context(storage_, settings.automation)};
    const Object<WebKitUserContentManager> content{webkit_user_content_manager_new()};
    const Object<WebKitSettings> options{create_settings(settings)};
    // Permit autoplay: when several clips play in a row, only the first one follows a click.
    const Object<WebKitWebsitePolicies> policies{
        webkit_website_policies_new_with_policies("autoplay", WEBKIT_AUTOPLAY_ALLOW, nullptr)};
    serve_pages(context.get(), program_);
    long_texts_.serve(context.get());
    serve_videos(context.get(), content.get(), settings.videos);
    view_ = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context.get(),
                                         "user-content-manager", content.get(), "settings", options.get(),
                                         "website-policies", policies.get(), "is-controlled-by-automation",
                                         settings.automation, nullptr));
    answer_calls(content.get(), view_, program_, long_texts_);
    forward_dropped_files(view_, [this](std::string detail) { emit(std::move(detail)); });

    on<gboolean(WebKitPolicyDecision*, WebKitPolicyDecisionType)>(view_, "decide-policy", decide_navigation);
    on<gboolean(WebKitPermissionRequest*)>(view_, "permission-request", decide_permission);
    on<gboolean(WebKitContextMenu*, GdkEvent*, WebKitHitTestResult*)>(
        view_, "context-menu", [](WebKitContextMenu* menu, GdkEvent*, WebKitHitTestResult* hit) {
            return filter_context_menu(menu, hit);
        });
    on<void(WebKitJavascriptResult*)>(content.get(), "script-message-received::farewell",
                                      [this](WebKitJavascriptResult*) { quit(); });
    webkit_user_content_manager_register_script_message_handler(content.get(), "farewell");
    on<void(WebKitJavascriptResult*)>(
        content.get(), "script-message-received::speak", [this](WebKitJavascriptResult* message) {
            announce(Text{jsc_value_to_string(webkit_javascript_result_get_js_value(message))}.get());
        });
    webkit_user_content_manager_register_script_message_handler(content.get(), "speak");
    on<void(WebKitLoadEvent)>(view_, "load-changed", [this](WebKitLoadEvent event) { load_changed(event); });
    on<void(WebKitWebProcessTerminationReason)>(view_, "web-process-terminated",
                                                [this](WebKitWebProcessTerminationReason reason) {
                                                    if (reason != WEBKIT_WEB_PROCESS_TERMINATED_BY_API)
                                                        handle_page_failure(Program::crashed);
                                                });
    on<void(GParamSpec*)>(view_, "notify::is-web-process-responsive",
                          [this](GParamSpec*) { watch_unresponsive_page(); });
    // The page sets a title such as "Work – Tavrel". For a separate workspace, its name replaces "Tavrel".
    on<void(GParamSpec*)>(view_, "notify::title", [this, name = settings.title](GParamSpec*) {
        constexpr std::string_view app = "Tavrel";
        const char* const given = webkit_web_view_get_title(view_);
        std::string title = given ? given : "";
        if (!title.ends_with(" – " + std::string{app})) return;
        if (name != Settings{}.title) title.replace(title.size() - app.size(), app.size(), name);
        set_title(title);
    });
    on<void(GParamSpec*)>(view_, "notify::theme-color",
                          [this](GParamSpec*) { save_background(view_, storage_); });
    if (settings.automation)
        on<void(WebKitAutomationSession*)>(
            context.get(), "automation-started", [this](WebKitAutomationSession* session) {
                on<WebKitWebView*()>(session, "create-web-view", [this] { return view_; });
            });
}

// Announces a change of the page to screen readers, since WebKit doesn't report it to them.
void WebKitShell::announce(const std::string& text) {
    AtkObject* const accessible = gtk_widget_get_accessible(GTK_WIDGET(window_));
    if (text.empty()) return;
    // Screen readers that support announcements are about as old as this signal, so it serves as the test.
    if (g_signal_lookup("notification", G_OBJECT_TYPE(accessible)))
        return g_signal_emit_by_name(accessible, "announcement", text.c_str());
    // Older screen readers read a notification when it appears. It must exist until they have asked for its
    // text.
    gpointer const label = g_object_ref_sink(gtk_label_new(nullptr));
    const auto remove_source = [](gpointer) -> gboolean { return G_SOURCE_REMOVE; };
    g_timeout_add_seconds_full(G_PRIORITY_DEFAULT, notice_seconds, remove_source, label, g_object_unref);
    AtkObject* const notice = gtk_widget_get_accessible(GTK_WIDGET(label));
    atk_object_set_role(notice, ATK_ROLE_NOTIFICATION);
    atk_object_set_name(notice, text.c_str());
    atk_object_set_parent(notice, accessible);
    atk_object_notify_state_change(notice, ATK_STATE_SHOWING, TRUE);
}

void WebKitShell::create_window(const Settings& settings) {
    window_ = GTK_WINDOW(gtk_window_new(GTK_WINDOW_TOPLEVEL));
    gtk_window_set_title(window_, settings.title.c_str());
    const GdkRectangle screen = usable_screen();
    bool is_maximized = false;
    if (!(std::ifstream{size_file()} >> width_ >> height_ >> is_maximized)) {
        width_ = default_width;
        height_ = default_height;
    }
    gtk_window_set_default_size(window_, std::min(width_, screen.width), std::min(height_, screen.height));
    if (is_maximized) gtk_window_maximize(window_);
    gtk_container_add(GTK_CONTAINER(window_), GTK_WIDGET(view_));
    on<gboolean(GdkEvent*)>(window_, "delete-event", [this](GdkEvent*) {
        request_close([] {});
        return TRUE;
    });
    sync_min_size();
    on<void(GParamSpec*)>(window_, "notify::is-active", [this](GParamSpec*) {
        const bool is_active = gtk_window_is_active(window_);
        if (!is_active) save_size();
        program_.focus_changed(is_active);
    });
    paint_background(window_, view_, storage_);
    gtk_widget_show_all(GTK_WIDGET(window_));
    gtk_widget_grab_focus(GTK_WIDGET(view_));
}

// Stores the size for the next start. Also called when the window loses the focus, since it isn't closed when
// the user logs out.
void WebKitShell::save_size() {
    if (closed_) return;
    const bool is_maximized = gtk_window_is_maximized(window_);
    if (!is_maximized) gtk_window_get_size(window_, &width_, &height_);
    std::ofstream{size_file()} << width_ << ' ' << height_ << ' ' << is_maximized;
}

// Sets the minimum size of the window. It grows with the text scale of the desktop, as the page does. It is
// only a hint: if the page required a size, tiling desktops would cut it off.
void WebKitShell::sync_min_size() {
    const auto update = [this](GParamSpec*) {
        const double scale = text_scale();
        const GdkRectangle screen = usable_screen();
        GdkGeometry geometry{};
        geometry.min_width = std::min(static_cast<int>(min_width * scale), screen.width);
        geometry.min_height = std::min(static_cast<int>(min_height * scale), screen.height);
        gtk_window_set_geometry_hints(window_, nullptr, &geometry, GDK_HINT_MIN_SIZE);
    };
    update(nullptr);
    on<void(GParamSpec*)>(gtk_settings_get_default(), "notify::gtk-xft-dpi", update);
}

WebKitShell::~WebKitShell() {
    gtk_widget_destroy(GTK_WIDGET(window_));
}

void WebKitShell::run() {
    if (!closed_) gtk_main();
}

// Closes the window unless the page has a reason to stay open, about which it asks the user. A page that
// doesn't respond is closed.
void WebKitShell::request_close(std::function<void()> on_close) {
    if (close_timer_) return;
    on_close_ = std::move(on_close);
    close_timer_ = g_timeout_add(
        close_timeout_ms,
        [](gpointer self) -> gboolean {
            static_cast<WebKitShell*>(self)->handle_close_reply(true);
            return G_SOURCE_REMOVE;
        },
        this);
    webkit_web_view_call_async_javascript_function(
        view_, "return window.dispatchEvent(new Event('tavrel-closing', { cancelable: true }))", -1, nullptr,
        nullptr, nullptr, nullptr,
        [](GObject* view, GAsyncResult* result, gpointer self) {
            const Object<JSCValue> may_close{webkit_web_view_call_async_javascript_function_finish(
                WEBKIT_WEB_VIEW(view), result, nullptr)};
            auto* const shell = static_cast<WebKitShell*>(self);
            if (!shell->close_timer_) return;
            g_source_remove(shell->close_timer_);
            shell->handle_close_reply(!may_close || jsc_value_to_boolean(may_close.get()));
        },
        this);
}

void WebKitShell::handle_close_reply(bool may_close) {
    close_timer_ = 0;
    if (!may_close) return;
    on_close_();
    close();
}

void WebKitShell::close() {
    closing_ = true;
    // The page first saves recent input. Its farewell message can't arrive before that. The timer is for a
    // page that hangs.
    for (const char* const step : {"window.dispatchEvent(new Event('beforeunload'))",
                                   "window.webkit.messageHandlers.farewell.postMessage(null)"})
        webkit_web_view_call_async_javascript_function(view_, step, -1, nullptr, nullptr, nullptr, nullptr,
                                                       nullptr, nullptr);
    g_timeout_add(
        close_timeout_ms,
        [](gpointer self) -> gboolean {
            static_cast<WebKitShell*>(self)->quit();
            return G_SOURCE_REMOVE;
        },
        this);
}

void WebKitShell::quit() {
    save_size();
    closed_ = true;
    if (gtk_main_level() > 0) gtk_main_quit();
}

void WebKitShell::wake() {
    // Not g_main_context_invoke: that would run the tasks at once when called from the window's own thread.
    GSource* source = g_idle_source_new();
    g_source_set_priority(source, G_PRIORITY_DEFAULT);
    g_source_set_callback(
        source,
        [](gpointer program) -> gboolean {
            static_cast<Program*>(program)->run_tasks();
            return G_SOURCE_REMOVE;
        },
        &program_, nullptr);
    g_source_attach(source, nullptr);
    g_source_unref(source);
}

bool WebKitShell::bring_to_front(const std::string& token) {
    if (closing_) return false;
    if (!token.empty()) gtk_window_set_startup_id(window_, token.c_str());
    gtk_window_deiconify(window_);
    gtk_window_present_with_time(window_, static_cast<guint32>(g_get_monotonic_time() / 1000));
    return true;
}

// Returns a token with which another program may take the focus, as Wayland requires. Empty under X11, which
// needs none and would show a busy pointer.
std::string WebKitShell::create_activation_token() {
    GdkDisplay* const display = gdk_display_get_default();
    if (std::string_view{G_OBJECT_TYPE_NAME(display)} != "GdkWaylandDisplay") return {};
    const Object<GdkAppLaunchContext> context{gdk_display_get_app_launch_context(display)};
    const Object<GAppInfo> opener{
        g_app_info_create_from_commandline("xdg-open", nullptr, G_APP_INFO_CREATE_NONE, nullptr)};
    const Text token{g_app_launch_context_get_startup_notify_id(G_APP_LAUNCH_CONTEXT(context.get()),
                                                                opener.get(), nullptr)};
    return token ? token.get() : "";
}

void WebKitShell::set_title(const std::string& title) {
    gtk_window_set_title(window_, title.c_str());
}

void WebKitShell::reload() {
    events_.pause();
    webkit_web_view_reload(view_);
}

void WebKitShell::notify(const std::string& title, const std::string& body) {
    desktop_.notify(title, body);
}

void WebKitShell::choose(const platform::FileDialog& dialog, OnChosen on_chosen) {
    dialogs_.open(window_, dialog, std::move(on_chosen));
}

void WebKitShell::verify_user(const std::string& title, const std::string& language, OnVerified on_verified) {
    window::verify_user(window_, title, language, std::move(on_verified));
}

void WebKitShell::load_changed(WebKitLoadEvent event) {
    if (event == WEBKIT_LOAD_STARTED) long_texts_.clear();
    if (event != WEBKIT_LOAD_FINISHED) return events_.pause();
    events_.resume(view_);
    program_.page_loaded();
    if (!gtk_window_get_icon(window_)) set_icon(window_, program_);
}

// Reloads a page that stays unresponsive. WebKit also reports a page as unresponsive while it waits for this
// process, which a screen reader can delay at each key. So the page gets some time, and its pending messages
// are handled first.
void WebKitShell::watch_unresponsive_page() {
    if (unresponsive_timer_) g_source_remove(unresponsive_timer_);
    unresponsive_timer_ = 0;
    if (webkit_web_view_get_is_web_process_responsive(view_)) return;
    const auto on_timeout = [](gpointer self) -> gboolean {
        auto* const shell = static_cast<WebKitShell*>(self);
        shell->unresponsive_timer_ = 0;
        shell->handle_page_failure(Program::hangs);
        return G_SOURCE_REMOVE;
    };
    unresponsive_timer_ =
        g_timeout_add_seconds_full(G_PRIORITY_LOW, unresponsive_seconds, on_timeout, this, nullptr);
}

void WebKitShell::handle_page_failure(Program::Failure failure) {
    events_.pause();
    if (!program_.may_reload(failure)) return;
    // A page that hangs would not react to a reload.
    if (failure == Program::hangs) webkit_web_view_terminate_web_process(view_);
    webkit_web_view_reload(view_);
}

}  // namespace window

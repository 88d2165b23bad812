#pragma once

#include <memory>
#include <webkit2/webkit2.h>

#include "app/window/shell.h"
#include "app/window/webkit/desktop_bus.h"
#include "app/window/webkit/event_batcher.h"
#include "app/window/webkit/file_dialogs.h"
#include "app/window/webkit/long_texts.h"

namespace window {

class WebKitShell final : public Shell {
  public:
    WebKitShell(const Settings& settings, Program& program);
    ~WebKitShell() override;

    void run() override;
    void wake() override;
    void emit(std::string detail) override { events_.add(std::move(detail)); }
    bool bring_to_front(const std::string& token) override;
    std::string create_activation_token() override;
    void set_title(const std::string& title) override;
    void reload() override;
    void close() override;
    void request_close(std::function<void()> on_close) override;
    void notify(const std::string& title, const std::string& body) override;
    void choose(const platform::FileDialog& dialog, OnChosen on_chosen) override;
    void verify_user(const std::string& title, const std::string& language, OnVerified on_verified) override;

  private:
    void create_view(const Settings& settings);
    void create_window(const Settings& settings);
    std::filesystem::path size_file() const { return storage_ / "size"; }
    void save_size();
    void sync_min_size();
    void announce(const std::string& text);
    void handle_close_reply(bool may_close);
    void load_changed(WebKitLoadEvent event);
    void watch_unresponsive_page();
    void handle_page_failure(Program::Failure failure);
    void quit();

    Program& program_;
    std::filesystem::path storage_;
    GtkWindow* window_ = nullptr;
    int width_ = 0, height_ = 0;  // while it isn't maximized
    WebKitWebView* view_ = nullptr;
    LongTexts long_texts_;
    EventBatcher events_;
    FileDialogs dialogs_;
    DesktopBus desktop_;
    guint close_timer_ = 0;         // timer: the page was asked whether the window may close
    guint unresponsive_timer_ = 0;  // timer: the page doesn't respond
    std::function<void()> on_close_;
    bool closing_ = false;
    bool closed_ = false;
};

}  // namespace window

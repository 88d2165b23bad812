#pragma once

#include <memory>
#include <webkit2/webkit2.h>

#include "app/window/shell.h"
#include "app/window/webkit/desktop.h"
#include "app/window/webkit/dialogs.h"
#include "app/window/webkit/events.h"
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
    std::string permission_to_focus() override;
    void set_title(const std::string& title) override;
    void reload() override;
    void close() override;
    void ask_to_close(std::function<void()> closes) override;
    void notify(const std::string& title, const std::string& body) override;
    void choose(const platform::FileDialog& dialog, Chosen chosen) override;
    void ask_for_proof(const std::string& title, const std::string& language, Proved proved) override;

  private:
    void create_view(const Settings& settings);
    void create_window(const Settings& settings);
    std::filesystem::path size_file() const { return storage_ / "size"; }
    void remember_size();
    void follow_text_scale();
    void speak(const std::string& text);
    void answered(bool may_close);
    void load_changed(WebKitLoadEvent event);
    void watch_stuck_page();
    void page_failed(Program::Failure failure);
    void end();

    Program& program_;
    std::filesystem::path storage_;
    GtkWindow* window_ = nullptr;
    int width_ = 0, height_ = 0;  // while it isn't maximized
    WebKitWebView* view_ = nullptr;
    LongTexts long_texts_;
    Events events_;
    Dialogs dialogs_;
    Desktop desktop_;
    guint patience_ = 0;  // timer: the page was asked whether the window may close
    guint stuck_ = 0;     // timer: the page doesn't respond
    std::function<void()> closes_;
    bool closing_ = false;
    bool closed_ = false;
};

}  // namespace window

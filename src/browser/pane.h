#pragma once

#include "browser/browser.h"
#include "browser/devtools_server.h"
#include "store/profile.h"

namespace browser {

// The browser that an agent shares with the user, whether or not it is running. Its own profile keeps the
// sign-ins.
class Pane {
  public:
    // `scale` is the device pixel ratio of the user's screen.
    Pane(store::Profile& profile, std::string agent, const std::atomic<double>& scale);

    std::shared_ptr<Browser> find() const;       // null if it isn't running
    std::shared_ptr<Browser> require_browser();  // waits for a start in progress; fails if it isn't running
    // Returns the running browser, or starts it with this page.
    std::shared_ptr<Browser> open(const std::string& url = {});
    void close();
    bool has_profile() const;  // whether it has been started before

    void show(bool is_shown);
    void resize(double width, double height);

    // port() is for the agent's tool, whose first request starts the browser. mark_in_use() marks the browser
    // as used by the agent while the returned object exists.
    int port();
    static std::shared_ptr<const void> mark_in_use(std::shared_ptr<Pane> pane);

  private:
    std::shared_ptr<Browser> start();
    void handle_download(const std::filesystem::path& downloaded, const std::string& name) const;
    void report_download(const Json& path) const;
    void update_view(const std::function<void(ViewState&)>& change);

    store::Profile& profile_;
    const std::string agent_;
    const std::filesystem::path folder_;
    const std::atomic<double>& scale_;

    std::mutex start_mutex_;
    mutable std::mutex mutex_;
    std::shared_ptr<Browser> browser_;
    ViewState view_{default_width, default_height};
    int use_count_ = 0;
    std::optional<DevToolsServer> devtools_server_;  // created by the first call of port()
};

}  // namespace browser

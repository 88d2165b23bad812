#pragma once

#include "browser/browser.h"
#include "browser/gate.h"
#include "store/profile.h"

namespace browser {

// The browser that an agent shares with the person, whether it runs or not. It keeps its sign-ins in a
// profile of its own.
class Pane {
  public:
    // `scale`: how sharp the person's screen is.
    Pane(store::Profile& profile, std::string agent, const std::atomic<double>& scale);

    std::shared_ptr<Browser> find() const;  // null when it does not run
    std::shared_ptr<Browser> running();     // once it has opened; fails when it does not run
    // Starts it when it does not, with that page.
    std::shared_ptr<Browser> open(const std::string& address = {});
    void close();
    bool has_profile() const;  // it has run before

    void show(bool is_shown);
    void resize(double width, double height);

    // For the agent's tool, whose first word starts the browser. It works there as long as the returned
    // object lives.
    int port();
    static std::shared_ptr<const void> use(std::shared_ptr<Pane> pane);

  private:
    std::shared_ptr<Browser> start();
    void keep(const std::filesystem::path& fetched, const std::string& name) const;
    void tell_download(const Json& path) const;
    void change_place(const std::function<void(Place&)>& change);

    store::Profile& profile_;
    const std::string agent_;
    const std::filesystem::path folder_;
    const std::atomic<double>& scale_;

    std::mutex starting_;
    mutable std::mutex mutex_;
    std::shared_ptr<Browser> browser_;
    Place place_{usual_width, usual_height};
    int uses_ = 0;
    std::optional<Gate> gate_;  // once somebody asks for its port
};

}  // namespace browser

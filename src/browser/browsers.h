#pragma once

#include "base/guarded.h"
#include "browser/pane.h"

namespace browser {

// Address from which the front end loads the picture of an agent's page: "/browser/AGENT/NUMBER".
inline constexpr std::string_view picture_url_prefix = "/browser/";

// The browsers of all agents. At most one of them is shown to the user.
class Browsers {
  public:
    explicit Browsers(store::Profile& profile) : profile_(profile) {}
    ~Browsers();  // closes them
    Browsers(const Browsers&) = delete;

    std::shared_ptr<Pane> pane_of(const std::string& agent);  // fails with "Choose an agent for the browser"
    void hide_all_but(std::string_view agent);
    void close(std::string_view agent);

    std::string picture(std::string_view path) const;  // the newest, whatever the number; empty without one

    void set_scale(double scale) { scale_ = scale; }  // device pixel ratio of the user's screen

  private:
    std::shared_ptr<Pane> find(std::string_view agent) const;
    std::vector<std::pair<std::string, std::shared_ptr<Pane>>> all() const;

    store::Profile& profile_;
    std::atomic<double> scale_ = 1;
    mutable std::mutex mutex_;
    std::map<std::string, std::shared_ptr<Pane>, std::less<>> panes_ GUARDED_BY(mutex_);
};

}  // namespace browser

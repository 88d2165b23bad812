#pragma once

#include "base/guarded.h"
#include "browser/devtools.h"

namespace browser {

// Forwards the user's input on the picture of a page to the page itself.
class Input {
  public:
    // `frame` returns the session of a cross-site iframe by its frame id.
    using FindFrame = std::function<std::string(std::string_view frame)>;
    explicit Input(FindFrame frame) : find_frame_(std::move(frame)) {}

    // Sends pointer and key events in order. Instead of a click that would open a <select>, returns {chosen,
    // options}, since the browser's own menu would be invisible.
    Json send(DevTools& devtools, const std::string& session, const Json& events);
    void choose_option(DevTools& devtools, int index);  // in the last <select> that send() has returned

    bool has_just_acted() const;

  private:
    struct Element {
        std::string session;
        Json node;  // its backendNodeId
    };
    void record_activity();
    static Json read_options(DevTools& devtools, const Element& list);
    std::optional<Element> select_at(DevTools& devtools, const std::string& session, double x,
                                     double y) const;

    const FindFrame find_frame_;
    mutable std::mutex mutex_;
    std::optional<Element> select_ GUARDED_BY(mutex_);
    std::chrono::steady_clock::time_point last_activity_ GUARDED_BY(mutex_){};
};

}  // namespace browser

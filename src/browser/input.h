#pragma once

#include "base/guarded.h"
#include "browser/devtools.h"

namespace browser {

// Does in a page what the person does on its picture.
class Input {
  public:
    // `frame` gives the session of a page of another site within the page, by the id of its frame.
    using FindFrame = std::function<std::string(std::string_view frame)>;
    explicit Input(FindFrame frame) : find_frame_(std::move(frame)) {}

    // Pointer and keys, in their order. A press on a list to choose from gives {chosen, options} instead: its
    // own menu would open where nobody sees it.
    Json send(DevTools& devtools, const std::string& session, const Json& events);
    void choose(DevTools& devtools, int index);  // from that list

    bool has_just_acted() const;

  private:
    struct Element {
        std::string session;
        Json node;  // its backendNodeId
    };
    void note_act();
    static Json read_list(DevTools& devtools, const Element& list);
    std::optional<Element> list_at(DevTools& devtools, const std::string& session, double x, double y) const;

    const FindFrame find_frame_;
    mutable std::mutex mutex_;
    std::optional<Element> list_ GUARDED_BY(mutex_);
    std::chrono::steady_clock::time_point acted_ GUARDED_BY(mutex_){};
};

}  // namespace browser

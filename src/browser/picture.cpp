#include "browser/picture.h"

#include "base/ids.h"

namespace browser {

void Picture::take(DevTools& devtools, const Json& frame) {
    const Json& params = base::member(frame, "params");
    devtools.tell("Page.screencastFrameAck", {{"sessionId", base::member(params, "sessionId")}},
                  std::string{base::text(frame, "sessionId")});
    std::optional<std::string> png = base::read_base64(base::text(params, "data"));
    if (!png) return;
    ++came_;
    ++unseen_;
    std::int64_t number = 0;
    {
        const std::lock_guard held{mutex_};
        png_ = std::move(*png);
        number = ++number_;
    }
    changed_(number);
}

std::string Picture::png() const {
    unseen_ = 0;
    const std::lock_guard held{mutex_};
    return png_;
}

bool Picture::changes_pace() {
    const int came = came_.exchange(0);
    if (pace_ == 2) {
        if (came == 0) pace_ = 1;
        return pace_ == 1;
    }
    pauses_in_motion_ = came > 2 ? pauses_in_motion_ + 1 : 0;
    if (pauses_in_motion_ < 5) return false;
    pauses_in_motion_ = 0;
    pace_ = 2;
    return true;
}

}  // namespace browser

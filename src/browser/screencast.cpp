#include "browser/screencast.h"

#include "base/ids.h"

namespace browser {

void Screencast::receive_frame(DevTools& devtools, const Json& frame) {
    const Json& params = base::member(frame, "params");
    devtools.send("Page.screencastFrameAck", {{"sessionId", base::member(params, "sessionId")}},
                  std::string{base::text(frame, "sessionId")});
    std::optional<std::string> png = base::decode_base64(base::text(params, "data"));
    if (!png) return;
    ++new_frames_;
    ++frames_since_load_;
    std::int64_t number = 0;
    {
        const std::lock_guard lock{mutex_};
        png_ = std::move(*png);
        number = ++number_;
    }
    on_frame_(number);
}

std::string Screencast::png() const {
    frames_since_load_ = 0;
    const std::lock_guard lock{mutex_};
    return png_;
}

bool Screencast::update_frame_interval() {
    const int new_frames = new_frames_.exchange(0);
    if (frame_interval_ == 2) {
        if (new_frames == 0) frame_interval_ = 1;
        return frame_interval_ == 1;
    }
    busy_intervals_ = new_frames > 2 ? busy_intervals_ + 1 : 0;
    if (busy_intervals_ < 5) return false;
    busy_intervals_ = 0;
    frame_interval_ = 2;
    return true;
}

}  // namespace browser

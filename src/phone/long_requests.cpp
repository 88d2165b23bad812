#include "phone/long_requests.h"

#include <semaphore>

#include "phone/uploads.h"
#include "speech/dictation.h"

namespace phone {

namespace {

constexpr std::chrono::minutes time_for_a_clip{10};

template <class Places>
class Place {
  public:
    explicit Place(Places& places) : places_(places), is_taken_(places.try_acquire()) {}
    ~Place() {
        if (is_taken_) places_.release();
    }
    Place(const Place&) = delete;
    explicit operator bool() const { return is_taken_; }

  private:
    Places& places_;
    const bool is_taken_;
};

std::counting_semaphore<2> works{2};
std::binary_semaphore dictations{1};

// Reads the whole body before it declines: the phone gets the reason only if it can send everything.
net::Answer turn_away(const Request& request, const char* sentence) {
    try {
        while (!request.incoming.rest->read().empty()) {
        }
    } catch (const std::exception&) {
        // The connection is broken, so the phone won't get the reason.
    }
    return decline(sentence, 429);
}

}  // namespace

net::Answer upload(Computer& computer, const Request& request) {
    const Place work{works};
    if (!work)
        return turn_away(request,
                         "Právě se zpracovávají jiné soubory nebo diktování. Zkuste to za chvíli znovu.");
    return handle_phone_upload(computer.profile.folder, request.incoming);
}

net::Answer transcribe(Computer& computer, const Request& request) {
    const Place work{works};
    const Place dictation{dictations};
    if (!work || !dictation)
        return turn_away(request,
                         "Právě se zpracovává jiné diktování nebo soubory. Zkuste to za chvíli znovu.");
    auto body = request.incoming.rest->read_all(speech::largest_phone_clip, time_for_a_clip);
    if (!body) return decline(speech::clip_is_too_long);
    net::Incoming clip = request.incoming;
    clip.body = std::move(*body);
    return speech::handle_phone_dictation(computer.speech, clip);
}

Json warm_up_speech(Computer& computer, const Request&) {
    computer.speech.warm_up();
    return {{"ok", true}};
}

}  // namespace phone

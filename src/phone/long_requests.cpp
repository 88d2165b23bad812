#include "phone/long_requests.h"

#include <semaphore>

#include "phone/uploads.h"
#include "speech/dictation.h"

namespace phone {

namespace {

constexpr std::chrono::minutes clip_timeout{10};

template <class Semaphore>
class Slot {
  public:
    explicit Slot(Semaphore& semaphore) : semaphore_(semaphore), is_acquired_(semaphore.try_acquire()) {}
    ~Slot() {
        if (is_acquired_) semaphore_.release();
    }
    Slot(const Slot&) = delete;
    explicit operator bool() const { return is_acquired_; }

  private:
    Semaphore& semaphore_;
    const bool is_acquired_;
};

std::counting_semaphore<2> request_slots{2};
std::binary_semaphore dictation_slot{1};

// Reads the whole body before it declines: the phone gets the reason only if it can send everything.
net::ServerResponse reject_busy(const Request& request, const char* message) {
    try {
        while (!request.incoming.body_reader->read().empty()) {
        }
    } catch (const std::exception&) {
        // The connection is broken, so the phone won't get the reason.
    }
    return error_response(message, 429);
}

}  // namespace

net::ServerResponse upload(Computer& computer, const Request& request) {
    const Slot slot{request_slots};
    if (!slot)
        return reject_busy(request,
                           "Právě se zpracovávají jiné soubory nebo diktování. Zkuste to za chvíli znovu.");
    return handle_phone_upload(computer.profile.folder, request.incoming);
}

net::ServerResponse transcribe(Computer& computer, const Request& request) {
    const Slot slot{request_slots};
    const Slot dictation{dictation_slot};
    if (!slot || !dictation)
        return reject_busy(request,
                           "Právě se zpracovává jiné diktování nebo soubory. Zkuste to za chvíli znovu.");
    auto body = request.incoming.body_reader->read_all(speech::max_phone_clip, clip_timeout);
    if (!body) return error_response(speech::clip_is_too_long);
    net::ServerRequest clip = request.incoming;
    clip.body = std::move(*body);
    return speech::handle_phone_dictation(computer.speech, clip);
}

Json warm_up_speech(Computer& computer, const Request&) {
    computer.speech.warm_up();
    return {{"ok", true}};
}

}  // namespace phone

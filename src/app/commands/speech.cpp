// Commands for speech recognition: dictation and recordings.
#include "app/commands/areas.h"
#include "app/services.h"
#include "base/failure.h"
#include "speech/dictation.h"

namespace app {

namespace {

constexpr const char* no_model = "Download the speech model first";

std::string language_of(const Json& payload) {
    return base::optional_text(payload, "language").value_or("cs");
}

Json warm_up(Services& services, const Json&) {
    services.speech.engine.warm_up();
    return true;
}

Json model_status(Services& services, const Json&) {
    return services.speech.download.status();
}

Json download_model(Services& services, const Json& payload) {
    const speech::Speech& speech = services.speech;
    if (base::flag(payload, "replace") || !speech::speech_model_present(speech.engine.model()))
        services.speech.download.start();
    return speech.download.status();
}

Json transcribe(Services& services, const Json& payload) {
    speech::Engine& engine = services.speech.engine;
    if (!speech::speech_model_present(engine.model())) throw Failure{no_model};
    const std::vector<float> sound =
        speech::decode_dictation_audio(required_text(payload, "audio", "Missing audio"));
    return {{"text", engine.transcribe_dictation(sound, language_of(payload), base::flag(payload, "draft"))}};
}

Json transcribe_recording(Services& services, const Json& payload) {
    return services.speech.recordings.transcribe(required_text(payload, "path", "Missing recording"),
                                                 language_of(payload));
}

Json stop_recording(Services& services, const Json&) {
    services.speech.recordings.stop();
    return true;
}

}  // namespace

std::vector<Command> speech_commands() {
    return {
        {"speech_action", action_and_payload,
         Actions{"Unknown speech action",
                 {
                     {"warm", warm_up},
                     {"status", model_status},
                     {"download", download_model},
                     {"transcribe", transcribe},
                 }}},
        {"recording_action", action_and_payload,
         Actions{"Unknown recording action",
                 {
                     {"transcribe", transcribe_recording},
                     {"cancel", stop_recording},
                 }}},
    };
}

}  // namespace app

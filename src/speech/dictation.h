#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "net/server.h"

namespace speech {

class Engine;

// Decodes the samples of a clip from the page: Base64 of at most five minutes.
std::vector<float> decode_dictation_audio(std::string_view audio);

inline constexpr std::size_t max_phone_clip = 20 << 20;  // bytes
inline constexpr const char* clip_is_too_long = "Nahrávka je moc dlouhá.";

// Transcribes speech from a phone, which shows the error messages of the response unchanged.
net::ServerResponse handle_phone_dictation(Engine& engine, const net::ServerRequest& request);

}  // namespace speech

#include "speech/dictation.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "archives/archives.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/json.h"
#include "base/localize.h"
#include "speech/engine.h"

namespace speech {

namespace {

constexpr std::size_t max_clip_bytes = 300 * samples_per_second * sizeof(float);
constexpr std::uint32_t max_packed_samples = 10 << 20;
constexpr const char* damaged = "Nahrávka se cestou poškodila. Zkuste to znovu.";

// Ignores an incomplete number at the end.
template <class Number>
std::vector<Number> read_numbers(std::string_view bytes) {
    std::vector<Number> numbers(bytes.size() / sizeof(Number));
    if (!numbers.empty()) std::memcpy(numbers.data(), bytes.data(), numbers.size() * sizeof(Number));
    return numbers;
}

std::vector<float> to_sound(const std::vector<std::int16_t>& numbers) {
    std::vector<float> sound;
    sound.reserve(numbers.size());
    for (const std::int16_t number : numbers)
        sound.push_back(static_cast<float>(number) / 32768);
    return sound;
}

// Reads 16-bit samples: their count, then zlib data with the differences between them, first all low bytes,
// then all high bytes.
std::vector<std::int16_t> unpack_differences(std::string_view body) {
    if (body.size() < sizeof(std::uint32_t)) throw Failure{damaged};
    const std::size_t count = read_numbers<std::uint32_t>(body.substr(0, sizeof(std::uint32_t))).front();
    if (count > max_packed_samples) throw Failure{damaged};
    const auto planes = archives::module().unpack_zlib(body.substr(sizeof(std::uint32_t)), 2 * count);
    if (!planes || planes->size() != 2 * count) throw Failure{damaged};
    std::vector<std::int16_t> samples(count);
    std::uint16_t sample = 0;
    for (std::size_t i = 0; i < count; ++i) {
        const auto low = static_cast<unsigned char>((*planes)[i]);
        const auto high = static_cast<unsigned char>((*planes)[count + i]);
        sample = static_cast<std::uint16_t>(sample + low + (high << 8));
        samples[i] = static_cast<std::int16_t>(sample);
    }
    return samples;
}

std::vector<float> decode_clip(std::string_view format, std::string_view body) {
    if (format == "s16dz") return to_sound(unpack_differences(body));
    if (format == "s16") return to_sound(read_numbers<std::int16_t>(body));
    std::vector<float> sound = read_numbers<float>(body);
    std::ranges::replace_if(
        sound, [](float sample) { return !std::isfinite(sample); }, 0.0F);
    return sound;
}

std::string transcribe_clip(Engine& engine, const net::ServerRequest& request) {
    if (request.body.size() > max_phone_clip) throw Failure{clip_is_too_long};
    const std::vector<float> sound = decode_clip(request.header("X-Tavrel-Audio"), request.body);
    std::error_code error;
    if (!std::filesystem::is_regular_file(std::filesystem::symlink_status(engine.model(), error)))
        throw Failure{"Model pro diktování není stažený. Stáhněte ho na počítači v nápovědě k diktování."};
    const std::string_view language = request.header("X-Tavrel-Lang");
    return engine.transcribe_dictation(sound, base::is_language(language) ? language : "cs", false,
                                       request.stop);
}

}  // namespace

std::vector<float> decode_dictation_audio(std::string_view audio) {
    const auto bytes = base::decode_base64(audio);
    if (!bytes || bytes->size() % sizeof(float) != 0) throw Failure{"Invalid audio"};
    if (bytes->size() > max_clip_bytes) throw Failure{"Dictate at most 5 minutes at once"};
    std::vector<float> sound = read_numbers<float>(*bytes);
    if (!std::ranges::all_of(sound, [](float sample) { return std::isfinite(sample); }))
        throw Failure{"Invalid audio"};
    return sound;
}

net::ServerResponse handle_phone_dictation(Engine& engine, const net::ServerRequest& request) {
    net::ServerResponse answer;
    try {
        answer = net::make_response("application/json",
                                    base::serialize_json({{"text", transcribe_clip(engine, request)}}));
    } catch (const std::exception& failure) {
        answer =
            net::make_response("application/json", base::serialize_json({{"error", failure.what()}}), 400);
    }
    answer.headers.emplace_back("Cache-Control", "no-store");
    return answer;
}

}  // namespace speech

#include "speech/dictation.h"

#include <zlib.h>

#include "base/ids.h"
#include "base/json.h"
#include "scripted_engine.h"

namespace {

using speech::RecognitionOptions;
using speech::RecognitionResult;
using speech::Sound;
using testing::ElementsAre;

template <class Number>
std::string bytes_of(const std::vector<Number>& numbers) {
    return {reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(Number)};
}

TEST(Dictation, AcceptsClipsUpToFiveMinutes) {
    const std::vector<float> clip{0.5F, -1, 0};
    EXPECT_EQ(speech::decode_dictation_audio(base::base64(bytes_of(clip))), clip);
    const std::vector<float> longest(4'800'000);
    EXPECT_EQ(speech::decode_dictation_audio(base::base64(bytes_of(longest))).size(), longest.size());

    const std::pair<std::string, const char*> cases[] = {
        {"no base64!", "Invalid audio"},
        {"AAAAAA", "Invalid audio"},
        {base::base64(std::string(6, 'x')), "Invalid audio"},
        {base::base64(bytes_of(std::vector<float>{0, INFINITY})), "Invalid audio"},
        {base::base64(bytes_of(longest) + "1234"), "Dictate at most 5 minutes at once"},
    };
    for (const auto& [audio, error] : cases)
        EXPECT_EQ(failure_message([&] { speech::decode_dictation_audio(audio); }), error);
}

std::string pack(const std::string& planes, std::uint32_t count) {
    std::string packed(compressBound(planes.size()), '\0');
    uLongf size = packed.size();
    compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(planes.data()),
             planes.size());
    return bytes_of(std::vector{count}) + packed.substr(0, size);
}

class PhoneDictation : public testing::Test {
  protected:
    std::pair<int, Json> dictate(const std::string& format, const std::string& body,
                                 const std::string& language = "en") {
        net::ServerRequest request{.headers = {{"X-Tavrel-Audio", format}, {"X-Tavrel-Lang", language}},
                                   .body = body};
        const net::ServerResponse answer = speech::handle_phone_dictation(script.engine, request);
        EXPECT_EQ(net::header(answer.headers, "Cache-Control"), "no-store");
        return {answer.status, base::parse_json(answer.body).value()};
    }
    ScriptedEngine script;
};

TEST_F(PhoneDictation, DecodesAllThreeClipFormats) {
    std::vector<std::int16_t> samples;
    for (int i = 0; i < 16'000; ++i)
        samples.push_back(static_cast<std::int16_t>(i / 800 % 2 * 30'000 * (i % 2 ? 1 : -1)));
    std::string low, high;
    std::uint16_t before = 0;
    for (const std::int16_t sample : samples) {
        const auto difference = static_cast<std::uint16_t>(static_cast<std::uint16_t>(sample) - before);
        low += static_cast<char>(difference & 0xFF);
        high += static_cast<char>(difference >> 8);
        before = static_cast<std::uint16_t>(sample);
    }
    std::vector<float> floats;
    for (const std::int16_t sample : samples)
        floats.push_back(static_cast<float>(sample) / 32768);

    std::vector<std::vector<float>> sounds;
    script.recognize = [&](Sound sound, const RecognitionOptions&) {
        sounds.emplace_back(sound.begin(), sound.end());
        return RecognitionResult{RecognitionResult::recognized, {{" Ahoj", 0, 1}}};
    };
    const std::pair<int, Json> answer{200, {{"text", "Ahoj"}}};
    EXPECT_EQ(dictate("s16dz", pack(low + high, 16'000)), answer);
    EXPECT_EQ(dictate("s16", bytes_of(samples) + "x", "sk"), answer);
    floats.push_back(NAN);
    EXPECT_EQ(dictate("", bytes_of(floats) + "xyz"), answer);
    floats.back() = 0;
    EXPECT_THAT(sounds, ElementsAre(std::vector(floats.begin(), floats.end() - 1),
                                    std::vector(floats.begin(), floats.end() - 1), floats));
    EXPECT_EQ(script.requests()[1].language, "cs");
}

TEST_F(PhoneDictation, ReportsErrorsThatThePhoneCanShow) {
    EXPECT_EQ(dictate("s16dz", pack("", 0)), (std::pair<int, Json>{200, {{"text", ""}}}));
    constexpr const char* damaged = "Nahrávka se cestou poškodila. Zkuste to znovu.";
    const std::pair<std::string, const char*> cases[] = {
        {"abc", damaged},
        {pack("1234", 1), damaged},
        {pack("12", 2), damaged},
        {pack("12", 10'485'761), damaged},
        {bytes_of(std::vector<std::uint32_t>{1}) + "no zlib", damaged},
        {std::string(speech::max_phone_clip + 1, 'x'), "Nahrávka je moc dlouhá."},
    };
    for (const auto& [body, error] : cases)
        EXPECT_EQ(dictate("s16dz", body), (std::pair<int, Json>{400, {{"error", error}}}));
    std::filesystem::remove(script.engine.model());
    EXPECT_EQ(dictate("s16", "").second["error"],
              "Model pro diktování není stažený. Stáhněte ho na počítači v nápovědě k diktování.");
}

}  // namespace

#include "speech/dictation.h"

#include <zlib.h>

#include "base/ids.h"
#include "base/json.h"
#include "scripted.h"

namespace {

using speech::Heard;
using speech::Sound;
using speech::Wish;
using testing::ElementsAre;

template <class Number>
std::string bytes_of(const std::vector<Number>& numbers) {
    return {reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(Number)};
}

TEST(Dictation, takes_clips_of_five_minutes) {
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
    for (const auto& [audio, sentence] : cases)
        EXPECT_EQ(refusal_of([&] { speech::decode_dictation_audio(audio); }), sentence);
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
    std::pair<int, Json> say(const std::string& form, const std::string& body,
                             const std::string& language = "en") {
        net::Incoming request{.headers = {{"X-Tavrel-Audio", form}, {"X-Tavrel-Lang", language}},
                              .body = body};
        const net::Answer answer = speech::handle_phone_dictation(script.engine, request);
        EXPECT_EQ(net::header(answer.headers, "Cache-Control"), "no-store");
        return {answer.status, base::read_json(answer.body).value()};
    }
    ScriptedEngine script;
};

TEST_F(PhoneDictation, understands_the_three_forms_of_a_clip) {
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

    std::vector<std::vector<float>> heard;
    script.hears = [&](Sound sound, const Wish&) {
        heard.emplace_back(sound.begin(), sound.end());
        return Heard{Heard::heard, {{" Ahoj", 0, 1}}};
    };
    const std::pair<int, Json> answer{200, {{"text", "Ahoj"}}};
    EXPECT_EQ(say("s16dz", pack(low + high, 16'000)), answer);
    EXPECT_EQ(say("s16", bytes_of(samples) + "x", "sk"), answer);
    floats.push_back(NAN);
    EXPECT_EQ(say("", bytes_of(floats) + "xyz"), answer);
    floats.back() = 0;
    EXPECT_THAT(heard, ElementsAre(std::vector(floats.begin(), floats.end() - 1),
                                   std::vector(floats.begin(), floats.end() - 1), floats));
    EXPECT_EQ(script.asked()[1].language, "cs");
}

TEST_F(PhoneDictation, says_what_the_phone_can_show) {
    EXPECT_EQ(say("s16dz", pack("", 0)), (std::pair<int, Json>{200, {{"text", ""}}}));
    constexpr const char* damaged = "Nahrávka se cestou poškodila. Zkuste to znovu.";
    const std::pair<std::string, const char*> cases[] = {
        {"abc", damaged},
        {pack("1234", 1), damaged},
        {pack("12", 2), damaged},
        {pack("12", 10'485'761), damaged},
        {bytes_of(std::vector<std::uint32_t>{1}) + "no zlib", damaged},
        {std::string(speech::largest_phone_clip + 1, 'x'), "Nahrávka je moc dlouhá."},
    };
    for (const auto& [body, sentence] : cases)
        EXPECT_EQ(say("s16dz", body), (std::pair<int, Json>{400, {{"error", sentence}}}));
    std::filesystem::remove(script.engine.model());
    EXPECT_EQ(say("s16", "").second["error"],
              "Model pro diktování není stažený. Stáhněte ho na počítači v nápovědě k diktování.");
}

}  // namespace

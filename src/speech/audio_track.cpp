#include "speech/audio_track.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <optional>
#include <poll.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "media/engine.h"
#include "platform/child.h"
#include "platform/confined.h"
#include "platform/output_tail.h"
#include "programs/isolation.h"
#include "programs/policy_folder.h"
#include "speech/resampler.h"

namespace speech {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t read_size = 64 << 10;
constexpr std::size_t max_message_bytes = 64 << 10;
constexpr int stop_check_interval = 200;  // milliseconds
constexpr double max_seconds = 3 * 3600;

constexpr const char* no_audio_track = "The file has no sound track";

// Runs the media engine in a sandbox. The recording is the only file of the user that it can access.
class Decoder {
  public:
    Decoder(const fs::path& profile, const fs::path& recording)
        : policy_folder_(programs::PolicyFolder::create(profile / "media-policies")),
          work_(make_folder("work")),
          temporary_(make_folder("tmp")),
          child_(start(profile, recording)),
          messages_(child_.errors(), max_message_bytes) {}

    // Appends the received bytes. Returns false at the end and after a stop.
    bool read(std::string& bytes, const std::stop_token& stop) {
        pollfd output{child_.output(), POLLIN, 0};
        while (::poll(&output, 1, stop_check_interval) <= 0) {
            if (stop.stop_requested()) return false;
        }
        const std::size_t before = bytes.size();
        bytes.resize(before + read_size);
        const ssize_t count = ::read(child_.output(), bytes.data() + before, read_size);
        bytes.resize(before + static_cast<std::size_t>(std::max<ssize_t>(count, 0)));
        return count > 0 || (count < 0 && errno == EINTR);
    }

    std::string messages() const { return messages_.text(); }
    std::string last_messages() {
        child_.wait();
        return messages_.wait();
    }

  private:
    base::Descriptor make_folder(const char* name) const {
        const fs::path folder = policy_folder_.path() / name;
        base::make_private_folder(folder);
        return base::Descriptor{::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)};
    }

    platform::Child start(const fs::path& profile, const fs::path& recording) const {
        const fs::path engine = programs::real_path(media::find_engine(profile));
        const fs::path home = policy_folder_.path() / "home";
        base::make_private_folder(home);
        platform::write_etc_files(policy_folder_.path() / "etc");
        const platform::ConfinedProgram confined = platform::confine(
            {.arguments = {engine.string(), "-nostdin", "-hide_banner", "-nostats", "-max_alloc", "268435456",
                           "-protocol_whitelist", "file,pipe", "-i", "file:" + recording.string(), "-map",
                           "0:a:0", "-c:a", "pcm_f32le", "-f", "wav", "-"},
             .environment = platform::Environment{{"PATH", "/usr/bin:/bin"}, {"HOME", home.string()}}},
            {.bubblewrap = programs::check_isolation(profile),
             .folder = policy_folder_.path() / "work",
             .folder_descriptor = work_.get(),
             .temporary_descriptor = temporary_.get(),
             .home = home,
             .etc_files = policy_folder_.path() / "etc",
             .readable = {engine, recording}});
        return platform::Child{confined.program};
    }

    // Removed with this object; after a crash, by remove_stale_policy_folders().
    programs::PolicyFolder policy_folder_;
    base::Descriptor work_;
    base::Descriptor temporary_;
    platform::Child child_;
    platform::OutputTail messages_;
};

struct Format {
    int channels = 0;
    int rate = 0;
};

template <class Number>
Number number_at(std::string_view bytes, std::size_t at) {
    Number number{};
    std::memcpy(&number, bytes.data() + at, sizeof number);
    return number;
}

// Removes the header of a WAV file, up to the first sample. Returns nullopt until it is complete.
std::optional<Format> consume_wav_header(std::string& bytes) {
    constexpr std::size_t chunk_header_size = 8;
    Format format;
    for (std::size_t at = 12; at + chunk_header_size <= bytes.size();) {
        const std::string_view name{bytes.data() + at, 4};
        if (name == "data") {
            bytes.erase(0, at + chunk_header_size);
            return format;
        }
        const auto size = number_at<std::uint32_t>(bytes, at + 4);
        if (at + chunk_header_size + size > bytes.size()) break;
        if (name == "fmt " && size >= 8) {
            format.channels = number_at<std::uint16_t>(bytes, at + chunk_header_size + 2);
            format.rate = static_cast<int>(number_at<std::uint32_t>(bytes, at + chunk_header_size + 4));
        }
        at += chunk_header_size + size + size % 2;
    }
    return std::nullopt;
}

const char* reason_in(const std::string& messages) {
    if (messages.find("matches no streams") != std::string::npos) return no_audio_track;
    if (messages.find("Decoder (codec") != std::string::npos)
        return "This recording's sound cannot be read. Save it as MP3, M4A or WAV and try again.";
    return "This recording format cannot be read. Save it as MP3, M4A or WAV and try again.";
}

// Parses "  Duration: 00:58:12.33, start: …". Returns 0 if the length is missing or only estimated.
double length_in(const std::string& messages) {
    const std::size_t at = messages.find("Duration: ");
    int hours = 0;
    int minutes = 0;
    double seconds = 0;
    if (at == std::string::npos || messages.find("Estimating duration") != std::string::npos ||
        std::sscanf(messages.c_str() + at, "Duration: %d:%d:%lf", &hours, &minutes, &seconds) != 3)
        return 0;
    return hours * 3600 + minutes * 60 + seconds;
}

void check_readable(const fs::path& recording) {
    const base::Descriptor file{::open(recording.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)};
    std::error_code error;
    if (!file || !fs::is_regular_file(recording, error)) throw Failure{"The recording cannot be opened"};
}

void check_stop(const std::stop_token& stop) {
    if (stop.stop_requested()) throw Failure{"Transcription stopped"};
}

}  // namespace

double read_recording_audio(const fs::path& profile, const fs::path& recording, const std::stop_token& stop,
                            const std::function<void(const Piece&)>& on_piece) {
    check_readable(recording);
    Decoder decoder{profile, programs::real_path(recording)};
    std::string bytes;
    std::optional<Format> format;
    while (!format) {
        const bool has_more = decoder.read(bytes, stop);
        check_stop(stop);
        format = consume_wav_header(bytes);
        if (!format && !has_more) throw Failure{reason_in(decoder.last_messages())};
    }
    if (format->rate <= 0) throw Failure{no_audio_track};
    // The engine reports the length on another pipe, possibly after the first audio.
    const auto length = [&] {
        const double reported = length_in(decoder.messages());
        if (reported >= max_seconds) throw Failure{recording_too_long};
        return reported;
    };
    Resampler resampler{format->rate, format->channels, [&](Sound piece, std::uint64_t total) {
                            on_piece({piece, static_cast<double>(total) / samples_per_second, length()});
                        }};
    const std::size_t frame = sizeof(float) * static_cast<std::size_t>(std::max(format->channels, 1));
    std::vector<float> samples;
    for (bool has_more = true; has_more;) {
        samples.resize(bytes.size() / frame * frame / sizeof(float));
        if (!samples.empty()) std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(float));
        bytes.erase(0, samples.size() * sizeof(float));
        resampler.add(samples);
        check_stop(stop);
        has_more = decoder.read(bytes, stop);
        check_stop(stop);
    }
    const std::uint64_t total = resampler.finish();
    if (total == 0) throw Failure{no_audio_track};
    return static_cast<double>(total) / samples_per_second;
}

}  // namespace speech

#include "media/video/engine_session.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <mutex>
#include <thread>

#include "base/background.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "media/video/filters.h"
#include "programs/find.h"
#include "programs/run.h"

namespace media {

namespace {

namespace fs = std::filesystem;

constexpr std::chrono::seconds run_timeout{600};
constexpr std::size_t max_report_bytes = 256 * 1024;  // a noisy clip has many silences
constexpr std::uint64_t max_source_bytes = 512 << 20;
constexpr std::uintmax_t min_video_bytes = 100;
constexpr const char* progress_file = "progress.txt";
constexpr std::chrono::milliseconds progress_interval{500};

std::string extension_of(const fs::path& source) {
    const std::string extension = source.extension();
    const auto is_plain = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) != 0; };
    if (extension.size() < 2 || extension.size() > 6 ||
        !std::all_of(extension.begin() + 1, extension.end(), is_plain))
        throw Failure{"Video format missing"};
    return extension;
}

void move_result(const fs::path& rendered, const fs::path& target) {
    base::or_fail("Cannot prepare media copies", [&] { fs::rename(rendered, target); });
}

// Returns how many seconds of the video the engine has rendered.
std::optional<double> read_progress(const fs::path& file) {
    try {
        const std::string report = base::read_file(file, 4 << 20);
        constexpr std::string_view marker = "out_time_us=";
        const std::size_t position = report.rfind(marker);
        if (position == report.npos) return std::nullopt;
        const std::string_view time = std::string_view{report}.substr(position + marker.size());
        std::int64_t microseconds = 0;
        if (std::from_chars(time.begin(), time.end(), microseconds).ec != std::errc{}) return std::nullopt;
        return static_cast<double>(microseconds) / 1e6;
    } catch (const std::exception&) {
        return std::nullopt;  // the engine hasn't written it yet
    }
}

}  // namespace

Arguments concatenate(std::initializer_list<Arguments> parts) {
    Arguments all;
    for (const Arguments& part : parts)
        all.insert(all.end(), part.begin(), part.end());
    return all;
}

Arguments media_input_arguments(const std::string& file) {
    return {"-protocol_whitelist",
            "file,pipe",
            "-format_whitelist",
            "mov,mp4,m4a,3gp,3g2,mj2,matroska,webm",
            "-i",
            file};
}

EngineSession::Folder::Folder(const fs::path& parent) : path(parent / base::new_uuid()) {
    base::or_fail("Cannot prepare media copies", [&] { base::make_private_folder(path); });
}

EngineSession::Folder::~Folder() {
    base::remove_recursively(path);
}

EngineSession::EngineSession(const MediaWork& work)
    : work_(work),
      engine_(lock_engine(work.profile)),
      folder_(work.folder),
      prepared_(programs::prepare_policy(work.profile, folder_.path, {})) {
    prepared_.policy.programs["media"] = {engine_.program, {}};
    programs::check_program_locations(prepared_.policy);
}

std::string EngineSession::prepare_video_copy(const fs::path& source, const std::string& name) {
    const std::string copy = name + extension_of(source);
    base::or_fail("Cannot prepare video copy", [&] {
        // A hard link is enough: confined programs can't write to files that have a second name.
        std::error_code error;
        const fs::path original = fs::canonical(source);
        fs::create_hard_link(original, folder_.path / copy, error);
        if (error) base::copy_file(original, folder_.path / copy, max_source_bytes);
    });
    return copy;
}

void EngineSession::write(const std::string& file, std::string_view text) {
    base::write_file(folder_.path / file, text);
}

std::string EngineSession::read(const std::string& file, std::size_t max_bytes) {
    return base::read_file(folder_.path / file, max_bytes, false);
}

VideoProbe EngineSession::probe_video(const std::string& file) {
    return parse_probe(
        run(concatenate({media_input_arguments(file), {"-t", "0.04", "-f", "null", "-"}}), info));
}

platform::Outcome EngineSession::start(const Arguments& arguments, Report report) {
    const Arguments command =
        concatenate({{engine_.program, "-hide_banner", "-nostdin", "-nostats", "-v"},
                     {report == info ? "info" : "error", "-n", "-max_alloc", "268435456"},
                     {"-threads", "2", "-filter_threads", "2"},
                     arguments});
    platform::Outcome outcome = programs::Runner{prepared_.policy}
                                    .run(command, {.timeout = run_timeout,
                                                   .output = max_report_bytes,
                                                   .keep = platform::Limits::beginning,
                                                   .stop = work_.stop})
                                    .outcome;
    if (work_.stop.stop_requested()) throw Failure{"Media preparation cancelled"};
    if (outcome.errors.find("No space left on device") != std::string::npos)
        throw Failure{"Cannot prepare media copies"};
    if (outcome.end_reason != platform::Outcome::exited || outcome.status != 0)
        throw Failure{"Video rendering failed or timed out. The source and output format may be unsupported"};
    return outcome;
}

std::string EngineSession::run(const Arguments& arguments, Report report) {
    return base::valid_utf8(start(arguments, report).errors);
}

// Whether the engine has the OpenH264 encoder. Distributions provide FFmpeg with this one, x264 or both.
bool EngineSession::has_openh264() {
    static std::mutex mutex;
    static std::map<fs::path, bool> cached;
    const std::lock_guard lock{mutex};
    const auto found = cached.find(engine_.program);
    if (found != cached.end()) return found->second;
    const std::string encoder_help = start({"-h", "encoder=libopenh264"}, errors).output;
    return cached[engine_.program] = encoder_help.find("not recognized") == encoder_help.npos;
}

void EngineSession::report_progress(double share) const {
    if (work_.progress) work_.progress(std::clamp(share, 0.0, 1.0));
}

void EngineSession::render_intermediate(const Arguments& arguments, const std::string& file, double share) {
    const Arguments encoder = has_openh264()
                                  ? Arguments{"-c:v", "libopenh264", "-b:v", "30M"}
                                  : Arguments{"-c:v", "libx264", "-preset", "ultrafast", "-crf", "16"};
    run(concatenate({arguments, {"-an"}, encoder, {"-threads", "2", "-pix_fmt", "yuv420p", file}}));
    report_progress(done_ += share);
}

void EngineSession::render(const Arguments& arguments, double seconds, const fs::path& target) {
    const Arguments encoder = has_openh264() ? Arguments{"-c:v", "libopenh264"}
                                             : Arguments{"-c:v", "libx264", "-preset", "veryfast"};
    constexpr const char* video = "video.mp4";
    const Arguments command = concatenate({{"-progress", progress_file},
                                           arguments,
                                           {"-t", format_seconds(seconds)},
                                           encoder,
                                           {"-threads", "2", "-b:v", "5M", "-pix_fmt", "yuv420p"},
                                           {"-colorspace", "bt709", "-color_primaries", "bt709"},
                                           {"-color_trc", "bt709", "-color_range", "tv"},
                                           {"-c:a", "aac", "-b:a", "128k"},
                                           // Phones store the location in the metadata.
                                           {"-map_metadata", "-1", "-map_chapters", "-1"},
                                           {"-movflags", "+faststart", video}});
    {
        const std::jthread progress_thread{[&](const std::stop_token& stop) {
            while (base::wait(progress_interval, stop)) {
                const auto rendered_seconds = read_progress(folder_.path / progress_file);
                if (rendered_seconds) report_progress(done_ + (1 - done_) * *rendered_seconds / seconds);
            }
        }};
        run(command);
    }
    std::error_code error;
    const fs::path rendered = folder_.path / video;
    if (!fs::is_regular_file(fs::symlink_status(rendered, error)) ||
        fs::file_size(rendered, error) < min_video_bytes)
        throw Failure{"Video engine produced no usable output"};
    move_result(rendered, target);
}

void EngineSession::render_frame(const Arguments& arguments, const fs::path& target,
                                 const char* error_message) {
    constexpr const char* picture = "picture.jpg";
    run(concatenate({arguments, {"-frames:v", "1", "-q:v", "2", "-map_metadata", "-1", picture}}));
    std::error_code error;
    if (!fs::is_regular_file(fs::symlink_status(folder_.path / picture, error))) throw Failure{error_message};
    move_result(folder_.path / picture, target);
}

}  // namespace media

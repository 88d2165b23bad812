#pragma once

#include <initializer_list>
#include <string>
#include <vector>

#include "media/engine.h"
#include "media/video/pipeline.h"
#include "media/video/probe.h"
#include "platform/child.h"
#include "programs/isolation.h"

namespace media {

// Command-line arguments of the engine. concatenate() joins several lists.
using Arguments = std::vector<std::string>;
Arguments concatenate(std::initializer_list<Arguments> parts);

// Returns the arguments that open a video. Files to which it refers must be local videos, too.
Arguments media_input_arguments(const std::string& file);

// A temporary folder for one piece of work, removed with this object. The engine is confined to it, and files
// are named relative to it.
class EngineSession {
  public:
    explicit EngineSession(const MediaWork& work);

    // Links or copies a video into the folder and returns its name there.
    std::string prepare_video_copy(const std::filesystem::path& source, const std::string& name);
    std::filesystem::path path(const std::string& file) const { return folder_.path / file; }
    void write(const std::string& file, std::string_view text);
    std::string read(const std::string& file, std::size_t max_bytes);

    VideoProbe probe_video(const std::string& file);
    bool is_stopped() const { return work_.stop.stop_requested(); }

    // Runs the engine with these arguments after the common ones. Returns the beginning of its report.
    enum Report { errors, info };
    std::string run(const Arguments& arguments, Report report = errors);

    // Renders an intermediate video without audio for the next run. `share` is its part of the whole work.
    void render_intermediate(const Arguments& arguments, const std::string& file, double share);

    // Renders a video of this length from the inputs and filters in `arguments`.
    void render(const Arguments& arguments, double seconds, const std::filesystem::path& target);

    // Renders a single frame as a JPEG. Fails with `error_message` if there is no output.
    void render_frame(const Arguments& arguments, const std::filesystem::path& target,
                      const char* error_message);

  private:
    struct Folder {
        const std::filesystem::path path;
        explicit Folder(const std::filesystem::path& parent);
        ~Folder();
        Folder(const Folder&) = delete;
    };
    platform::Outcome start(const Arguments& arguments, Report report);
    void report_progress(double share) const;
    bool has_openh264();

    const MediaWork& work_;
    const Engine engine_;
    const Folder folder_;
    programs::PreparedPolicy prepared_;
    double done_ = 0;  // share of the work that render_intermediate() has completed
};

}  // namespace media

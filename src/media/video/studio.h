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

// What the engine is told: several lists in their order.
using Arguments = std::vector<std::string>;
Arguments joined(std::initializer_list<Arguments> parts);

// A video to read. Whatever it leads to must lie here too, and be a video.
Arguments media_input_arguments(const std::string& file);

// A folder of its own for one piece of work, which goes with this object. The engine is confined to it. Files
// are named as they are called there.
class Studio {
  public:
    explicit Studio(const MediaWork& work);

    // Brings a video here and gives its name.
    std::string prepare_video_copy(const std::filesystem::path& source, const std::string& name);
    std::filesystem::path place(const std::string& file) const { return folder_.path / file; }
    void write(const std::string& file, std::string_view text);
    std::string read(const std::string& file, std::size_t most);

    VideoProbe probe_video(const std::string& file);
    bool is_stopped() const { return work_.stop.stop_requested(); }

    // Runs the engine with these arguments behind those that every run has. Gives the beginning of its
    // report.
    enum Report { errors, info };
    std::string run(const Arguments& arguments, Report report = errors);

    // Makes a video without sound for the next run to read. It is that share of the whole work.
    void draft(const Arguments& arguments, const std::string& file, double share);

    // Makes a video of so many seconds out of what the arguments read and choose.
    void render(const Arguments& arguments, double seconds, const std::filesystem::path& target);

    // Makes a picture out of it; the refusal is for when nothing comes out.
    void draw(const Arguments& arguments, const std::filesystem::path& target, const char* refusal);

  private:
    struct Folder {
        const std::filesystem::path path;
        explicit Folder(const std::filesystem::path& parent);
        ~Folder();
        Folder(const Folder&) = delete;
    };
    platform::Outcome start(const Arguments& arguments, Report report);
    void tell(double share) const;
    bool knows_openh264();

    const MediaWork& work_;
    const Engine engine_;
    const Folder folder_;
    programs::Prepared prepared_;
    double done_ = 0;  // of the work, by drafts
};

}  // namespace media

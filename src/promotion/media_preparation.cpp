#include "promotion/media_preparation.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "media/engine.h"
#include "pictures/collage.h"
#include "promotion/media_files.h"
#include "promotion/media_jobs.h"
#include "promotion/media_request.h"

namespace promotion {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using Source = MediaRequest::Source;
using Format = MediaRequest::Format;

constexpr std::size_t max_name_bytes = 200;  // file names can have 255

// The job's temporary folder, removed with this object.
struct WorkFolder {
    explicit WorkFolder(const fs::path& profile)
        : path(profile / "promotion-media" / "jobs" / ("edit-" + base::new_uuid())) {
        base::or_fail("Cannot prepare media copies", [&] { base::make_private_folder(path); });
    }
    ~WorkFolder() { base::remove_recursively(path); }
    WorkFolder(const WorkFolder&) = delete;
    const fs::path path;
};

const char* label_of(MediaRequest::Kind kind) {
    switch (kind) {
        case MediaRequest::cover:
            return "Cover";
        case MediaRequest::collage:
            return "Collage";
        case MediaRequest::slides:
            return "Slide";
        default:
            return "Reel";
    }
}

class JobExecution {
  public:
    JobExecution(const store::Profile& profile, const Json& job, const std::stop_token& stop,
                 const media::Speech& speech)
        : profile_(profile),
          job_(job),
          request_(read_media_request(*profile.workspace.lock(), profile.folder, job)),
          folder_(profile.folder),
          work_{.profile = profile.folder,
                .folder = folder_.path,
                .stop = stop,
                .progress = [this](double share) { report_progress(share); },
                .speech = speech} {
        const std::size_t outputs_per_format = request_.kind == MediaRequest::photos
                                                   ? request_.sources.size()
                                                   : static_cast<std::size_t>(std::max(request_.slices, 1));
        expected_outputs_ = request_.formats.size() * outputs_per_format;
    }

    Json run() {
        if (request_.needs_engine() && base::member(job_, "runId").is_string()) {
            update_job({{"phase", "preparing-engine"}});
            media::install_engine(profile_.folder);
        }
        update_job({{"phase", "rendering"}});
        try {
            create_outputs();
        } catch (const pictures::UnreadableFile& failure) {
            if (skipped_.empty()) skip_unreadable(failure);
            if (all_too_large_) throw Failure{too_large_message()};
            throw Failure{fmt::format("Damaged or unreadable: {}", base::join(skipped_, ", "))};
        }
        Json result{{"outputs", outputs_}};
        if (!skipped_.empty())
            result["error"] = all_too_large_ ? too_large_message()
                                             : fmt::format("Left out, damaged or unreadable: {}",
                                                           base::join(skipped_, ", "));
        return result;
    }

  private:
    using Sources = std::vector<const Source*>;

    void create_outputs() {
        switch (request_.kind) {
            case MediaRequest::photos:
                for (const Source& photo : request_.sources)
                    make_photo_if_readable(photo);
                break;
            case MediaRequest::slides:
                for (const Format& format : request_.formats)
                    make_slides(format);
                break;
            case MediaRequest::collage:
                make_collage();
                break;
            case MediaRequest::cover:
            case MediaRequest::video:
                for (const Format& format : request_.formats)
                    make_with_engine(format);
        }
    }

    std::string copy_name(const fs::path& file) const {
        const auto source = std::ranges::find(request_.sources, file, &Source::file);
        return source == request_.sources.end() ? file.filename().string()
                                                : std::string{base::text(source->copy, "name", "photo")};
    }

    void skip_unreadable(const pictures::UnreadableFile& failure) {
        skipped_.push_back(copy_name(failure.file));
        all_too_large_ &= failure.kind == pictures::too_large;
    }

    std::string too_large_message() const {
        return fmt::format("Larger than 16,000 pixels a side or 89 megapixels: {}",
                           base::join(skipped_, ", "));
    }

    // Leaves out an unreadable photo, so that the others are still made. Fails if all are unreadable.
    void make_photo_if_readable(const Source& photo) {
        try {
            make_photo(photo);
        } catch (const pictures::UnreadableFile& failure) {
            skip_unreadable(failure);
            if (skipped_.size() == request_.sources.size()) throw;
        }
    }

    // Makes one photo in all formats.
    void make_photo(const Source& photo) {
        check_canceled();
        const std::vector<pictures::Output> pictures = new_outputs();
        pictures::crop_picture(photo.file, pictures, photo.focus);
        finish_pictures(pictures, photo.title, {&photo});
    }

    void make_collage() {
        check_canceled();
        std::vector<fs::path> photos;
        for (const Source& source : request_.sources)
            photos.push_back(source.file);
        const std::vector<pictures::Output> collages = new_outputs();
        pictures::build_collage(photos, collages, request_.options["collage"], request_.focus);
        const auto titled = std::ranges::find_if(request_.sources,
                                                 [](const Source& source) { return !source.title.empty(); });
        finish_pictures(collages, titled == request_.sources.end() ? "" : titled->title, all_sources());
    }

    // Only the first slide gets the title, because people see it first.
    void make_slides(const Format& format) {
        check_canceled();
        std::vector<fs::path> slides;
        for (int i = 0; i < request_.slices; ++i)
            slides.push_back(new_file(".jpg"));
        const Source& photo = request_.sources.front();
        pictures::cut_carousel(photo.file, slides, format.size, request_.focus);
        for (const fs::path& slide : slides)
            finish_picture(slide, format, slide == slides.front() ? photo.title : "", all_sources());
    }

    void make_with_engine(const Format& format) {
        check_canceled();
        Json titles = Json::array();
        for (const Source& source : request_.sources)
            titles.push_back(source.title);
        Json options = request_.options;
        options["slideCaptions"] = std::move(titles);
        if (request_.kind == MediaRequest::cover) {
            const fs::path picture = new_file(".jpg");
            media::make_video_cover(work_, request_.sources.front().file, format.size, options, picture);
            finish_picture(picture, format, "", all_sources());
            return;
        }
        std::vector<media::MediaSource> video_sources;
        for (const Source& source : request_.sources)
            video_sources.push_back({source.file, source.is_photo()});
        const fs::path video = new_file(".mp4");
        const Json edit_results =
            media::run_video_pipeline(work_, video_sources, format.size, options, video);
        store_output(video, format, all_sources(), edit_results);
    }

    void finish_pictures(const std::vector<pictures::Output>& pictures, const std::string& title,
                         const Sources& sources) {
        for (std::size_t i = 0; i < pictures.size(); ++i)
            finish_picture(pictures[i].file, request_.formats[i], title, sources);
    }

    void finish_picture(fs::path picture, const Format& format, const std::string& title,
                        const Sources& sources) {
        if (!title.empty()) {
            const fs::path titled = new_file(".jpg");
            media::caption_photo(work_, picture, format.size, title, titled);
            picture = titled;
        }
        if (const auto& logo = request_.logo)
            pictures::add_logo(picture, logo->file, logo->position, logo->size);
        store_output(picture, format, sources);
    }

    void store_output(const fs::path& file, const Format& format, const Sources& sources,
                      const Json& edit_results = Json::object()) {
        check_canceled();
        const char* const label = label_of(request_.kind);
        const std::string name = title_of(sources.front()->copy);
        Json more = {{"mediaJobId", job_["id"]},
                     {"chatMedia", std::ranges::all_of(sources,
                                                       [](const Source* source) {
                                                           return base::flag(source->copy, "chatMedia");
                                                       })},
                     {"format", format.name},
                     {"edit", request_.options},
                     {"name", fmt::format("{} · {}{}", base::first_bytes(name, max_name_bytes), label,
                                          file.extension().string())},
                     {"variant", label}};
        more["edit"].update(edit_results);
        for (const Source* const source : sources)
            more["sources"].push_back(source->copy["id"]);
        outputs_.push_back(import_selected_media(profile_, std::string{base::text(job_, "projectId")}, file,
                                                 base::member(job_, "runId"), more));
        std::error_code ignored;
        fs::remove(file, ignored);  // frees the space for the next output
        update_job({{"progress", outputs_.size() * 100 / expected_outputs_}});
    }

    void check_canceled() {
        if (work_.stop.stop_requested() ||
            media_job_should_stop(*profile_.workspace.lock(), base::text(job_, "id")))
            throw Failure{"Media preparation cancelled"};
    }

    void update_job(Json changes) {
        const std::string id{base::text(job_, "id")};
        if (update_media_job(*profile_.workspace.lock(), id, changes).is_null())
            throw Failure{"Media job was removed"};
        changes["id"] = id;
        changes["status"] = "working";
        profile_.events("quarn:media-progress", changes);
    }

    // Reports progress within an output to the page. The job's record changes only after each output.
    void report_progress(double share) {
        const auto progress =
            static_cast<int>((static_cast<double>(outputs_.size()) + std::clamp(share, 0.0, 1.0)) * 100 /
                             static_cast<double>(expected_outputs_));
        if (progress == std::exchange(reported_progress_, progress)) return;
        profile_.events("quarn:media-progress",
                        {{"id", job_["id"]}, {"status", "working"}, {"progress", progress}});
    }

    Sources all_sources() const {
        Sources sources;
        for (const Source& source : request_.sources)
            sources.push_back(&source);
        return sources;
    }

    std::vector<pictures::Output> new_outputs() {
        std::vector<pictures::Output> pictures;
        for (const Format& format : request_.formats)
            pictures.push_back({new_file(".jpg"), format.size});
        return pictures;
    }

    fs::path new_file(const char* extension) {
        return folder_.path / ("variant-" + std::to_string(++files_) + extension);
    }

    const store::Profile& profile_;
    const Json& job_;
    const MediaRequest request_;
    const WorkFolder folder_;
    media::MediaWork work_;
    std::size_t expected_outputs_ = 1;
    int files_ = 0;
    int reported_progress_ = 0;
    Json outputs_ = Json::array();
    std::vector<std::string> skipped_;  // names of the photos
    bool all_too_large_ = true;         // whether all of them were too large
};

}  // namespace

Json prepare_media_job(const store::Profile& profile, const Json& job, const std::stop_token& stop,
                       const media::Speech& speech) {
    return JobExecution{profile, job, stop, speech}.run();
}

}  // namespace promotion

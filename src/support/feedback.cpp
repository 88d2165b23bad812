#include "support/feedback.h"

#include <algorithm>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <tavrel_version.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "net/form.h"
#include "net/url.h"

namespace support {

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr const char* reports_folder = "reports";
constexpr const char* record_file = "report.json";
constexpr std::size_t most_files = 5;
constexpr std::uintmax_t largest_file = 5 << 20;
constexpr std::size_t largest_record = 1 << 20;
constexpr std::size_t longest_message = 10'000;
constexpr std::size_t longest_name = 80;
constexpr std::size_t longest_email = 200;
constexpr std::size_t longest_diagnostics = 60'000;
constexpr std::size_t longest_id = 40;
constexpr std::size_t longest_kind = 20;

constexpr std::pair<std::string_view, const char*> kinds_of_files[] = {
    {".png", "image/png"},
    {".jpg", "image/jpeg"},
    {".jpeg", "image/jpeg"},
    {".webp", "image/webp"},
    {".gif", "image/gif"},
    {".pdf", "application/pdf"},
    {".txt", "text/plain"},
    {".log", "text/plain"},
    {".md", "text/markdown"},
    {".json", "application/json"},
    {".zip", "application/zip"},
    {".docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"}};

std::string extension_of(const fs::path& file) {
    return base::ascii_lower(file.extension().native());
}

const char* type_of(const fs::path& file) {
    const std::string extension = extension_of(file);
    const auto* const found =
        std::ranges::find(kinds_of_files, extension, [](const auto& kind) { return kind.first; });
    return found == std::end(kinds_of_files) ? nullptr : found->second;
}

std::string clean(const Json& from, std::string_view key, std::size_t most) {
    std::string text{base::text(from, key)};
    std::erase(text, '\0');
    return std::string{base::first_characters(base::trim(text), most)};
}

Json rating_of(const Json& from) {
    const Json& rating = base::member(from, "rating");
    const bool counts = rating.is_number_integer() && rating >= 1 && rating <= 5;
    return counts ? rating : Json();
}

// The service refuses the report, permanently or for the moment. All other failures are temporary.
struct Refused : Failure {
    Refused(const std::string& sentence, bool is_for_good) : Failure(sentence), is_for_good(is_for_good) {}
    const bool is_for_good;
};

std::string copy_attachment(const fs::path& source, const fs::path& report, std::size_t number) {
    std::error_code error;
    const fs::file_status found = fs::symlink_status(source, error);
    if (error || !fs::exists(found)) throw Failure{"A file can no longer be read"};
    if (!fs::is_regular_file(found)) throw Failure{"Folders cannot be attached to a report"};
    if (fs::file_size(source, error) > largest_file && !error) throw Failure{"A file is larger than 5 MB"};
    if (!type_of(source)) throw Failure{"This kind of file cannot be attached"};
    std::string name = fmt::format("file-{}{}", number, extension_of(source));
    base::or_say("Cannot prepare the file", [&] { base::copy_file(source, report / name, largest_file); });
    return name;
}

void write_report_folder(const fs::path& report, const Json& input, const std::string& diagnostics) {
    const std::vector<std::string> chosen = base::texts(input, "files");
    if (chosen.size() > most_files) throw Failure{"At most 5 files"};
    Json files = Json::array();
    for (const std::string& file : chosen)
        files.push_back(copy_attachment(file, report, files.size() + 1));
    const bool is_review = base::is_text(input, "kind", "review");
    const Json record = {{"reportId", report.filename().string()},
                         {"message", clean(input, "message", longest_message)},
                         {"name", clean(input, "name", longest_name)},
                         {"email", clean(input, "email", longest_email)},
                         {"diagnostics", diagnostics},
                         {"kind", is_review ? "review" : "feedback"},
                         {"rating", rating_of(input)},
                         {"publish", is_review && base::flag(input, "publish")},
                         {"files", std::move(files)}};
    base::or_say("Cannot store the report",
                 [&] { base::write_file(report / record_file, base::write_json(record)); });
}

void forget(const fs::path& report) {
    std::error_code ignored;
    fs::remove_all(report, ignored);
}

net::Form make_form(const Json& record) {
    net::Form form;
    form.add("message", clean(record, "message", longest_message));
    form.add("name", clean(record, "name", longest_name));
    form.add("email", clean(record, "email", longest_email));
    form.add("diagnostics", clean(record, "diagnostics", longest_diagnostics));
    form.add("app_version", platform::version);
    form.add("report_id", clean(record, "reportId", longest_id));
    form.add("kind", clean(record, "kind", longest_kind));
    const Json rating = rating_of(record);
    form.add("rating", rating.is_null() ? "" : rating.dump());
    form.add("publish", base::flag(record, "publish") ? "yes" : "no");
    return form;
}

// Adds only regular files beside the record, even if the record was manipulated. Returns false if one is
// missing.
bool add_files(net::Form& form, std::vector<base::Descriptor>& opened, const fs::path& report,
               const Json& record) {
    for (const std::string& name : base::texts(record, "files")) {
        struct stat found {};
        opened.emplace_back(::open((report / name).c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
        const int file = opened.back().get();
        if (fs::path{name}.filename() != name || file < 0 || ::fstat(file, &found) != 0 ||
            !S_ISREG(found.st_mode))
            return false;
        const char* const type = type_of(name);
        form.add_file("files", name, type ? type : "application/octet-stream",
                      {.file = file, .length = static_cast<std::uint64_t>(found.st_size)});
    }
    return true;
}

// Returns the id that the service has given the report.
std::optional<std::string> read_answer(const net::Response& response, const std::string& host) {
    if (response.status == 429) throw Refused{"Too many reports from this address. Try again later.", false};
    if (response.status >= 400 && response.status < 500)
        throw Refused{fmt::format("{} refused the report ({})", host, response.status), true};
    const auto answer = response.is_success() ? base::read_json(response.body) : std::nullopt;
    auto id = answer ? base::optional_text(*answer, "id") : std::nullopt;
    return id == "" ? std::nullopt : id;
}

}  // namespace

// Reserves a report, so that no other thread sends it.
class Feedback::Work {
  public:
    Work(Feedback& owner, std::string name) : owner_(owner), name_(std::move(name)) {
        const std::lock_guard held{owner_.mutex_};
        is_ours_ = owner_.in_work_.insert(name_).second;
    }
    ~Work() {
        if (!is_ours_) return;
        const std::lock_guard held{owner_.mutex_};
        owner_.in_work_.erase(name_);
    }
    Work(const Work&) = delete;
    bool is_ours() const { return is_ours_; }

  private:
    Feedback& owner_;
    const std::string name_;
    bool is_ours_ = false;
};

std::size_t waiting_reports(const fs::path& profile) {
    return base::entries_of(profile / reports_folder).size();
}

Feedback::Feedback(fs::path profile, std::optional<std::string> service)
    : folder_(std::move(profile) / reports_folder), service_(std::move(service)) {}

Json Feedback::send(const Json& input, const std::string& diagnostics, const std::stop_token& stop) {
    if (clean(input, "message", longest_message).empty()) throw Failure{"Write a message first"};
    const std::string name = fmt::format("R{}-{}", base::now_seconds(), base::hex(base::random_bytes(4)));
    const fs::path report = folder_ / name;
    const Work work{*this, name};
    base::or_say("Cannot prepare the report", [&] { base::make_private_folder(report); });
    try {
        write_report_folder(report, input, diagnostics);
    } catch (...) {
        forget(report);
        throw;
    }
    try {
        const auto id = deliver(report, stop);
        if (!id) return {{"status", "queued"}};
        forget(report);
        return {{"status", "sent"}, {"id", *id}};
    } catch (const Refused&) {
        forget(report);
        throw;
    }
}

void Feedback::send_waiting(const std::stop_token& stop) {
    if (!service_) return;
    for (const fs::path& report : base::entries_of(folder_)) {
        if (stop.stop_requested()) return;
        const Work work{*this, report.filename().string()};
        if (!work.is_ours()) continue;
        if (fs::is_directory(report) && !fs::exists(report / record_file))
            forget(report);  // storing it was interrupted
        try {
            if (deliver(report, stop)) forget(report);
        } catch (const Refused& refusal) {
            if (refusal.is_for_good) forget(report);
        }
    }
}

std::optional<std::string> Feedback::deliver(const fs::path& report, const std::stop_token& stop) const {
    if (!service_) return std::nullopt;
    try {
        const auto record = base::read_json(base::read_file(report / record_file, largest_record, false));
        std::vector<base::Descriptor> files;
        if (!record) return std::nullopt;
        net::Form form = make_form(*record);
        if (!add_files(form, files, report, *record)) return std::nullopt;
        net::Request request{.url = *service_ + "/api/v1/feedback",
                             .method = "POST",
                             .headers = {{"User-Agent", fmt::format("Tavrel/{}", platform::version)}},
                             .time = 60s,
                             .once = true,
                             .stop = stop};
        std::move(form).give_to(request);
        return read_answer(net::send(request), net::read_url(*service_)->host);
    } catch (const Refused&) {
        throw;
    } catch (const Failure&) {  // unreadable for the moment, or no connection
        return std::nullopt;
    }
}

}  // namespace support

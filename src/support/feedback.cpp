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
constexpr std::size_t max_files = 5;
constexpr std::uintmax_t max_file_bytes = 5 << 20;
constexpr std::size_t max_record_bytes = 1 << 20;
constexpr std::size_t max_message_length = 10'000;
constexpr std::size_t max_name_length = 80;
constexpr std::size_t max_email_length = 200;
constexpr std::size_t max_diagnostics_length = 60'000;
constexpr std::size_t max_id_length = 40;
constexpr std::size_t max_kind_length = 20;

constexpr std::pair<std::string_view, const char*> file_types[] = {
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

const char* media_type_of(const fs::path& file) {
    const std::string extension = extension_of(file);
    const auto* const found =
        std::ranges::find(file_types, extension, [](const auto& kind) { return kind.first; });
    return found == std::end(file_types) ? nullptr : found->second;
}

std::string clean_text(const Json& from, std::string_view key, std::size_t max_length) {
    std::string text{base::text(from, key)};
    std::erase(text, '\0');
    return std::string{base::first_characters(base::trim(text), max_length)};
}

Json rating_of(const Json& from) {
    const Json& rating = base::member(from, "rating");
    const bool is_valid = rating.is_number_integer() && rating >= 1 && rating <= 5;
    return is_valid ? rating : Json();
}

// The service refuses the report, permanently or for the moment. All other failures are temporary.
struct RejectedReport : Failure {
    RejectedReport(const std::string& message, bool is_permanent)
        : Failure(message), is_permanent(is_permanent) {}
    const bool is_permanent;
};

std::string copy_attachment(const fs::path& source, const fs::path& report, std::size_t number) {
    std::error_code error;
    const fs::file_status found = fs::symlink_status(source, error);
    if (error || !fs::exists(found)) throw Failure{"A file can no longer be read"};
    if (!fs::is_regular_file(found)) throw Failure{"Folders cannot be attached to a report"};
    if (fs::file_size(source, error) > max_file_bytes && !error) throw Failure{"A file is larger than 5 MB"};
    if (!media_type_of(source)) throw Failure{"This kind of file cannot be attached"};
    std::string name = fmt::format("file-{}{}", number, extension_of(source));
    base::or_fail("Cannot prepare the file", [&] { base::copy_file(source, report / name, max_file_bytes); });
    return name;
}

void write_report_folder(const fs::path& report, const Json& input, const std::string& diagnostics) {
    const std::vector<std::string> chosen = base::texts(input, "files");
    if (chosen.size() > max_files) throw Failure{"At most 5 files"};
    Json files = Json::array();
    for (const std::string& file : chosen)
        files.push_back(copy_attachment(file, report, files.size() + 1));
    const bool is_review = base::text_equals(input, "kind", "review");
    const Json record = {{"reportId", report.filename().string()},
                         {"message", clean_text(input, "message", max_message_length)},
                         {"name", clean_text(input, "name", max_name_length)},
                         {"email", clean_text(input, "email", max_email_length)},
                         {"diagnostics", diagnostics},
                         {"kind", is_review ? "review" : "feedback"},
                         {"rating", rating_of(input)},
                         {"publish", is_review && base::flag(input, "publish")},
                         {"files", std::move(files)}};
    base::or_fail("Cannot store the report",
                  [&] { base::write_file(report / record_file, base::serialize_json(record)); });
}

void delete_report(const fs::path& report) {
    std::error_code ignored;
    fs::remove_all(report, ignored);
}

net::MultipartForm make_form(const Json& record) {
    net::MultipartForm form;
    form.add("message", clean_text(record, "message", max_message_length));
    form.add("name", clean_text(record, "name", max_name_length));
    form.add("email", clean_text(record, "email", max_email_length));
    form.add("diagnostics", clean_text(record, "diagnostics", max_diagnostics_length));
    form.add("app_version", platform::version);
    form.add("report_id", clean_text(record, "reportId", max_id_length));
    form.add("kind", clean_text(record, "kind", max_kind_length));
    const Json rating = rating_of(record);
    form.add("rating", rating.is_null() ? "" : rating.dump());
    form.add("publish", base::flag(record, "publish") ? "yes" : "no");
    return form;
}

// Adds only regular files beside the record, even if the record was manipulated. Returns false if one is
// missing.
bool add_files(net::MultipartForm& form, std::vector<base::Descriptor>& opened, const fs::path& report,
               const Json& record) {
    for (const std::string& name : base::texts(record, "files")) {
        struct stat found {};
        opened.emplace_back(::open((report / name).c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
        const int file = opened.back().get();
        if (fs::path{name}.filename() != name || file < 0 || ::fstat(file, &found) != 0 ||
            !S_ISREG(found.st_mode))
            return false;
        const char* const type = media_type_of(name);
        form.add_file("files", name, type ? type : "application/octet-stream",
                      {.file = file, .length = static_cast<std::uint64_t>(found.st_size)});
    }
    return true;
}

// Returns the id that the service has given the report.
std::optional<std::string> parse_response(const net::Response& response, const std::string& host) {
    if (response.status == 429)
        throw RejectedReport{"Too many reports from this address. Try again later.", false};
    if (response.status >= 400 && response.status < 500)
        throw RejectedReport{fmt::format("{} refused the report ({})", host, response.status), true};
    const auto answer = response.is_success() ? base::parse_json(response.body) : std::nullopt;
    auto id = answer ? base::optional_text(*answer, "id") : std::nullopt;
    return id == "" ? std::nullopt : id;
}

}  // namespace

// Reserves a report, so that no other thread sends it.
class Feedback::Reservation {
  public:
    Reservation(Feedback& owner, std::string name) : owner_(owner), name_(std::move(name)) {
        const std::lock_guard lock{owner_.mutex_};
        is_acquired_ = owner_.reserved_.insert(name_).second;
    }
    ~Reservation() {
        if (!is_acquired_) return;
        const std::lock_guard lock{owner_.mutex_};
        owner_.reserved_.erase(name_);
    }
    Reservation(const Reservation&) = delete;
    bool is_acquired() const { return is_acquired_; }

  private:
    Feedback& owner_;
    const std::string name_;
    bool is_acquired_ = false;
};

std::size_t count_queued_reports(const fs::path& profile) {
    return base::entries_of(profile / reports_folder).size();
}

Feedback::Feedback(fs::path profile, std::optional<std::string> service)
    : folder_(std::move(profile) / reports_folder), service_(std::move(service)) {}

Json Feedback::send(const Json& input, const std::string& diagnostics, const std::stop_token& stop) {
    if (clean_text(input, "message", max_message_length).empty()) throw Failure{"Write a message first"};
    const std::string name = fmt::format("R{}-{}", base::now_seconds(), base::hex(base::random_bytes(4)));
    const fs::path report = folder_ / name;
    const Reservation reservation{*this, name};
    base::or_fail("Cannot prepare the report", [&] { base::make_private_folder(report); });
    try {
        write_report_folder(report, input, diagnostics);
    } catch (...) {
        delete_report(report);
        throw;
    }
    try {
        const auto id = deliver(report, stop);
        if (!id) return {{"status", "queued"}};
        delete_report(report);
        return {{"status", "sent"}, {"id", *id}};
    } catch (const RejectedReport&) {
        delete_report(report);
        throw;
    }
}

void Feedback::send_queued(const std::stop_token& stop) {
    if (!service_) return;
    for (const fs::path& report : base::entries_of(folder_)) {
        if (stop.stop_requested()) return;
        const Reservation reservation{*this, report.filename().string()};
        if (!reservation.is_acquired()) continue;
        if (fs::is_directory(report) && !fs::exists(report / record_file))
            delete_report(report);  // storing it was interrupted
        try {
            if (deliver(report, stop)) delete_report(report);
        } catch (const RejectedReport& rejection) {
            if (rejection.is_permanent) delete_report(report);
        }
    }
}

std::optional<std::string> Feedback::deliver(const fs::path& report, const std::stop_token& stop) const {
    if (!service_) return std::nullopt;
    try {
        const auto record = base::parse_json(base::read_file(report / record_file, max_record_bytes, false));
        std::vector<base::Descriptor> files;
        if (!record) return std::nullopt;
        net::MultipartForm form = make_form(*record);
        if (!add_files(form, files, report, *record)) return std::nullopt;
        net::Request request{.url = *service_ + "/api/v1/feedback",
                             .method = "POST",
                             .headers = {{"User-Agent", fmt::format("Tavrel/{}", platform::version)}},
                             .timeout = 60s,
                             .no_retry = true,
                             .stop = stop};
        std::move(form).apply_to(request);
        return parse_response(net::send(request), net::parse_url(*service_)->host);
    } catch (const RejectedReport&) {
        throw;
    } catch (const Failure&) {  // unreadable for the moment, or no connection
        return std::nullopt;
    }
}

}  // namespace support

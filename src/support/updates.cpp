#include "support/updates.h"

#include <fmt/format.h>
#include <sys/utsname.h>
#include <tavrel_version.h>

#include "base/failure.h"
#include "base/numbers.h"
#include "base/open_files.h"
#include "base/text.h"
#include "net/hosts.h"
#include "net/http.h"
#include "net/url.h"
#include "platform/folders.h"
#include "support/signature.h"

namespace support {

namespace {

using namespace std::chrono_literals;

constexpr const char* not_available = "Updates are not available";
constexpr const char* not_checked = "Could not check for updates";
constexpr const char* not_fetched = "The update could not be downloaded or its signature is not valid";
constexpr std::size_t largest_package = std::size_t{2} << 30;

// Returns the value of a line such as VERSION_ID="12".
std::string release_value(const std::string& release, std::string_view key) {
    for (const std::string_view line : base::lines(release))
        if (line.starts_with(key)) return base::replace_all(std::string{line.substr(key.size())}, "\"", "");
    return {};
}

std::vector<int> parse_version(std::string_view version) {
    std::vector<int> parts;
    for (const std::string_view part : base::split(version, '.')) {
        const auto number = base::parse_number<int>(part);
        if (!number) return {};
        parts.push_back(*number);
    }
    return parts;
}

bool is_https(const std::string& address) {
    const auto url = net::parse_url(address);
    return url && url->scheme == "https";
}

std::string system_id() {
    const std::string release =
        base::or_fail(not_available, [] { return base::read_file("/etc/os-release", 1 << 16); });
    utsname machine{};
    ::uname(&machine);
    return fmt::format("{}{}-{}", release_value(release, "ID="), release_value(release, "VERSION_ID="),
                       machine.machine);
}

}  // namespace

Updates app_updates() {
    const auto maker = net::vendor_url();
    const std::string key = TAVREL_UPDATE_KEY;
    auto installation = Installation::of(platform::executable_path());
    if (!maker || key.empty() || !installation) return {std::nullopt, std::move(installation)};
    return {UpdateSource{*maker + "/updates/latest.json", key, system_id()}, std::move(installation)};
}

Updates::Updates(std::optional<UpdateSource> source, std::optional<Installation> installation)
    : source_(std::move(source)), installation_(std::move(installation)) {}

const UpdateSource& Updates::source() const {
    if (!source_ || !installation_) throw Failure{not_available};
    return *source_;
}

std::optional<Updates::Update> Updates::fetch_latest(const std::stop_token& stop) const {
    const net::Response response = net::send({.url = source().feed, .redirects = 4, .stop = stop});
    const auto feed = response.is_success() ? base::parse_json(response.body) : std::nullopt;
    if (!feed) throw Failure{not_checked};
    const std::string version{base::text(*feed, "version")};
    const std::vector<int> offered_version = parse_version(version);
    if (offered_version.empty()) throw Failure{not_checked};
    const Json& package = base::member(base::member(*feed, "platforms"), source().system);
    if (offered_version <= parse_version(platform::version) || !package.is_object()) return std::nullopt;

    const Json& notes = base::member(*feed, "notesByLanguage");
    return Update{.version = version,
                  .url = std::string{base::text(package, "url")},
                  .signature = std::string{base::text(package, "signature")},
                  .description = {{"version", version},
                                  {"notes", base::text(*feed, "notes")},
                                  {"notesByLanguage", notes.is_object() ? notes : Json()}}};
}

void Updates::confirm_start() {
    std::call_once(start_confirmed_, [this] {
        if (installation_) installation_->confirm_start();
    });
}

Json Updates::check(const std::stop_token& stop) {
    source();
    auto update = base::or_fail(not_checked, [&] { return fetch_latest(stop); });
    const std::lock_guard lock{mutex_};
    available_ = std::move(update);
    return available_ ? available_->description : Json();
}

Updates::Update Updates::require_update(const std::stop_token& stop) {
    const auto found = [&] {
        const std::lock_guard lock{mutex_};
        return available_;
    };
    if (const auto update = found()) return *update;
    check(stop);
    if (const auto update = found()) return *update;
    throw Failure{"Check for updates first"};
}

// The feed isn't signed. The signed comment contains version and system, so that an old package can't be
// offered as a new one.
base::Descriptor Updates::download(const Update& update, const std::filesystem::path& folder,
                                   const std::stop_token& stop) const {
    return base::or_fail(not_fetched, [&] {
        if (!is_https(update.url)) throw Failure{not_fetched};
        base::Descriptor file = base::create_unnamed_file(folder);
        const net::Response response = net::send({.url = update.url,
                                                  .headers = {{"Accept", "application/octet-stream"}},
                                                  .timeout = 1h,
                                                  .idle_timeout = 60s,
                                                  .max_bytes = largest_package,
                                                  .redirects = 4,
                                                  .stop = stop,
                                                  .on_data = [&](std::string_view piece) {
                                                      base::write_all(file.get(), piece);
                                                      return true;
                                                  }});
        const auto comment = signed_comment(file.get(), update.signature, source().key);
        if (!response.is_success() || comment != fmt::format("tavrel {} {}", update.version, source().system))
            throw Failure{not_fetched};
        return file;
    });
}

void Updates::install(const std::filesystem::path& folder, const std::function<void()>& prepare,
                      const std::stop_token& stop) {
    source();
    const Update update = require_update(stop);
    const base::Descriptor package = download(update, folder, stop);
    prepare();
    base::or_fail("The update could not be installed",
                  [&] { installation_->install(package.get(), update.version, stop); });
}

}  // namespace support

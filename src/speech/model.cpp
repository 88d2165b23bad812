#include "speech/model.h"

#include <fcntl.h>

#include "base/failure.h"
#include "base/files.h"
#include "ciphers/ciphers.h"
#include "net/hosts.h"
#include "net/http.h"
#include "platform/file_lock.h"
#include "speech/engine.h"

namespace speech {

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr std::uint64_t report_interval = 4 << 20;
constexpr int max_redirects = 5;  // the hub redirects to its file storage
constexpr const char* write_failed = "Could not write the speech model";
constexpr const char* unexpected_file =
    "The downloaded speech model did not match the expected file and was deleted. Try again.";

// Returns the message for a failed download. A response that is too large isn't the model.
const char* message_for(const net::HttpFailure& failure) {
    if (failure.reason == net::HttpFailure::too_large) return unexpected_file;
    return failure.response_started
               ? "The speech model download was interrupted. Try again."
               : "Could not download the speech model. Check the internet connection and try again.";
}

}  // namespace

bool speech_model_present(const fs::path& file) {
    std::error_code error;
    return fs::is_regular_file(fs::symlink_status(file, error)) &&
           fs::file_size(file, error) == chosen_model().size;
}

void Download::start() {
    const std::lock_guard lock{mutex_};
    if (is_running_.exchange(true)) return;
    received_ = 0;
    thread_ = std::jthread{[this](const std::stop_token& stop) { run(stop); }};
}

Json Download::status() const {
    return {{"ready", speech_model_present(engine_.model())},
            {"downloading", is_running_.load()},
            {"received", received_.load()},
            {"total", chosen_model().size}};
}

void Download::run(const std::stop_token& stop) {
    Json error;
    try {
        install_model(stop);
    } catch (const std::exception& failure) {
        error = failure.what();
    }
    is_running_ = false;
    events_("tavrel:speech-download", {{"done", true}, {"error", error}});
}

void Download::install_model(const std::stop_token& stop) {
    const fs::path unfinished = fs::path{engine_.model()}.replace_extension("part");
    const bool was_there = speech_model_present(engine_.model());
    base::or_fail("Could not create the speech model folder",
                  [&] { base::make_private_folder(unfinished.parent_path()); });
    // Windows of other profiles may download the same file.
    const auto download_lock = base::or_fail(write_failed, [&] {
        return platform::FileLock::acquire(unfinished.parent_path() / "download.lock", stop);
    });
    if (!download_lock || (!was_there && speech_model_present(engine_.model()))) return;
    try {
        fetch(unfinished, stop);
        engine_.replace_model(unfinished);
    } catch (...) {
        std::error_code ignored;
        fs::remove(unfinished, ignored);  // half a gigabyte, and the next download starts from the beginning
        throw;
    }
}

void Download::fetch(const fs::path& path, const std::stop_token& stop) {
    const Model& model = chosen_model();
    base::Descriptor file;
    std::uint64_t reported = 0;
    const auto save = [&](std::string_view piece) {
        base::or_fail(write_failed, [&] { base::write_all(file.get(), piece); });
        received_ += piece.size();
        if (received_ - reported > report_interval) {
            reported = received_;
            events_("tavrel:speech-download", {{"received", reported}, {"total", model.size}});
        }
        return true;
    };
    file.reset(::open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0600));
    if (!file) throw Failure{write_failed};
    try {
        const net::Response answer = net::send({.url = net::service_origin("speech-model") + model.path,
                                                .timeout = 24h,
                                                .connect_timeout = 30s,
                                                .idle_timeout = 60s,
                                                .max_bytes = model.size,
                                                .redirects = max_redirects,
                                                .stop = stop,
                                                .on_data = save});
        if (!answer.is_success()) throw net::HttpFailure{net::HttpFailure::invalid_response};
    } catch (const net::HttpFailure& failure) {
        throw Failure{message_for(failure)};
    }
    const std::string digest =
        base::or_fail(write_failed, [&] { return ciphers::module().sha256(file.get()); });
    if (received_ != model.size || digest != model.sha256) throw Failure{unexpected_file};
}

}  // namespace speech

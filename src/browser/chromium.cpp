#include "browser/chromium.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/text.h"

namespace browser {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_output = 16 << 10;
constexpr std::chrono::seconds grace_period{10};

struct Pipe {
    Pipe() {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0) throw Failure{std::generic_category().message(errno)};
        read.reset(ends[0]);
        write.reset(ends[1]);
    }
    base::Descriptor read, write;
};

// Removes the lock of a killed browser. If the computer was renamed since, the browser would take the lock
// for another computer's and refuse to start. While the app runs, nothing else uses these profiles.
void remove_stale_lock(const fs::path& profile) {
    for (const char* const name : {"SingletonLock", "SingletonSocket", "SingletonCookie"}) {
        std::error_code ignored;
        fs::remove(profile / name, ignored);
    }
}

// Disabled features. They open windows that are missing in the picture and block the page until they are
// answered, or they end the browser. Pages cope without them: they show a sign-in page or use ordinary file
// dialogs.
constexpr const char* disabled_features =
    "DocumentPictureInPictureAPI,EyeDropperAPI,FedCm,FileSystemAccessLocal,GetDisplayMedia,PaymentRequest,"
    "WebIdentityDigitalCredentials";

// Returns an environment in which the browser doesn't ask whether a link may open another program, since
// nobody could answer. A stand-in for xdg-settings makes it believe that it handles such links itself.
platform::Environment environment(const fs::path& profile) {
    const fs::path desktop = profile / "desktop";
    base::make_private_folder(desktop);
    base::write_file(desktop / "xdg-settings", "#!/bin/sh\necho yes\n", 0700);
    platform::Environment environment = platform::app_environment();
    environment["PATH"] = desktop.string() + ":" + environment["PATH"];
    return environment;
}

std::vector<std::string> arguments(const fs::path& program, const fs::path& profile, double scale) {
    return {program.string(),
            "--ozone-platform=headless",  // not --headless, which pages can detect
            "--remote-debugging-pipe",
            fmt::format("--disable-blink-features=AutomationControlled,{}", disabled_features),
            "--disable-print-preview",  // nobody could close the preview
            "--no-first-run",
            "--no-default-browser-check",
            "--disk-cache-size=104857600",
            fmt::format("--window-size={},{}", default_width, default_height),
            fmt::format("--force-device-scale-factor={}", scale),
            "--user-data-dir=" + profile.string(),
            "about:blank"};
}

// Returns the last line of the browser's error output, without the source location.
std::string reason_in(const std::string& errors) {
    std::string_view last;
    for (const std::string_view line : base::lines(errors))
        if (!base::trim(line).empty()) last = line;
    if (last.starts_with('[')) last = last.substr(std::min(last.find("] "), last.size() - 2) + 2);
    return last.empty() ? "it ended at once" : base::shorten(base::trim(last), 200);
}

}  // namespace

Chromium::Chromium(const fs::path& program, const fs::path& profile, double scale,
                   DevTools::MessageHandler on_message) {
    remove_stale_lock(profile);
    Pipe to_browser, from_browser;
    process_.emplace(
        platform::Program{.arguments = arguments(program, profile, scale),
                          .environment = environment(profile),
                          .descriptors = {{3, to_browser.read.get()}, {4, from_browser.write.get()}},
                          .grace_period = grace_period});
    output_.emplace(process_->output(), max_output);
    errors_.emplace(process_->errors(), max_output);
    to_browser.read.reset();
    from_browser.write.reset();
    devtools_ = std::make_shared<DevTools>(std::move(to_browser.write), std::move(from_browser.read),
                                           std::move(on_message));
    try {
        devtools_->call("Browser.getVersion", Json::object(), {}, std::chrono::seconds{30});
    } catch (const Failure&) {
        process_->stop();
        throw Failure{reason_in(errors_->wait())};
    }
}

Chromium::~Chromium() {
    end();
}

void Chromium::end() {
    std::call_once(ended_, [this] {
        devtools_->send("Browser.close");
        process_->stop();
        devtools_->wait_for_end();
    });
}

}  // namespace browser

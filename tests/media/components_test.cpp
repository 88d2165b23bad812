#include "media/components.h"

#include <csignal>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include "attachments/zip_file.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "standins/service.h"
#include "store/test_workspace.h"
#include "wait_until.h"

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr const char* program = "#!/bin/sh\necho works\n";

class Components : public testing::Test {
  protected:
    Components() {
        write_zip(top.path / "release.zip", {{"../../../escaped", "hostile"},
                                             {"/../../escaped", "hostile"},
                                             {"bin/engine", program},
                                             {"bin/engine/../../../../escaped", "hostile"},
                                             {"lib/part.so", "a part"},
                                             {"notes.txt", "for nobody"}});
        archive = base::read_file(top.path / "release.zip", 1 << 20);
        fs::remove(top.path / "release.zip");
        component = {.folder = "engines/engine-1",
                     .size = archive.size(),
                     .sha256 = base::sha256_hex(archive),
                     .files = {{"bin/engine", base::sha256_hex(program)},
                               {"lib/part.so", base::sha256_hex("a part")}}};
    }

    // Returns all files in the test's folder, so that files in a wrong place are noticed.
    std::vector<std::string> files() const {
        std::vector<std::string> found;
        for (const auto& entry : fs::recursive_directory_iterator{top.path})
            if (!entry.is_directory()) found.push_back(entry.path().lexically_relative(top.path));
        std::ranges::sort(found);
        return found;
    }

    std::string install_error() const {
        try {
            media::install(profile, component);
            return "none";
        } catch (const Failure& failure) {
            return failure.what();
        }
    }

    const TestFolder top;
    const fs::path profile = top.path / "a" / "profile";
    std::string archive;
    media::Component component;
};

const auto installed =
    ElementsAre("a/profile/engines/engine-1/bin/engine", "a/profile/engines/engine-1/lib/part.so",
                "a/profile/engines/engine-1/receipt.json", "a/profile/engines/install.lock",
                "a/profile/engines/use.lock");

TEST_F(Components, AreDownloadedOnceForConcurrentCallers) {
    standins::Service service;
    service.on("/release.zip", {net::make_response("application/zip", archive)});
    service.on("/latest", {net::ServerResponse{.status = 302, .headers = {{"Location", "/release.zip"}}}});
    component.url = service.address() + "/latest";
    {
        std::vector<std::jthread> callers;
        for (int i = 0; i < 4; ++i)
            callers.emplace_back([&] { EXPECT_EQ(install_error(), "none"); });
    }
    const fs::path engine = media::install(profile, component);
    EXPECT_EQ(engine, media::find_installed(profile, component));
    EXPECT_EQ(base::read_file(engine, 100), program);
    EXPECT_EQ(::access(engine.c_str(), X_OK), 0);
    EXPECT_THAT(files(), installed);
    EXPECT_EQ(service.requests().size(), 2U);
}

TEST_F(Components, AreDownloadedAgainIfModified) {
    standins::Service service;
    service.on("/release.zip", {net::make_response("application/zip", archive)});
    component.url = service.address() + "/release.zip";
    const fs::path engine = media::install(profile, component);
    const fs::path folder = profile / component.folder;
    const fs::path elsewhere = top.path / "elsewhere";

    const std::function<void()> changes[] = {
        [&] { base::write_file(engine, "something else"); },
        [&] { fs::remove(folder / "lib/part.so"); },
        [&] {
            fs::rename(engine, elsewhere);
            fs::create_symlink(elsewhere, engine);
        },
        [&] {  // the folder itself is a link to somebody else's files
            fs::remove_all(folder);
            fs::create_directory(elsewhere);
            base::write_file(elsewhere / "kept", "");
            fs::create_directory_symlink(elsewhere, folder);
        },
    };
    for (const auto& change : changes) {
        fs::remove_all(elsewhere);
        change();
        EXPECT_THROW(media::find_installed(profile, component), Failure);
        EXPECT_EQ(install_error(), "none");
        EXPECT_EQ(media::find_installed(profile, component), engine);
        EXPECT_TRUE(fs::is_directory(fs::symlink_status(folder)));
    }
    EXPECT_EQ(service.requests().size(), 1 + std::size(changes));
    EXPECT_TRUE(fs::exists(elsewhere / "kept"));
}

TEST_F(Components, AreRestoredAfterAnInterruptedRepair) {
    standins::Service service;
    service.on("/release.zip", {net::make_response("application/zip", archive)});
    component.url = service.address() + "/release.zip";
    const fs::path engine = media::install(profile, component);
    const fs::path folder = profile / component.folder;
    EXPECT_EQ(base::parse_json(base::read_file(folder / "receipt.json", 4096))->at("archiveSha256"),
              component.sha256);

    const fs::path previous = folder.parent_path() / "previous-a1b2c3";
    fs::create_directory(previous);
    fs::rename(folder, previous / folder.filename());
    EXPECT_EQ(install_error(), "none");
    EXPECT_EQ(media::find_installed(profile, component), engine);
    EXPECT_FALSE(fs::exists(previous));
    EXPECT_EQ(service.requests().size(), 1U);
}

TEST_F(Components, AreNotReplacedWhileInUse) {
    standins::Service service;
    service.on("/release.zip", {net::make_response("application/zip", archive)});
    component.url = service.address() + "/release.zip";
    const fs::path engine = media::install(profile, component);
    {
        const auto first = media::lock_installed(profile, component);
        const auto second = media::lock_installed(profile, component);
        base::write_file(engine, "something else");
        EXPECT_EQ(install_error(), "Finish running media jobs before repairing the video engine");
    }
    EXPECT_EQ(install_error(), "none");
    EXPECT_EQ(media::find_installed(profile, component), engine);
}

TEST_F(Components, LeaveNoFilesIfTheirVerificationFails) {
    const std::string digest = component.sha256;
    const struct {
        const char* message;
        std::string body;
        std::function<void()> change = [] {};
    } cases[] = {
        {"Media download failed integrity verification", std::string(archive.size(), 'x')},
        {"Media download failed integrity verification", archive.substr(0, archive.size() - 1)},
        {"Media archive size does not match this release", archive + "x"},
        {"Media engine verification failed; repair its installation", archive,
         [&] { component.files[1].sha256 = digest; }},
        {"Media archive invalid", archive, [&] { component.files[1].path = "lib/other.so"; }},
        {"Media archive invalid", "no archive", [&] { component.sha256 = base::sha256_hex("no archive"); }},
    };
    for (const auto& [message, body, change] : cases) {
        standins::Service service;
        service.on("/release.zip", {net::make_response("application/zip", body)});
        component.url = service.address() + "/release.zip";
        const media::Component chosen = component;
        change();
        EXPECT_EQ(install_error(), message);
        EXPECT_THAT(files(), ElementsAre("a/profile/engines/install.lock", "a/profile/engines/use.lock"));
        component = chosen;
    }
}

TEST_F(Components, AreNotDownloadedWithoutADigest) {
    standins::Service service;
    service.on("/release.zip", {net::make_response("application/zip", archive)});
    component.url = service.address() + "/release.zip";
    for (std::string* const digest : {&component.sha256, &component.files[1].sha256}) {
        const std::string digest_value = std::exchange(*digest, "");
        EXPECT_EQ(install_error(), "Media download unavailable");
        *digest = digest_value;
    }
    EXPECT_THAT(service.requests(), IsEmpty());
    EXPECT_THAT(files(), IsEmpty());
}

TEST_F(Components, ReportWhyTheirDownloadFailed) {
    const standins::RawPort nobody{std::nullopt};
    const standins::RawPort cut_off{"HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(archive.size()) +
                                    "\r\n\r\n" + archive.substr(0, 100)};
    const standins::Service without;
    for (const auto& [address, message] : {
             std::pair{nobody.address(), "Media download unavailable"},
             std::pair{cut_off.address(), "Media download interrupted"},
             std::pair{without.address(), "Media download failed"},
         }) {
        component.url = address;
        EXPECT_EQ(install_error(), message);
        EXPECT_THAT(files(), ElementsAre("a/profile/engines/install.lock", "a/profile/engines/use.lock"));
    }
}

TEST_F(Components, AreDownloadedAgainIfTheAppWasKilled) {
    const pid_t app = ::fork();
    if (app == 0) {
        standins::Service service;
        service.on("/release.zip", standins::stalling({archive.substr(0, 100)}));
        component.url = service.address() + "/release.zip";
        install_error();
        ::_exit(1);
    }
    wait_until(
        [&] {
            return fs::exists(profile) && std::ranges::any_of(files(), [&](const std::string& file) {
                       return file.ends_with("archive.zip") && fs::file_size(top.path / file) == 100;
                   });
        },
        "a partial download");
    ::kill(app, SIGKILL);
    int status = 0;
    ::waitpid(app, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status));

    standins::Service service;
    service.on("/release.zip", {net::make_response("application/zip", archive)});
    component.url = service.address() + "/release.zip";
    EXPECT_EQ(install_error(), "none");
    EXPECT_THAT(files(), installed);
}

}  // namespace

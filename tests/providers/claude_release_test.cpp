#include <gtest/gtest.h>

#include "base/files.h"
#include "net/served_file.h"
#include "providers/claude/claude.h"
#include "small_disk.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "store/failure_of.h"

namespace {

namespace fs = std::filesystem;
using standins::Service;

struct ClaudeRelease : testing::Test {
    ClaudeRelease() { standins::redirect("https://downloads.claude.ai", service.address()); }

    // Returns the error message, empty on success.
    std::string fetch(const fs::path& profile) {
        return failure_of([&] { providers::fetch_claude_release(profile, {}, digest); });
    }
    bool is_there() const { return providers::find_claude_release(folder.path, {}, digest).has_value(); }
    std::string unfinished() const { return base::read_file(part, 100); }

    // SHA-256 of "abc"
    static constexpr const char* digest = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
    const TestFolder folder;
    const fs::path part = providers::claude_release_folder(folder.path) / "claude.part";
    Service service;
    const standins::Handler whole = [this](const net::ServerRequest& request) {
        base::write_file(folder.path / "released", "abc");
        return net::serve_file(
            request, "application/octet-stream",
            base::Descriptor{::open((folder.path / "released").c_str(), O_RDONLY | O_CLOEXEC)});
    };
    const standins::Handler broken_off = [](const net::ServerRequest&) {
        return net::ServerResponse{.stream = [](net::Stream& stream) { stream.write("ab"); }, .length = 3};
    };
};

TEST_F(ClaudeRelease, ResumesAnInterruptedDownload) {
    service.on("*", broken_off);
    EXPECT_EQ(fetch(folder.path), "The Claude renewal download was interrupted");
    service.on("*", {net::make_response("text/plain", "later", 503)});
    EXPECT_EQ(fetch(folder.path), "The official Claude renewal download was unavailable");
    EXPECT_EQ(unfinished(), "ab");

    service.on("*", whole);
    EXPECT_EQ(fetch(folder.path), "");
    EXPECT_TRUE(is_there());
    EXPECT_EQ(service.requests().back().header("Range"), "bytes=2-");
    EXPECT_EQ(::access((part.parent_path() / "claude").c_str(), X_OK), 0);

    const std::size_t asked = service.requests().size();
    EXPECT_EQ(fetch(folder.path), "");
    fs::rename(part.parent_path() / "claude", part);  // state after a kill just before the last step
    EXPECT_EQ(fetch(folder.path), "");
    EXPECT_TRUE(is_there());
    EXPECT_EQ(service.requests().size(), asked);
}

TEST_F(ClaudeRelease, RestartsTheDownloadIfTheServerCannotResume) {
    service.on("*", broken_off);
    fetch(folder.path);
    service.on("*", {net::make_response("application/octet-stream", "abc")});
    EXPECT_EQ(fetch(folder.path), "");
    EXPECT_TRUE(is_there());
}

TEST_F(ClaudeRelease, IsRejectedWithAWrongChecksum) {
    service.on("*", {net::make_response("application/octet-stream", "abd")});
    EXPECT_EQ(fetch(folder.path), "The official Claude renewal tool failed checksum verification");
    EXPECT_FALSE(is_there());
    EXPECT_FALSE(fs::exists(part));

    service.on("*", whole);
    EXPECT_NE(fetch(folder.path), "");
    EXPECT_EQ(service.requests().size(), 1) << "a rejected release is not downloaded again at once";
    fs::last_write_time(part.parent_path() / "refused",
                        fs::file_time_type::clock::now() - std::chrono::days{8});
    EXPECT_EQ(fetch(folder.path), "");
    EXPECT_TRUE(is_there());
}

TEST_F(ClaudeRelease, FreesItsSpaceOnAFullDisk) {
    const SmallDisk disk;
    if (!disk) GTEST_SKIP() << "needs to mount a disk";
    const TestFolder profile;
    const auto free = disk.free();
    service.on("*", standins::endless(std::string(1 << 20, 'a')));
    EXPECT_EQ(fetch(profile.path), "Cannot write the Claude renewal tool");
    EXPECT_LT(free - disk.free(), 1 << 20);
}

}  // namespace

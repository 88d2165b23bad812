#include "browser/urls.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "base/files.h"
#include "browser/downloads.h"
#include "browser/programs.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"

namespace {

TEST(BrowserUrls, AreCreatedFromTypedText) {
    const std::string search = browser::start_page() + "?q=";
    const std::pair<const char*, std::string> cases[] = {
        {" example.com/a#b ", "https://example.com/a#b"},
        {"http://example.com", "http://example.com/"},
        {"tea & cake", search + "tea+%26+cake"},
        {"localhost:3000", search + "localhost%3A3000"},
    };
    for (const auto& [typed, address] : cases)
        EXPECT_EQ(browser::check_web_address(browser::url_from_input(typed)), address) << typed;
    const std::pair<const char*, const char*> rejected[] = {
        {"file:///etc/passwd", "Only http(s) web addresses can be opened"},
        {"https://my page.example/", "Enter a web address like https://example.com"},
        {"example", "Enter a web address like https://example.com"},
    };
    for (const auto& [address, error] : rejected)
        EXPECT_EQ(failure_of([&] { browser::check_web_address(address); }), error) << address;
    EXPECT_EQ(browser::site_of("https://www.www.example.com/x"), "example.com");
    EXPECT_EQ(browser::site_of("about:blank"), "about:blank");
}

TEST(Downloads, GetAFreeFileName) {
    const TestFolder folder;
    const std::tuple<const char*, const char*> cases[] = {
        {"a.tar.gz", "a.tar.gz"}, {"a.tar.gz", "a.tar (2).gz"}, {".env", ".env"},
        {".env", ".env (2)"},     {"../../up", "up"},           {"C:\\x\\", "download"}};
    for (const auto& [proposed, name] : cases) {
        base::write_file(folder.path / "fetched", name);
        const auto target =
            browser::save_download(folder.path / "fetched", folder.path / "made/anew", proposed);
        EXPECT_EQ(target, folder.path / "made/anew" / name);
        EXPECT_EQ(base::read_file(target, 100), name);
    }
}

// This system limits the length of file names in bytes, others in characters.
TEST(Downloads, ShortenLongFileNames) {
    const TestFolder folder;
    std::string name;
    for (int i = 0; i < 200; ++i)
        name += "ž";
    for (const char* const suffix : {".pdf", " (2).pdf"}) {
        base::write_file(folder.path / "fetched", "");
        const std::string target =
            browser::save_download(folder.path / "fetched", folder.path / "made", name + ".pdf").filename();
        const std::size_t max_length = 255 - std::string_view{suffix}.size();
        EXPECT_EQ(target, name.substr(0, max_length / 2 * 2) + suffix);
    }
}

TEST(Profiles, RequireAValidAgentId) {
    EXPECT_EQ(browser::browser_profile_folder("/p", "a-1_B"), "/p/browser/a-1_B");
    for (const std::string& agent : {std::string{}, std::string{"a.b"}, std::string(81, 'a')})
        EXPECT_EQ(failure_of([&] { browser::browser_profile_folder("/p", agent); }),
                  "Choose an agent for the browser");
}

TEST(BrowserWindow, IsRunningWhileItsSocketAcceptsConnections) {
    const TestFolder folder;
    EXPECT_FALSE(browser::is_running(folder.path));
    const std::string socket_path = folder.path / "socket";
    std::filesystem::create_symlink(socket_path, folder.path / "SingletonSocket");
    EXPECT_FALSE(browser::is_running(folder.path)) << "a killed browser leaves this link behind";
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    ASSERT_LT(socket_path.size(), sizeof address.sun_path);
    std::ranges::copy(socket_path, address.sun_path);
    const base::Descriptor socket{::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    ASSERT_EQ(::bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(::listen(socket.get(), 1), 0);
    EXPECT_TRUE(browser::is_running(folder.path));
}

}  // namespace

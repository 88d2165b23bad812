#include "browser/devtools.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace {

// Parsing a page's upload of hundreds of megabytes would take several times as much memory in the app.
TEST(DevTools, TruncateLargeRequestBodies) {
    int from_browser[2];
    int to_browser[2];
    ASSERT_EQ(::pipe(from_browser) + ::pipe(to_browser), 0);
    std::vector<Json> messages;
    {
        browser::DevTools devtools{base::Descriptor{to_browser[1]}, base::Descriptor{from_browser[0]},
                                   [&](const Json& message) { messages.push_back(message); }};
        const base::Descriptor browser{from_browser[1]};
        std::string sent;
        while (sent.size() < 5 << 20)
            sent += R"(\"\\\u0000})";
        for (const char* const method : {"Fetch.requestPaused", "Page.screencastFrame"})
            base::write_all(browser.get(), std::string{R"({"method":")"} + method +
                                               R"(","params":{"requestId":"7","request":{"postData":")" +
                                               sent + R"(","method":"POST"}},"sessionId":"page"})" + '\0');
    }
    ASSERT_EQ(messages.size(), 3u);  // the last one reports the end of the browser
    EXPECT_EQ(messages[0]["sessionId"], "page");
    EXPECT_EQ(messages[0]["params"]["requestId"], "7");
    EXPECT_EQ(messages[0]["params"]["request"]["method"], "POST");
    const auto text_of = [](const Json& message) {
        return message["params"]["request"]["postData"].get<std::string>().size();
    };
    EXPECT_LT(text_of(messages[0]), 1u << 20);
    EXPECT_GT(text_of(messages[1]), 1u << 20);
    ::close(to_browser[0]);
}

}  // namespace

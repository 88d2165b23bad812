#include "net/url.h"

#include <gtest/gtest.h>

using namespace net;

TEST(Url, IsParsedAsTheHttpClientDoes) {
    const struct {
        const char* given;
        const char* text;  // null: refused
    } cases[] = {
        {"HTTPS://Example.COM:443/a/../b?x=1 2#part", "https://example.com/b?x=1%202"},
        {" http://example.com \n", "http://example.com/"},
        {"https://example.com:8443/?", "https://example.com:8443/?"},
        {"https://Bücher.example/č", "https://xn--bcher-kva.example/%c4%8d"},
        {"http://127.1/", "http://127.0.0.1/"},
        {"http://2130706433:80/", "http://127.0.0.1/"},
        {"http://0x7f.0.0.1/", "http://127.0.0.1/"},
        {"http://127.0.0.1./", "http://127.0.0.1/"},
        {"http://１２７.1/", "http://127.0.0.1/"},  // full-width digits
        {"http://%31%32%37.0.0.1/", "http://127.0.0.1/"},
        {"http://[0:0:0::1]:1234/v1", "http://[::1]:1234/v1"},
        {"webcal://example.com/feed", "webcal://example.com/feed"},
        {"http://example.com\\@evil.example/", nullptr},
        {"http://exa mple.com/", nullptr},
        {"http://256.1.1.1/", nullptr},
        {"http://example.com:99999/", nullptr},
        {"example.com/path", nullptr},
        {"mailto:someone@example.com", nullptr},
        {"https://", nullptr},
        {"", nullptr},
    };
    for (const auto& [given, text] : cases) {
        const auto url = parse_url(given);
        EXPECT_EQ(url ? url->text() : "refused", text ? text : "refused") << given;
    }
}

TEST(Url, ReturnsItsParts) {
    const auto url = parse_url("https://name:secret@example.com:8443/a/b?q=1#there");
    ASSERT_TRUE(url);
    EXPECT_TRUE(url->has_login);
    EXPECT_EQ(url->port, 8443);
    EXPECT_EQ(url->target(), "/a/b?q=1");
    EXPECT_EQ(url->bare_host(), "example.com");
    EXPECT_EQ(parse_url("http://[::1]:3128")->bare_host(), "::1");
    EXPECT_EQ(url->fragment, "there");
    EXPECT_EQ(url->text().find("secret"), std::string::npos);
    EXPECT_FALSE(parse_url("https://@example.com/")->has_login);
    EXPECT_TRUE(parse_url("https://:word@example.com/")->has_login);
}

TEST(Url, ResolvesReferences) {
    const auto base = parse_url("https://example.com/v1/models?page=2");
    const std::pair<const char*, const char*> cases[] = {
        {"chat/completions", "https://example.com/v1/chat/completions"},
        {"/other", "https://example.com/other"},
        {"?page=3", "https://example.com/v1/models?page=3"},
        {"//cdn.example.com/x", "https://cdn.example.com/x"},
        {"http://other.example/", "http://other.example/"},
        {"../up", "https://example.com/up"},
    };
    for (const auto& [reference, text] : cases) {
        const auto url = parse_url(reference, *base);
        EXPECT_EQ(url ? url->text() : "refused", text) << reference;
    }
}

TEST(Url, RecognizesLocalAndPrivateHosts) {
    const struct {
        const char* host;
        bool local, not_public;
    } cases[] = {
        {"localhost", true, true},
        {"app.localhost.", true, true},
        {"127.8.8.8", true, true},
        {"[::1]", true, true},
        {"::ffff:127.0.0.1", true, true},
        {"0.0.0.0", false, true},
        {"10.1.2.3", false, true},
        {"172.16.0.1", false, true},
        {"172.32.0.1", false, false},
        {"192.168.1.1", false, true},
        {"169.254.169.254", false, true},
        {"100.64.0.1", false, true},
        {"100.128.0.1", false, false},
        {"224.0.0.1", false, true},
        {"fe80::1%eth0", false, true},
        {"[fd00::1]", false, true},
        {"[::ffff:192.168.0.9]", false, true},
        {"[64:ff9b::a00:1]", false, true},
        {"2606:4700::1111", false, false},
        {"printer", false, true},
        {"nas.local.", false, true},
        {"router.home.arpa", false, true},
        {"example.com", false, false},
        {"8.8.8.8", false, false},
    };
    for (const auto& [host, local, not_public] : cases) {
        EXPECT_EQ(is_local_host(host), local) << host;
        EXPECT_EQ(is_private_host(host), not_public) << host;
    }
}

TEST(Url, EncodesAndDecodesPercentSequences) {
    EXPECT_EQ(percent_encode("a b/č~"), "a%20b%2F%C4%8D~");
    EXPECT_EQ(percent_decode("a%20b%2f%C4%8D%"), "a b/č%");
    EXPECT_EQ(percent_decode("%zz%4"), "%zz%4");
}

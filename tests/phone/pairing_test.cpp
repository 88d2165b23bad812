#include "base/text.h"
#include "base/time.h"
#include "phone/addresses.h"
#include "phone/paired_phone.h"

using namespace phone;
using testing::HasSubstr;

namespace {

constexpr const char* not_paired = "Telefon není spárovaný nebo byl zablokován.";
constexpr const char* wrong_code = "Kód je špatně nebo vypršel. Na počítači zobraz nový.";

TEST_F(PhoneTest, GetsOnlyThePageUntilPaired) {
    const struct {
        const char* method;
        const char* target;
        int status;
        const char* text;
    } cases[] = {
        {"GET", "/", 200, "start()"},
        {"GET", "/?lang=cs", 200, "start()"},
        {"GET", "/avatars/01-tiko-static.svg", 200, "01-tiko-static--FOG-TsM.svg"},
        {"GET", "/font/plus-jakarta-sans-latin-400-normal.woff2", 200, "Dhut76fR"},
        {"GET", "/font/01-tiko-static.svg", 404, ""},
        {"GET", "/avatars/nobody.webp", 404, ""},
        {"GET", "/project-icons/book.svg", 200, "book.svg"},
        {"GET", "/project-icons/book", 404, ""},
        {"GET", "/project-icons/..%2Fsecret.svg", 404, ""},
        {"GET", "/project-icons/nobody.svg", 404, ""},
        {"POST", "/", 401, not_paired},
        {"GET", "/api/state", 401, not_paired},
        {"GET", "/api/image?path=/etc/passwd", 401, not_paired},
        {"POST", "/api/upload", 401, not_paired},
        {"GET", "/anything", 401, not_paired},
    };
    for (const std::string& tried : {std::string{}, std::string(31, 'x'), std::string(48, 'x')}) {
        token = tried;
        for (const auto& [method, target, status, text] : cases) {
            const Answer answer = send_request(method, target);
            EXPECT_EQ(answer.status, status) << method << target;
            EXPECT_THAT(answer.text, HasSubstr(text)) << method << target;
        }
    }
    const net::Response page = get("/").response;
    EXPECT_THAT(page.header("Content-Security-Policy"), HasSubstr("script-src 'sha256-"));
    EXPECT_EQ(page.header("Cache-Control"), "no-store");
}

TEST_F(PhoneTest, PairsWithTheCodeOnTheComputer) {
    const auto try_code = [&](const std::string& code) {
        const Json phone{{"code", code}, {"name", std::string(80, 'x')}, {"request", code}};
        return send_request("POST", "/api/pair", phone.dump(), {{"Origin", address()}});
    };
    EXPECT_EQ(try_code("").error(), wrong_code);
    const std::string code = pairing.create_code();
    EXPECT_EQ(send_request("POST", "/api/pair", "no JSON").error(), wrong_code);
    for (const char* const page : {"https://evil.example", "null", "http://127.0.0.1:1"}) {
        const Json guess{{"code", code}, {"name", "x"}};
        EXPECT_EQ(send_request("POST", "/api/pair", guess.dump(), {{"Origin", page}}).error(), not_paired)
            << page;
    }
    const std::string typed = "  " + base::ascii_lower(code) + " ";
    const Answer answer = try_code(typed);
    ASSERT_EQ(answer.status, 200);
    EXPECT_EQ(try_code(typed).text, answer.text) << "the phone repeats its request if the answer was lost";
    EXPECT_EQ(try_code(code).status, 403);

    token = answer.json()["token"];
    EXPECT_EQ(get("/api/none").error(), "Nenalezeno.");
    const Json devices = list_paired_device_views(*test.lock());
    ASSERT_EQ(devices.size(), 1);
    EXPECT_EQ(devices[0]["name"], std::string(60, 'x'));
    EXPECT_FALSE(devices[0].contains("hash"));

    const auto write = [&](std::string_view payload) {
        test.lock()->run("UPDATE settings SET payload=?1 WHERE id='mobile-devices'", store::Blob{payload});
    };
    const std::string sealed = [&] {
        const auto db = test.lock();
        store::Rows rows = db->query("SELECT payload FROM settings WHERE id='mobile-devices'");
        return rows.next() ? rows.text_copy(0) : "";
    }();
    write("damaged");
    EXPECT_EQ(get("/api/state").status, 503)
        << "a phone deletes its access if it is told that it was removed";
    write(sealed);

    remove_device(*test.lock(), devices[0]["id"].get<std::string>());
    EXPECT_EQ(get("/api/none").status, 401);
}

TEST_F(PhoneTest, CannotGuessTheCode) {
    base::TestClock clock{1000};
    const auto db = test.lock();
    const auto pair = [&](const std::string& code, const std::string& client) {
        return !failure_message([&] { pairing.pair(*db, {{"code", code}}, client); }).starts_with("K");
    };
    std::string code = pairing.create_code();
    for (int i = 0; i < 5; ++i)
        EXPECT_FALSE(pair("guess", "a"));
    EXPECT_FALSE(pair(code, "a"));
    EXPECT_TRUE(pair(code, "b"));

    code = pairing.create_code();
    for (int i = 0; i < 30; ++i)
        EXPECT_FALSE(pair("guess", std::to_string(i)));
    EXPECT_FALSE(pair(code, "b"));

    code = pairing.create_code();
    clock.advance(600);
    EXPECT_FALSE(pair(code, "a"));
}

TEST_F(PhoneTest, UpdatesTheTimeOfItsLastRequest) {
    base::TestClock clock{1000};
    pair();
    const auto last_seen = [&] { return list_paired_device_views(*test.lock())[0]["lastSeen"]; };
    for (const auto& [seconds, seen] : {std::pair{300, 1000}, std::pair{1, 1301}}) {
        clock.advance(seconds);
        get("/api/none");
        EXPECT_EQ(last_seen(), seen);
    }
}

TEST_F(PhoneTest, StaysPairedOnAFullDisk) {
    base::TestClock clock{1000};
    pair();
    clock.advance(301);
    test.lock()->run("PRAGMA query_only=1");  // as on a full disk
    EXPECT_EQ(get("/api/none").error(), "Nenalezeno.");
    EXPECT_EQ(list_paired_device_views(*test.lock())[0]["lastSeen"], 1000);
}

TEST_F(PhoneTest, IsRejectedOverAnUnencryptedConnection) {
    pair();
    for (const char* const target : {"/", "/api/state"}) {
        const net::ServerResponse answer = router.handle({.method = "GET",
                                                          .target = target,
                                                          .headers = {{"Authorization", "Bearer " + token}},
                                                          .peer = "192.168.1.40"});
        EXPECT_EQ(answer.status, 403) << target;
        EXPECT_THAT(answer.body, HasSubstr("scan the new QR code")) << target;
    }
}

TEST(AllowedPeers, AreThisComputerAndTheTailscaleNetwork) {
    for (const char* const peer : {"127.0.0.1", "127.9.9.9", "100.64.0.1", "100.127.255.255", "::1",
                                   "::ffff:127.0.0.1", "::ffff:100.80.1.2"})
        EXPECT_TRUE(is_allowed_peer(peer)) << peer;
    for (const char* const peer :
         {"", "192.168.1.40", "100.128.0.1", "100.63.255.255", "::ffff:10.0.0.1", "fe80::1", "2001:db8::1"})
        EXPECT_FALSE(is_allowed_peer(peer)) << peer;
}

}  // namespace

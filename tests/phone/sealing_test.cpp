#include "phone/relay/sealing.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "base/ids.h"
#include "base/time.h"
#include "ciphers/ciphers.h"
#include "net/form.h"
#include "phone/relay/request_receiver.h"

using namespace phone;
using testing::HasSubstr;

namespace {

// Test vectors from another implementation, which uses the protocol of the phone's page.
const Json& vectors() {
    static const Json read = Json::parse(base::read_file(TEST_FILES "/relay/vectors.json", 1 << 20));
    return read;
}
std::string pair_id() {
    return vectors()["pair"];
}
Key own_key() {
    return decode_relay_key(vectors()["computer"]);
}
Key session() {
    return derive_session_key(own_key(), pair_id(), vectors()["phone"]["public"].get<std::string>());
}

TEST(Sealing, MatchesTheVectorsOfThePhonesPage) {
    EXPECT_EQ(Json(relay_public_key_text(vectors()["computer"])), vectors()["computer"]["public"]);
    EXPECT_EQ(Json(base::hex(session()->bytes())), vectors()["session_key_hex"]);
    for (const auto& [form, key] : vectors()["same_session_key"].items())
        EXPECT_EQ(derive_session_key(own_key(), pair_id(), key.get<std::string>())->bytes(),
                  session()->bytes())
            << form;
    for (const auto& [fault, key] : vectors()["Bad phone key"].items())
        EXPECT_FALSE(derive_session_key(own_key(), pair_id(), key.get<std::string>())) << fault;
    for (const auto& [form, pairing] : vectors()["private_keys"].items())
        EXPECT_EQ(Json(relay_public_key_text(pairing)), pairing["public"]) << form;
    for (const auto& [fault, key] : vectors()["Relay key damaged"].items())
        EXPECT_THROW(decode_relay_key({{"key", key}}), Failure) << fault;
    for (const Json& text : vectors()["from_phone"])
        EXPECT_EQ(open_from_phone(session(), text["sealed"].get<std::string>()),
                  text["plain"].get<std::string>());
    for (const char* const kind : {"Bad message", "Message could not be opened"})
        for (const auto& [fault, sealed] : vectors()[kind].items())
            EXPECT_FALSE(open_from_phone(session(), sealed.get<std::string>())) << fault;

    const std::string sealed = net::decode_base64url(seal_for_phone(session(), "hello")).value();
    EXPECT_EQ(ciphers::module().decrypt(session()->bytes(), sealed.substr(0, 12), sealed.substr(12), "c2p"),
              "hello");
    EXPECT_NE(seal_for_phone(session(), "hello"), seal_for_phone(session(), "hello"));
}

// Sealed requests that phones send through the relay.
class RequestReceiverTest : public testing::Test {
  protected:
    RequestReceiverTest() { start_session("a"); }
    void start_session(const std::string& phone) {
        receiver.receive({{"t", "hello"}, {"c", phone}, {"pub", vectors()["phone"]["public"]}});
    }
    std::string seal(const Json& request) const {
        const std::string nonce = base::random_bytes(12);
        return net::base64url(nonce +
                              ciphers::module().encrypt(session()->bytes(), nonce, request.dump(), "p2c"));
    }
    Json request(const std::string& id, std::int64_t seconds = now) const {
        return {{"id", id}, {"ts", seconds * 1000}, {"p", "/api/state"}, {"h", {{"authorization", "own"}}}};
    }
    bool receive_piece(const std::string& piece, const std::string& phone = "a") {
        return receiver.receive({{"t", "msg"}, {"c", phone}, {"d", piece}}).has_value();
    }
    bool send(const Json& request) {
        const std::string sealed = seal(request);
        bool is_accepted = false;
        for (std::size_t i = 0; i < count_pieces(sealed); ++i)
            is_accepted = receive_piece(piece_of("m", sealed, i));
        return is_accepted;
    }

    static constexpr std::int64_t now = 1'800'000'000;
    base::TestClock clock{now};
    ReplayGuard guard{[](std::string_view authorization) { return authorization == "own"; }};
    RequestReceiver receiver{own_key(), pair_id(), guard};
};

TEST_F(RequestReceiverTest, AssemblesRequestsFromPieces) {
    const std::string sealed = seal(request("1"));
    EXPECT_FALSE(receive_piece("x:+1:2:" + sealed.substr(10)));
    EXPECT_FALSE(receive_piece("x:1:3:" + sealed.substr(10)));
    for (const char* const odd : {"", "x:0:2", ":0:2:y", "x:-1:2:y", "x::2:y", "x:2:2:y", "x:0:62:y"})
        EXPECT_FALSE(receive_piece(odd)) << odd;
    EXPECT_FALSE(receive_piece("x:0:2:" + sealed.substr(0, 10), "stranger"));
    EXPECT_TRUE(receive_piece("x:0:2:" + sealed.substr(0, 10)));

    const std::string large = seal({{"id", "2"}, {"ts", now * 1000}, {"b", std::string(3'000'000, 'x')}});
    ASSERT_GT(count_pieces(large), 5);
    for (std::size_t i = count_pieces(large) - 1; i > 0; --i)
        EXPECT_FALSE(receive_piece(piece_of("y", large, i)));
    EXPECT_TRUE(receive_piece(piece_of("y", large, 0)));
}

TEST_F(RequestReceiverTest, AcceptsARequestOnceWithinFiveMinutes) {
    EXPECT_TRUE(send(request("1")));
    EXPECT_FALSE(send(request("1")));
    EXPECT_TRUE(send(request("2", now - 300)));
    EXPECT_FALSE(send(request("3", now - 301)));
    EXPECT_FALSE(send(request("4", now + 301)));
    EXPECT_FALSE(send({{"id", std::string(41, 'x')}, {"ts", now * 1000}}));
    // The relay could end the connection and repeat all requests.
    RequestReceiver again{own_key(), pair_id(), guard};
    again.receive({{"t", "hello"}, {"c", "a"}, {"pub", vectors()["phone"]["public"]}});
    EXPECT_FALSE(again.receive({{"t", "msg"}, {"c", "a"}, {"d", "m:0:1:" + seal(request("1"))}}));
    // Anybody who knows the link can send any number of requests. That must not lock out others or allow
    // repeated requests.
    for (int i = 0; i < 30'000; ++i)
        guard.accept({{"id", std::to_string(i)}, {"ts", now * 1000}});
    EXPECT_FALSE(send(request("1")));
    EXPECT_TRUE(send(request("6")));
    clock.advance(601);
    EXPECT_TRUE(send(request("5", now + 601)));
}

TEST_F(RequestReceiverTest, AllowsMoreTimeForLongRequests) {
    Json photo = request("1");
    photo["b"] = std::string(2'000'000, 'x');
    clock.advance(400);
    EXPECT_FALSE(send(request("2")));
    EXPECT_TRUE(send(photo));
    EXPECT_FALSE(send(photo));
    clock.advance(1);
    photo["id"] = "3";
    EXPECT_FALSE(send(photo));
}

TEST_F(RequestReceiverTest, LimitsItsMemoryUse) {
    const std::string piece(700'000, 'x');
    const auto fill = [&](const std::string& phone) {
        for (int i = 0; i < 59; ++i)
            receive_piece("big:" + std::to_string(i) + ":61:" + piece, phone);
    };
    const std::string sealed = seal(request("1"));
    fill("a");
    receive_piece("x:0:2:" + sealed.substr(0, 10));
    EXPECT_TRUE(receive_piece("x:1:2:" + sealed.substr(10)));  // fits next to the large one
    for (const char* const phone : {"b", "c"}) {
        start_session(phone);
        fill(phone);
    }
    start_session("d");
    receive_piece("x:0:2:" + piece, "d");
    receive_piece("x:0:2:" + piece, "d");
    const std::string other = seal(request("2"));
    receive_piece("x:0:2:" + other.substr(0, 10), "d");
    EXPECT_TRUE(receive_piece("x:1:2:" + other.substr(10), "d"));  // small ones still fit
}

}  // namespace

// Sign-in to each service in the browser, which the test's desktop plays. The stand-in for the services gives
// tokens only to the client that can prove that it began the sign-in.
#include "promotion/connected_accounts/sign_in.h"

#include <gmock/gmock.h>

#include "base/ids.h"
#include "networks/web_services.h"
#include "promotion/connected_accounts/accounts.h"
#include "store/settings_rows.h"
#include "wait_until.h"

using testing::HasSubstr;
using testing::Not;

namespace {

using Fields = std::map<std::string, std::string>;

Fields fields_of(std::string_view text) {
    Fields fields;
    for (auto& [name, value] : net::decode_fields(text))
        fields[name] = value;
    return fields;
}

class Browser : public NoDesktop {
  public:
    bool open(const std::string& target) override {
        address = target;
        return can_open;
    }
    std::string address;
    bool can_open = true;
};

class BrowserSignIn : public WebServices {
  protected:
    BrowserSignIn() {
        for (const char* const path : {"/token", "/common/oauth2/v2.0/token", "/oauth2/token",
                                       "/oauth/v2/accessToken", "/2/oauth2/token", "/v2/oauth/token/"})
            service.on(path, [this](const net::ServerRequest& request) { return issue_tokens(request); });
    }

    // Each service wants its own proof, as its documentation says.
    net::ServerResponse issue_tokens(const net::ServerRequest& request) {
        const Fields form = fields_of(request.body);
        const Fields page = fields_of(browser.address.substr(browser.address.find('?') + 1));
        const auto value = [](const Fields& fields, const char* name) {
            const auto found = fields.find(name);
            return found == fields.end() ? "" : found->second;
        };
        const std::string digest = base::sha256(value(form, "code_verifier"));
        const std::string challenge = net::base64url(digest);
        const bool is_linkedin = request.path == "/oauth/v2/accessToken";
        const bool is_x = request.path == "/2/oauth2/token";
        const bool is_tiktok = request.path == "/v2/oauth/token/";
        const bool is_proven =
            is_linkedin ? !form.contains("code_verifier") && !page.contains("code_challenge")
                        : value(page, "code_challenge") == (is_tiktok ? base::hex(digest) : challenge);
        const bool is_app =
            is_x ? request.header("authorization") == "Basic " + base::base64("app:key-of-the-app")
                 : value(form, is_tiktok ? "client_key" : "client_id") == "app" &&
                       value(form, "client_secret") == "key-of-the-app";
        if (!is_proven || !is_app || value(form, "code") != "yes" ||
            value(form, "redirect_uri") != value(page, "redirect_uri"))
            return standins::Service::json({{"error", "invalid_client"}}, 401);
        return standins::Service::json({{"access_token", "a1"},
                                        {"refresh_token", "r1"},
                                        {"expires_in", 7200},
                                        {"scope", value(page, "scope")}});
    }

    // Retries while another test program uses the redirect port, which is the same on the whole machine.
    Json begin_when_port_is_free(const std::function<Json()>& connect) {
        Json session;
        wait_until(
            [&] {
                try {
                    session = connect();
                    return true;
                } catch (const Failure& failure) {
                    if (!std::string_view{failure.what()}.starts_with("An authorization is already waiting"))
                        throw;
                    return false;
                }
            },
            "the port is free");
        return session;
    }

    int visit(const std::string& target, const char* method = "GET") const {
        return net::send({.url = "http://127.0.0.1:53583" + target, .method = method}).status;
    }
    std::string state() const {
        return fields_of(browser.address.substr(browser.address.find('?') + 1))["state"];
    }

    Json wait_for_end(const Json& session) {
        const std::string id = session["id"];
        wait_until([&] { return sign_ins.status(id)["status"] != "waiting"; }, "the sign-in ends");
        return sign_ins.status(id);
    }

    Browser browser;
    store::Profile profile{shop.folder.path, *shop.workspace, browser, shop.active, [](auto, const Json&) {}};
    connected_accounts::BrowserSignIns sign_ins{profile};
};

// The first challenge is the example in RFC 7636.
TEST(SignInUrl, ContainsThePkceChallengeOfEachProvider) {
    const auto challenge = [](const char* service, const char* secret) {
        const connected_accounts::App app{connected_accounts::find_service(service), "app", secret};
        const std::string page =
            connected_accounts::sign_in_url(app, "state", "dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk");
        return fields_of(page.substr(page.find('?') + 1))["code_challenge"];
    };
    EXPECT_EQ(challenge("drive", ""), "E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM");
    EXPECT_EQ(challenge("tiktok", "secret"),
              "13d31e961a1ad8ec2f16b10c4c982e0876a878ad6df144566ee1894acb70f9c3");
    EXPECT_EQ(challenge("linkedin", "secret"), "") << "LinkedIn accepts either a client secret or PKCE";
}

// One test for all services, because they share the port for the browser's redirect.
TEST_F(BrowserSignIn, ConnectsEachServiceAndRejectsForgedCallbacks) {
    const Json catalogue = connected_accounts::list_services();
    for (const Json& listed : catalogue["services"]) {
        const Json saved = connected_accounts::save_account(*shop.lock(), {{"service", listed["id"]},
                                                                           {"name", "Ours"},
                                                                           {"clientId", "app"},
                                                                           {"clientSecret", "key-of-the-app"},
                                                                           {"projectId", "shop"}});
        const std::string id = saved["id"];
        const Json session = begin_when_port_is_free([&] { return sign_ins.connect(id); });
        EXPECT_EQ(visit("/oauth/callback?code=yes&state=" + state()), 200);
        EXPECT_EQ(wait_for_end(session)["status"], "connected")
            << listed["id"] << sign_ins.status(std::string{session["id"]});
        EXPECT_EQ(setting(id)["tokens"]["access_token"], "a1");
        EXPECT_THAT(base::serialize_json(connected_accounts::list_accounts(*shop.lock())),
                    Not(HasSubstr("key-of-the-app")));
    }

    // Channels of X and TikTok are saved only after the user has signed in.
    const Json x{{"id", "publish-channel:x"},
                 {"platform", "x"},
                 {"name", "Ours"},
                 {"mode", "approve"},
                 {"dailyLimit", 3},
                 {"credentials", {{"apiKey", "app"}, {"apiSecret", "key-of-the-app"}}}};
    Json tiktok = x;
    tiktok.update({{"id", "publish-channel:tiktok"},
                   {"platform", "tiktok"},
                   {"credentials", {{"clientKey", "app"}, {"clientSecret", "key-of-the-app"}}}});
    for (const Json& channel : {x, tiktok}) {
        const Json session = begin_when_port_is_free([&] { return sign_ins.connect_channel(channel); });
        EXPECT_FALSE(store::has_record(*shop.lock(), store::Table::settings, std::string{channel["id"]}));
        EXPECT_EQ(visit("/oauth/callback?code=yes&state=" + state()), 200);
        EXPECT_EQ(wait_for_end(session)["status"], "connected")
            << sign_ins.status(std::string{session["id"]});
        const Json saved = setting(std::string{channel["id"]});
        EXPECT_EQ(publishing::current_tokens(saved)["accessToken"], "a1");
        EXPECT_THAT(base::serialize_json(*store::visible_setting(std::make_shared<const Json>(saved))),
                    Not(testing::ContainsRegex("a1|r1|key-of-the-app")));
    }

    const std::string drive = connected_accounts::list_accounts(*shop.lock())[0]["id"];
    Json session = begin_when_port_is_free([&] { return sign_ins.connect(drive); });
    EXPECT_THAT(failure_of([&] { sign_ins.connect(drive); }), HasSubstr("already waiting"));
    EXPECT_EQ(visit("/favicon.ico"), 400);
    EXPECT_EQ(visit("/oauth/callback?code=yes&state=guessed"), 400);
    EXPECT_EQ(visit("/oauth/callback?code=yes&state=guessed&state=" + state()), 400);
    EXPECT_EQ(visit("/oauth/callback?code=&state=" + state()), 400);
    EXPECT_EQ(visit("/oauth/callback?code=yes&state=" + state(), "POST"), 405);
    EXPECT_EQ(sign_ins.status(std::string{session["id"]})["status"], "waiting");
    EXPECT_EQ(visit("/oauth/callback?error=access_denied&code=yes&state=" + state()), 200);
    EXPECT_EQ(wait_for_end(session)["error"], "Authorization was declined");
    EXPECT_EQ(setting(drive)["status"], "not-connected");

    // If the browser doesn't open, the existing sign-in stays and the next one can begin.
    Json signed_in = setting(drive);
    signed_in["status"] = "authorized";
    save(store::Table::settings, signed_in);
    browser.can_open = false;
    EXPECT_EQ(failure_of([&] { begin_when_port_is_free([&] { return sign_ins.connect(drive); }); }),
              "Windows could not open the browser");
    browser.can_open = true;
    EXPECT_EQ(setting(drive), signed_in);

    session = begin_when_port_is_free([&] { return sign_ins.connect(drive); });
    EXPECT_EQ(sign_ins.cancel(std::string{session["id"]})["status"], "cancelled");
    session = begin_when_port_is_free([&] { return sign_ins.connect(drive); });
    EXPECT_EQ(visit("/oauth/callback?code=no&state=" + state()), 200);
    EXPECT_EQ(wait_for_end(session)["error"],
              "Authorization exchange failed (HTTP 401). Check app configuration and permissions.");
}

TEST_F(WebServices, AnAccountIsSignedOutWithItsLastChannel) {
    const Json channel = channel_of_account("gmail");
    Json other = channel;
    other["id"] = "publish-channel:other";
    save(store::Table::settings, other);
    connected_accounts::sign_out_if_unused(*shop.lock(), channel);
    EXPECT_EQ(setting("promotion-account:gmail")["status"], "authorized");
    delete_record(*shop.lock(), store::Table::settings, "publish-channel:other");
    connected_accounts::sign_out_if_unused(*shop.lock(), other);
    EXPECT_EQ(setting("promotion-account:gmail")["status"], "authorized")
        << "the first channel still uses the account";
    delete_record(*shop.lock(), store::Table::settings, "publish-channel:gmail");
    connected_accounts::sign_out_if_unused(*shop.lock(), channel);
    EXPECT_FALSE(setting("promotion-account:gmail").contains("tokens"));
    // An unreadable account must not prevent the removal of its channel.
    const auto db = shop.lock();
    db->run("UPDATE settings SET payload='damaged' WHERE id='promotion-account:gmail'");
    EXPECT_NO_THROW(connected_accounts::sign_out_if_unused(*db, channel));
}

TEST_F(WebServices, DeletingAProjectDeletesItsUnusedAccounts) {
    const std::string drive = account("drive")["id"];
    Json channel = channel_of_account("linkedin");
    channel["mode"] = "auto";
    save(store::Table::settings, channel);
    connected_accounts::unassign_project(*shop.lock(), "another");
    EXPECT_TRUE(store::has_record(*shop.lock(), store::Table::settings, drive));
    connected_accounts::unassign_project(*shop.lock(), "shop");
    EXPECT_FALSE(store::has_record(*shop.lock(), store::Table::settings, drive));

    // The agent can now use the channel from every chat.
    channel = setting("publish-channel:linkedin");
    EXPECT_EQ(channel["projectId"], "");
    EXPECT_EQ(channel["mode"], "approve");
    EXPECT_EQ((*connected_accounts::account_of_channel(shop.profile, channel))["service"], "linkedin");
}

}  // namespace

#include "base/redact.h"

#include <gtest/gtest.h>

TEST(Redact, HidesCredentialsAndHomes) {
    const struct {
        const char* line;
        const char* clean;
    } cases[] = {
        {"Authorization: Bearer abc failed", "[skryto] Bearer [skryto] failed"},
        {"Authorization: Basic dXNlcg== failed", "[skryto] Basic [skryto] failed"},
        {"password: hunter2 refused", "[skryto] [skryto] refused"},
        {"{ \"secret\": \"abc\", \"port\": 80 }", "{ [skryto] [skryto] \"port\": 80 }"},
        {"password = hunter2 refused", "password = [skryto] refused"},
        {"api_key=abc refused", "[skryto] refused"},
        {"token: password: abc end", "[skryto] [skryto] [skryto] end"},
        {"the token expired", "the token expired"},
        {"use bearer abc now", "use bearer [skryto] now"},
        {"Key: abc now", "Key: [skryto] now"},
        {"PWD=abc; passwd: abc refused", "[skryto] [skryto] [skryto] refused"},
        {"clone https://eva:abc@host/a?b or https://host/@eva", "clone [skryto] or https://host/@eva"},
        {"password=\"my own words\" refused", "[skryto] refused"},
        {"{\"secret\": \"my own words\", \"port\": 80}", "[skryto] [skryto] \"port\": 80}"},
        {"{\\\"secret\\\":\\\"my own words\\\"} refused", "[skryto] refused"},
        {"Basic rules apply", "Basic rules apply"},
        {"(sk-a) sk ask-me", "[skryto] sk ask-me"},
        {"/v1?key=sk-a {\"x-api-key\":\"abc\"}", "[skryto] [skryto]"},
        {"abcdefghijklmnopqrstuvwx abcdefghijklmnopqrstuvw1,", "abcdefghijklmnopqrstuvwx [skryto]"},
        {"C:\\Users\\eva\\a.txt /home/eva/b /usr/lib/c", "[cesta] [cesta] /usr/lib/c"},
        {" \t two\t\twords  ", "two words"},
    };
    for (const auto& [line, clean] : cases) {
        EXPECT_EQ(base::redacted_lines(line), std::vector<std::string>{clean}) << line;
    }
    // A label doesn't redact the next line.
    EXPECT_EQ(base::redacted_lines("key:\r\n\n  \nabc"), (std::vector<std::string>{"key:", "abc"}));
}

TEST(Redact, ReplacesOnlyCredentialsInStoredTexts) {
    const auto kept = [](const char* text) { return base::without_credentials(text, "cs"); };
    EXPECT_EQ(kept("Log in:\n  password: hunter2\r\n\tghp_16C7e42F292c6912E7710c838347Ae178B4a, "
                   "sk-ant-api03-4f9a-Z81kQ2mB7xT0\n\nas /home/eva/notes says \n"),
              "Log in:\n  password: [skryto]\r\n\t[skryto] [skryto]\n\nas /home/eva/notes says \n");
    const std::pair<const char*, const char*> cases[] = {
        {"password = sunshine", "password = [skryto]"},
        {"the password is in the drawer", "the password is in the drawer"},
        {"password: ask Anna", "password: ask Anna"},
        {"PIN and secret: 4711.", "PIN and secret: [skryto]"},
        {"API key: a1b2c3, GITHUB_TOKEN=x9y8z7 go", "API key: [skryto] GITHUB_TOKEN=[skryto] go"},
        {"Authorization: Basic dXNlcg== failed", "Authorization: Basic [skryto] failed"},
        {"Cookie: session=ab12cd; path=/", "Cookie: [skryto] path=/"},
        {"password: \"my own words\" here", "password: [skryto] here"},
    };
    for (const auto& [text, clean] : cases)
        EXPECT_EQ(kept(text), clean);
    for (const char* const text :
         {"", "\n", "see offers/2026-04-17/spring-catalogue-v2.pdf", "on 2026-04-17 10:00 UTC: asked: Why?",
          "Cookies: 12 crowns each", "Cookie: 250 g of flour", "Secretary: Anna", "Turkey: 6 kg",
          "in sk-SK and cs-CZ", "Tokens: 20 for the fair", "The key: under the mat",
          "Grandma's secret: cinnamon", "The secret: 2 spoons of \"old\" vinegar",
          "commit 09f3de85c1b2a3948576e0d1c2b3a4f5e6d7c8b9 (HEAD -> main)",
          "IBAN MT84MALT011000012345MTLCAST001S, SK-81101 Bratislava, sk-podmienky-2027-04-v2.pdf",
          "sk-obchodnepodmienkyspolocnosti.pdf and SG.priloha-smlouvy-2027-04.pdf",
          "order F47AC10B-58CC-4372-A567-0E02B2C3D479", "npm_config_user_agent is set",
          "https://calendar.google.com/calendar/u/0/appointments/schedules/AcZssZ1x2Y3z4AbCdEfG"})
        EXPECT_EQ(kept(text), text);
}

TEST(Redact, RecognizesTheKeysOfKnownServices) {
    for (const std::string key :
         {"sk-4f9aZ81kQ2mB7xT0", "sk-ant-api03-4f9a_Z81k-Q2mB7", "github_pat_11AB_4f9aZ81kQ2mB7x",
          "xoxb-123456789012-4f9aZ81k", "hf_AbCdEfGhIjKlMnOpQrStUvWxYz",
          "eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0NTY3.SflKxwRJ",
          "-----BEGIN RSA PRIVATE KEY-----\nMIIE 4f9a\n-----END RSA PRIVATE KEY-----"})
        EXPECT_EQ(base::without_credentials("with " + key + " it", "en"), "with [hidden] it") << key;
}

TEST(Redact, HidesPartsOfATruncatedPrivateKey) {
    const std::string begin = "-----BEGIN OPENSSH PRIVATE KEY-----",
                      end = "-----END OPENSSH PRIVATE KEY-----";
    const std::string lines = "\nb3BlbnNzaC1rZXktdjEAAAAABG5vbmU\nAAAABbm9uZQAAAAAAAAABAAAAMwAAAA\n";
    const std::pair<std::string, std::string> cases[] = {
        {"It says\n" + begin + lines + "and more", "It says\n[hidden]\nand more"},
        {"It says\n" + begin + lines, "It says\n[hidden]"},
        {"The last lines" + lines + end + "\nof it", "The last lines\n[hidden]\nof it"},
        {lines + end, "[hidden]"},
        {"It begins with " + begin + " and more", "It begins with " + begin + " and more"},
        {"It ends with " + end, "It ends with " + end},
    };
    for (const auto& [text, kept] : cases)
        EXPECT_EQ(base::without_credentials(text, "en"), kept);
}

TEST(Redact, HidesUrlsThatGrantAccess) {
    const std::pair<const char*, bool> cases[] = {
        {"https://hooks.slack.com/services/T0123ABCD/B0123ABCD/abcdefgh", true},
        {"https://discord.com/api/webhooks/123/aB3dE5fG7hI9", true},
        {"https://calendar.google.com/calendar/ical/eva%40example.com/private-0a1b2c3d4e5f/basic.ics", true},
        {"webcal://p12-caldav.icloud.com/published/2/MTIzNDU2Nzg5.ics", true},
        {"https://outlook.office365.com/owa/calendar/0a1b2c3d4e@example.com/6f5e4d3c/calendar.html", true},
        {"https://api.telegram.org/bot123456:AAE1b2C3d4/getMe", true},
        {"(https://api.example.com/v1/weather?city=Brno&key=abc)", true},
        {"https://calendar.google.com/calendar/ical/cs.czech%23holiday%40group/public/basic.ics", false},
        {"https://docs.example.com/webhooks/first-steps", false},
        {"https://shop.example.com/tea?page=2&key=", false},
        {"https://docs.google.com/document/d/edit", false},
        {"https://tea.example.org/bottles/abc12345def", false},
    };
    for (const auto& [address, is_hidden] : cases)
        EXPECT_EQ(base::without_credentials(address, "en"), is_hidden ? "[hidden]" : address) << address;
}

TEST(Redact, KeepsTheEndOfAMessage) {
    EXPECT_EQ(base::redacted_summary(" \n"), "");
    EXPECT_EQ(base::redacted_summary("a\nb\nc\nd\ne\nf"), "c | d | e | f");
    std::string long_word;
    for (int i = 0; i < 400; ++i)
        long_word += "é";
    EXPECT_EQ(base::redacted_summary(long_word), long_word);
    EXPECT_EQ(base::redacted_summary("é" + long_word), "…" + long_word);
}

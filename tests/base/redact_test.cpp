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
    // A label hides nothing on the next line.
    EXPECT_EQ(base::redacted_lines("key:\r\n\n  \nabc"), (std::vector<std::string>{"key:", "abc"}));
}

TEST(Redact, LeavesATextAsItIsButForCredentials) {
    EXPECT_EQ(base::without_credentials(
                  "Log in:\n  password: hunter2\r\n\tghp_16C7e42F292c6912E7710c838347Ae178B4a, "
                  "sk-a\n\nas /home/eva/notes says \n"),
              "Log in:\n  [skryto] [skryto]\r\n\t[skryto] [skryto]\n\nas /home/eva/notes says \n");
    for (const char* const text :
         {"", "\n", "see offers/2026-04-17/spring-catalogue-v2.pdf", "on 2026-04-17 10:00 UTC: asked: Why?"})
        EXPECT_EQ(base::without_credentials(text), text);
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

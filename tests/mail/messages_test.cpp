#include "mail/messages.h"

#include <algorithm>

#include "base/text.h"

namespace mail {
namespace {

using testing::HasSubstr;
using testing::Not;

std::string shown(const Message& message) {
    return base::join({message.date, message.sender, message.subject.value_or("(none)"),
                       base::join(message.attachments, "; "), message.text},
                      " | ");
}

// Messages in the form in which mail programs really write them.
TEST(Messages, AreParsedAsCommonProgramsWriteThem) {
    const std::pair<const char*, const char*> cases[] = {
        {"From: =?UTF-8?B?UGV0ciBEdm/FmcOhaw==?= <petr@example.com>\n"
         "Date: Mon, 7 Dec 2026 09:14:03 +0100\n"
         "Subject: =?UTF-8?B?TmFiw61ka2E6IMU=?=\n =?UTF-8?B?vmx1xaU=?=\n"
         "Content-Type: multipart/alternative; boundary=b\n\n"
         "--b\nContent-Type: text/html; charset=utf-8\n\n<b>offer</b>\n"
         "--b\nContent-Type: text/plain; charset=utf-8\nContent-Transfer-Encoding: "
         "base64\n\nRG9icsO9IGRlbg==\n--b--\n",
         "2026-12-07T09:14:03+01:00 | Petr Dvořák <petr@example.com> | Nabídka: žluť |  | Dobrý den"},
        {"From: a@example.org\nFrom: Sales: J <j@example.de>, k@example.de;\nSubject: one\nSubject: =?x\n"
         "Date: 3 Dec 26 09:00 EST\n\nHi",
         "2026-12-03T09:00:00-05:00 | J <j@example.de> | =?x |  | Hi"},
        {"Subject: Files\nDate: Tue, 1 Dec 2026 10:00:00 +0000\nContent-Type: multipart/mixed; boundary=b\n\n"
         "--b\nContent-Type: message/rfc822\nContent-Disposition: attachment; filename=\"old.eml\"\n\n"
         "Subject: inner\n\ninner\n"
         "--b\nContent-Type: text/plain\nContent-Disposition: attachment; "
         "filename*=utf-8''p%C5%99%C3%ADloha.txt\n\nlong\n"
         "--b\nContent-Type: application/pdf; name=\"=?utf-8?B?w5rEjWV0LnBkZg==?=\"\n\nx\n"
         "--b\nContent-Type: image/png\n\nx\n"
         "--b\nContent-Type: text/plain; charset=windows-1250\n\np\xF8\xEDloha\n--b--\n",
         "2026-12-01T10:00:00Z |  | Files | old.eml; příloha.txt; Účet.pdf | příloha"},
        {"From: undisclosed-recipients:;\nTo: x@example.org\nDate: soon\n\nText", " |  | (none) |  | Text"},
        {"Subject: a\nContent-Type: text/plain\n\n", " |  | a |  | "},
        // The text is not in the declared encoding, or none is declared.
        {"From: Nov\xE1k <a@b.cz>\nSubject: \x8Elu\x9D\n"
         "Content-Type: text/plain; charset=utf-8\n\n\x8Elu\x9Dou\xE8k\xFD",
         " | Novák <a@b.cz> | Žluť |  | Žluťoučký"},
        {"Subject: a\nContent-Type: text/plain; charset=us-ascii\n\nŽluť\xFF", " |  | a |  | Žluť\uFFFD"},
        // Characters that the declared encoding lacks. Most programs mean the extended Windows version of it.
        {"Subject: =?iso-8859-1?Q?It=92s_=805?=\nContent-Type: text/plain; charset=iso-8859-1\n\nIt\x92s \x80"
         "5",
         " |  | It’s €5 |  | It’s €5"},
        {"Subject: =?x-sjis?B?h0CT+pZ7?=\nContent-Type: text/plain; charset=euc-kr\n\n\x8C\x63",
         " |  | ①日本 |  | 똠"},
        {"Subject: a\nContent-Type: text/html\n\n<meta charset=iso-8859-1>Espa\xF1"
         "a",
         " |  | a |  | <meta charset=iso-8859-1>España"},
        {"Subject: a\nContent-Type: multipart/alternative; boundary=b\n\n"
         "--b\nContent-Type: text/plain\n\n \n--b\nContent-Type: text/html\n\n<p>Offer</p>\n--b--\n",
         " |  | a |  | <p>Offer</p>"},
        {"Subject: a\nContent-Type: multipart/mixed; boundary=b\n\n"
         "--b\nContent-Type: text/plain\n\nLook:\n--b\nContent-Type: image/png; name=cat.png\n\nx\n"
         "--b\nContent-Type: text/plain\n\nNice?\n--b\nContent-Type: text/plain; "
         "name=notes.txt\n\nlong\n--b--\n",
         " |  | a | cat.png; notes.txt | Look:\nNice?"},
    };
    for (const auto& [source, expected] : cases) {
        for (const bool has_returns : {false, true}) {
            const auto message =
                module().read(has_returns ? base::replace_all(source, "\n", "\r\n") : source);
            ASSERT_TRUE(message) << source;
            EXPECT_EQ(base::trim(shown(*message)), base::trim(expected));
        }
    }
    EXPECT_FALSE(module().read(""));
    EXPECT_FALSE(module().read({"\0\1\2 nothing here", 17}));
}

TEST(Messages, AreParsedQuicklyEvenIfMalicious) {
    std::string words;
    while (words.size() < 2'000'000)
        words += "=?a?b?x ";
    const std::string header = "From: " + words + "<a@b.cz>\nSubject: " + words + "\n";
    const auto message = module().read(header + "Content-Type: multipart/mixed; boundary=b\n\n" +
                                       "--b\nContent-Type: message/rfc822\n\n" + header + "\ninner\n" +
                                       "--b\nContent-Type: text/plain\n\nHi\n--b--\n");
    ASSERT_TRUE(message);
    EXPECT_LT(message->subject->size(), 2'000u);
    EXPECT_EQ(message->text, "Hi");
}

TEST(Messages, RequireOneValidAddress) {
    for (const char* const good :
         {"petr@example.com", "Petr D <petr@example.com>", "\"Novák, Jan\" <jan@example.cz>",
          "Žofie Malá <zofie@example.cz>", "<a@b.cz>"})
        EXPECT_TRUE(module().is_address(good)) << good;
    for (const char* const bad :
         {"", " ", "petr", "petr@", "a@b.cz, c@d.cz", "Petr <petr@example.com", "Petr petr@example.com",
          "Sales: a@b.cz;", "a@b.cz\nBcc: c@d.cz", "a@b.cz> <c@d.cz", "a@b.cz c@d.cz"})
        EXPECT_FALSE(module().is_address(bad)) << bad;
}

TEST(Messages, AreUnchangedAfterWritingAndParsing) {
    const std::string text = "Dobrý den,\n\nposílám.\n.\n" + std::string(2'000, 'x') + "\nFrom here on";
    const OutgoingMessage outgoing =
        write_message("Žofie Malá <zofie@example.cz>", "\"Novák, Jan\" <jan@example.cz>",
                      "Žluťoučký kůň\r\nBcc: spy@example.com", text);
    EXPECT_EQ(outgoing.from + ' ' + outgoing.to, "zofie@example.cz jan@example.cz");
    EXPECT_THAT(outgoing.bytes, Not(HasSubstr("\r\nBcc:")));
    for (const std::string_view line : base::split(outgoing.bytes, '\n'))
        EXPECT_TRUE(line.empty() || (line.ends_with('\r') && line.size() < 100)) << line;

    const auto message = module().read(outgoing.bytes);
    ASSERT_TRUE(message);
    EXPECT_EQ(message->sender, "Žofie Malá <zofie@example.cz>");
    EXPECT_EQ(message->subject, "Žluťoučký kůň Bcc: spy@example.com");
    EXPECT_EQ(base::trim(message->text), text);
}

}  // namespace
}  // namespace mail

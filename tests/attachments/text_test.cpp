#include "attachments/text.h"

#include <gmock/gmock.h>

#include "attachments/zip_file.h"
#include "base/files.h"
#include "base/text.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"

namespace attachments {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

struct Text : testing::Test {
    std::string read(const fs::path& name, std::string_view content) {
        base::write_file(folder.path / name, content);
        return read(name);
    }
    // Returns the extracted text, or the error message.
    std::string read(const fs::path& name) {
        try {
            return extract_text(folder.path / name);
        } catch (const Failure& failure) {
            return failure.what();
        }
    }
    TestFolder folder;
};

TEST_F(Text, IsDecodedFromCommonEncodings) {
    const std::string binary = "This is a binary file; only its name and size are available";
    const std::tuple<const char*, std::string, std::string> cases[] = {
        {"LICENSE", "", ""},
        {"utf8.txt", "\xEF\xBB\xBFža\xFF", "ža\uFFFD"},
        {"utf16.txt", "\xFF\xFEz\0\x7E\x01\x3D\xD8\x00\xDE\x3D\xD8"s, "zž😀\uFFFD"},
        {"big.txt", "\xFE\xFF\0z\x01\x7E!"s, "zž\uFFFD"},
        {"central.txt", "\xB9 \x81 \x9E", "ą \u0081 ž"},
        {"report.doc", std::string(4095, 'x') + '\0', binary},
        {"late.txt", std::string(4096, 'x') + '\0' + "x", std::string(4096, 'x') + '\0' + "x"},
    };
    for (const auto& [name, content, text] : cases)
        EXPECT_EQ(read(name, content), text) << name;
    EXPECT_EQ(read("gone.txt"), "File not found");
}

TEST_F(Text, InOldEncodingsIsDecodedByTheUsersLanguage) {
    const auto read_in = [&](const char* language, const char* name, std::string_view bytes) {
        base::write_file(folder.path / name, bytes);
        return extract_text(folder.path / name, unlimited, {}, language);
    };
    EXPECT_EQ(read_in("fr", "a.txt", "H\xE9l\xE8ne, \xE0 c\xF4t\xE9 \x80"), "Hélène, à côté €");
    EXPECT_EQ(read_in("es", "a.csv",
                      "Mu\xF1oz;ma\xF1"
                      "ana"),
              "Muñoz;mañana");
    EXPECT_EQ(read_in("fr", "a.html", "<p>H\xE9l\xE8ne"), "Hélène");
    EXPECT_EQ(read_in("fr", "b.html",
                      "<meta charset=windows-1250><p>\xE8"
                      "aj"),
              "čaj");
    EXPECT_EQ(read_in("cs", "a.txt",
                      "\xE8"
                      "aj"),
              "čaj");
}

TEST(LegacyTextLanguage, IsThatOfTheSystemIfTheInterfaceIsEnglish) {
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"en", "en_GB.UTF-8", "£12"}, {"en", "fr_FR@euro", "£12"},  {"en", "cs_CZ.UTF-8", "Ł12"},
        {"en", "C.UTF-8", "Ł12"},     {"cs", "en_GB.UTF-8", "Ł12"}, {"de", "cs_CZ.UTF-8", "£12"},
    };
    for (const auto& [window, locale, text] : cases) {
        ::setenv("LC_ALL", locale, 1);
        EXPECT_EQ(decode_text("\xA3"
                              "12",
                              legacy_text_language(window)),
                  text)
            << window << ' ' << locale;
    }
    ::unsetenv("LC_ALL");
}

TEST_F(Text, IsExtractedFromHtmlAndWord) {
    const std::string none = "The document has no readable text";
    const std::tuple<const char*, std::string, std::string> cases[] = {
        {"a.html", "<style>p{}</style>Hi<SCRIPT>x</script> there", "Hi there"},
        {"b.HTM", "<p>one<br/>two</p><P>three</P>&amp;lt;&nbsp;&#39;", "one\ntwo\nthree&lt; &#39;"},
        {"c.html", "1 <2 and more", "1 <2 and more"},
        {"d.html", "seen<script>dropped", "seen"},
        {"e.html", " <p> </p>", none},
        {"f.html", "<tr><th>Tea</th><td>5</td><td>20</td></tr>", "Tea\t5\t20\t\n"},
        {"f.docx", "no archive", "Not a valid Word document"},
    };
    for (const auto& [name, content, text] : cases) {
        base::write_file(folder.path / name, content);
        std::string found;
        const std::string refusal = failure_of([&] { found = extract_document_text(folder.path / name); });
        EXPECT_EQ(found.empty() ? refusal : found, text) << name;
    }
    // extract_text() uses the page's own encoding and reads the page as it is displayed.
    EXPECT_EQ(read("offer.htm",
                   "<meta charset=windows-1252><P>Gr&uuml;\xDF"
                   "e</P><table><tr><td>1<td>2</table>"),
              "Grüße\n1\t2");

    write_zip(folder.path / "letter.docx",
              {{"word/document.xml", "<w:p><w:r><w:t>A&amp;B</w:t><w:tab/></w:r></w:p>"}});
    EXPECT_EQ(read("letter.docx"), "A&B\t\n");
    write_zip(
        folder.path / "contract.docx",
        {{"word/document.xml",
          "<w:p><w:r><w:instrText>DATE</w:instrText></w:r><w:r><w:t>Costs </w:t></w:r><w:del><w:r>"
          "<w:delText xml:space=\"preserve\">5</w:delText></w:r></w:del><w:r><w:t>7</w:t></w:r></w:p>"}});
    EXPECT_EQ(read("contract.docx"), "Costs 7\n");
    // Word Online uses another name for the main document part. A text box is stored twice, for newer and
    // older programs.
    write_zip(
        folder.path / "online.docx",
        {{"_rels/.rels", R"(<Relationships><Relationship Id="1" Target="/word/document2.xml" )"
                         R"(Type="http://schemas.example/officeDocument"/></Relationships>)"},
         {"word/document2.xml",
          "<w:p><w:r><mc:AlternateContent><mc:Choice><wp:posOffset>1270</wp:posOffset><wp:align>left</"
          "wp:align>"
          "<w:p><w:r><w:t>Box</w:t></w:r></w:p><mc:AlternateContent><mc:Choice/><mc:Fallback>x</mc:Fallback>"
          "</mc:AlternateContent></mc:Choice><mc:Fallback><w:p><w:r><w:t>Box</w:t></w:r></w:p><mc:Fallback>y"
          "</mc:Fallback>z</mc:Fallback></mc:AlternateContent><w:t>Text</w:t></w:r></w:p>"}});
    EXPECT_EQ(read("online.docx"), "Box\nText\n");
    write_zip(folder.path / "other.docx", {{"word/other.xml", "x"}});
    EXPECT_EQ(read("other.docx"), "Not a valid Word document");
}

TEST_F(Text, IsExtractedFromPdf) {
    const std::string page =
        "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
        "2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj\n"
        "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R"
        "/Resources<</Font<</F 5 0 R>>>>>>endobj\n"
        "4 0 obj<</Length 44>>stream\nBT /F 12 Tf 20 100 Td (Hello from page) Tj ET  \nendstream endobj\n"
        "5 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj\ntrailer<</Root 1 0 R>>\n%%EOF";
    EXPECT_THAT(read("page.pdf", page), testing::HasSubstr("Hello from page"));
    const std::string columns = base::replace_all(
        page, "<</Length 44>>stream\nBT /F 12 Tf 20 100 Td (Hello from page) Tj ET",
        "<</Length 113>>stream\nBT /F 12 Tf 20 100 Td (Bees live) Tj 0 -15 Td (in hives.) Tj "
        "130 15 Td (Wasps live) Tj 0 -15 Td (in nests.) Tj ET");
    EXPECT_THAT(read("paper.pdf", columns), testing::ContainsRegex("Bees live +Wasps live"));
    EXPECT_EQ(base::collapse_spaces(extract_document_text(folder.path / "paper.pdf")),
              "Bees live in hives. Wasps live in nests.");
    EXPECT_EQ(read("broken.pdf", "%PDF-1.4 nothing"),
              "This PDF has no readable text (a scan needs OCR first)");
    EXPECT_EQ(read("scan.pdf", base::replace_all(page, "Tj", "  ")), "The document has no readable text");
}

TEST_F(Text, IsLimitedInLengthAndType) {
    EXPECT_EQ(base::count_characters(extract_document_text([&] {
                  base::write_file(folder.path / "long.txt", std::string(3'000'000, 'x'));
                  return folder.path / "long.txt";
              }())),
              2'000'000U);
    const auto refusal = [&](const char* name) {
        return failure_of([&] { extract_document_text(folder.path / name); });
    };
    fs::resize_file(folder.path / "long.txt", (25 << 20) + 1);
    EXPECT_EQ(refusal("long.txt"), "Documents can have at most 25 MB");
    EXPECT_EQ(refusal("gone.txt"), "Cannot read the document");
    base::write_file(folder.path / "page.tar.gz", "x");
    EXPECT_EQ(refusal("page.tar.gz"),
              "Supported documents: PDF, Word (.docx), text, Markdown, CSV, JSON and HTML");
}

}  // namespace
}  // namespace attachments

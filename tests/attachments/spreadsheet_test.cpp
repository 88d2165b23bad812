#include <gmock/gmock.h>

#include "attachments/text.h"
#include "attachments/zip_file.h"
#include "base/files.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"

namespace attachments {
namespace {

namespace fs = std::filesystem;

constexpr const char* cannot_open = "This spreadsheet cannot be opened";

struct Spreadsheet : testing::Test {
    // Returns the text of a workbook with one sheet of these rows.
    std::string read_rows(const std::string& rows, const std::string& workbook = "") {
        const std::string relations = "http://schemas.openxmlformats.org/officeDocument/2006/relationships/";
        write_zip(
            folder.path / "a.xlsx",
            {{"xl/workbook.xml", "<workbook xmlns:r='r'>" + workbook +
                                     "<sheets><sheet name='S' r:id='1'/><sheet name='Lost' r:id='2'/>"
                                     "</sheets></workbook>"},
             {"xl/_rels/workbook.xml.rels",
              "<Relationships><Relationship Id='1' Type='" + relations +
                  "worksheet' Target='worksheets/sheet1.xml'/><Relationship Id='3' Type='" + relations +
                  "styles' Target='/xl/styles.xml'/></Relationships>"},
             {"xl/styles.xml",
              "<styleSheet><numFmts><numFmt numFmtId='170' formatCode='[h]:mm'/></numFmts><cellStyleXfs>"
              "<xf numFmtId='14'/></cellStyleXfs><cellXfs><xf numFmtId='0'/><xf numFmtId='22'/>"
              "<xf numFmtId='170'/></cellXfs></styleSheet>"},
             {"xl/worksheets/sheet1.xml", "<worksheet><sheetData>" + rows + "</sheetData></worksheet>"}});
        return extract_spreadsheet_text(folder.path / "a.xlsx");
    }
    // Returns the text of an OpenDocument file with these tables, or the error message.
    std::string read_tables(const std::string& tables) {
        write_zip(
            folder.path / "a.ods",
            {{"content.xml", "<office:document-content xmlns:office='o' xmlns:table='t' xmlns:text='x'>" +
                                 tables + "</office:document-content>"}});
        try {
            return extract_spreadsheet_text(folder.path / "a.ods");
        } catch (const Failure& failure) {
            return failure.what();
        }
    }
    TestFolder folder;
};

TEST_F(Spreadsheet, ToleratesUnusualNamesInTheFile) {
    const std::string relation = "<Relationship Id='1' Type='x/worksheet' Target='worksheets/sheet1.xml'/>";
    write_zip(
        folder.path / "windows.xlsx",
        {{"xl\\workbook.xml", "<workbook xmlns:r='r'><sheets><sheet name='S' r:id='1'/></sheets></workbook>"},
         {"xl\\_rels\\workbook.xml.rels", "<Relationships>" + relation + "</Relationships>"},
         {"xl\\worksheets\\sheet1.xml", "<worksheet><row><c><v>7</v></c></row></worksheet>"}});
    EXPECT_EQ(extract_spreadsheet_text(folder.path / "windows.xlsx"), "# Sheet: S\n7\n");

    const auto in_utf16 = [](std::string_view name) {
        std::string bytes;
        for (const char c : name)
            bytes.append(1, c).append(1, '\0');
        return bytes;
    };
    const fs::path usual = fs::path{TEST_FILES} / "workbook.xls";
    base::write_file(
        folder.path / "capitals.xls",
        base::replace_all(base::read_file(usual, 1 << 20), in_utf16("Workbook"), in_utf16("WORKBOOK")));
    EXPECT_EQ(extract_spreadsheet_text(folder.path / "capitals.xls"), extract_spreadsheet_text(usual));
}

TEST_F(Spreadsheet, HasTheSameTextInEveryFormat) {
    std::string data =
        "# Sheet: Data\n"
        "Name\tJméno 😀\tA&B <x>\n"
        "31\t2.5\t-0.1\n"
        "true\t#DIV/0!\t2023-03-15 12:00:00\n"
        "1000000000000000000000\t\t1234.56\n"
        "\t\t\n"
        "3\tjoined\t1899-12-31 06:00:00\n"
        "# Sheet: Empty\n"
        "# Sheet: Long\n";
    for (int i = 0; i < 40; ++i) {
        for (int j = 0; j < 500; ++j)
            data += i % 2 == 0 ? "z" : "ž";
        data += std::to_string(i) + "\n";
    }
    for (const char* format : {"xlsx", "xlsb", "xls"}) {
        const fs::path file = fs::path{TEST_FILES} / "workbook." += format;
        EXPECT_EQ(extract_spreadsheet_text(file), data) << format;
        // Without a file extension, every format is tried.
        fs::copy_file(file, folder.path / format);
        EXPECT_EQ(extract_spreadsheet_text(folder.path / format), data) << format;
    }
}

TEST_F(Spreadsheet, KeepsOnlyTheUsedRectangle) {
    EXPECT_EQ(read_rows("<row r='3'><c r='C3'><v>1</v></c><c r='Z3' s='1'/></row>"
                        "<row r='5'><c r='D5' t='inlineStr'><is><t>x</t></is></c></row>"),
              "# Sheet: S\n1\t\n\t\n\tx\n");
    EXPECT_EQ(read_rows(""), "# Sheet: S\n");
}

TEST_F(Spreadsheet, FormatsDatesOfBothDateSystems) {
    const std::string rows =
        "<row><c s='1'><v>45000.5</v></c><c s='2'><v>1.5</v></c><c s='1'><v>1</v></c><c s='1'><v>60</v></c>"
        "<c s='1'><v>61</v></c><c s='1'><v>45000.000001</v></c><c s='1'><v>1e9</v></c></row>";
    EXPECT_EQ(
        read_rows(rows),
        "# Sheet: S\n2023-03-15 12:00:00\t1900-01-01 12:00:00\t1900-01-01 00:00:00\t1900-02-28 00:00:00\t"
        "1900-03-01 00:00:00\t2023-03-15 00:00:00.086\t1000000000\n");
    EXPECT_THAT(read_rows(rows, "<workbookPr date1904='1'/>"),
                testing::StartsWith("# Sheet: S\n2027-03-16 12:00:00\t"));
}

TEST_F(Spreadsheet, WritesLargeNumbersWithoutExponent) {
    EXPECT_EQ(
        read_rows("<row><c><v>1E+23</v></c><c><v>-1.25E+18</v></c><c><v>9007199254740992</v></c></row>"),
        "# Sheet: S\n100000000000000000000000\t-1250000000000000000\t9007199254740992\n");
}

TEST_F(Spreadsheet, ReadsOpenDocuments) {
    const auto cell = [](const char* attributes, const char* shown = "") {
        return "<table:table-cell " + std::string{attributes} + "><text:p>" + shown +
               "</text:p></table:table-cell>";
    };
    const std::string tables =
        "<table:table table:name='T'><table:table-row table:number-rows-repeated='2'><table:table-cell/>" +
        cell("office:value-type='float' office:value='2.50' table:number-columns-repeated='2'", "2,5") +
        cell("office:value-type='date' office:date-value='2024-01-31'", "31 Jan") +
        cell("office:value-type='time' office:time-value='PT01H'") +
        cell("office:value-type='boolean' office:boolean-value='true'", "yes") +
        cell("office:value-type='string'",
             "a<text:s text:c='2'/><text:span>b</text:span></text:p><text:p>c") +
        "<table:table-cell><office:annotation><text:p>note</text:p></office:annotation></table:table-cell>"
        "</table:table-row><table:table-row table:number-rows-repeated='1048574'><table:table-cell "
        "table:number-columns-repeated='16384'/></table:table-row></table:table><table:table "
        "table:name='U'/>";
    const std::string row = "2.5\t2.5\t2024-01-31\tPT01H\ttrue\ta  b\nc\n";
    EXPECT_EQ(read_tables(tables), "# Sheet: T\n" + row + row + "# Sheet: U\n");
}

TEST_F(Spreadsheet, RejectsFilesThatNeedTooMuchMemory) {
    const auto refusal = [&](const fs::path& name) {
        return failure_of([&] { extract_spreadsheet_text(folder.path / name); });
    };
    EXPECT_EQ(failure_of([&] {
                  read_rows("<row><c r='A1'><v>1</v></c></row><row><c r='XFD1048576'><v>1</v></c></row>");
              }),
              cannot_open);

    const std::string cell =
        "<table:table-cell office:value-type='float' office:value='1' "
        "table:number-columns-repeated='1000'/>";
    EXPECT_EQ(read_tables("<table:table><table:table-row table:number-rows-repeated='1000000'>" + cell +
                          "</table:table-row></table:table>"),
              cannot_open);

    std::string deep = "<table:table/>";
    for (int i = 0; i < 2000; ++i)
        deep = "<a>" + deep + "</a>";
    EXPECT_EQ(read_tables(deep), cannot_open);

    write_zip(folder.path / "bomb.ods", {{"content.xml", "<a/>"}});
    claim_size(folder.path / "bomb.ods", (1 << 30) + 1);
    EXPECT_EQ(refusal("bomb.ods"), cannot_open);

    base::write_file(folder.path / "text.xls", "no workbook");
    for (const char* name : {"gone.xlsx", "text.xls"})
        EXPECT_EQ(refusal(name), cannot_open) << name;
}

// Whatever is damaged in a workbook, reading it ends with a text or an error message.
TEST_F(Spreadsheet, SurvivesDamagedFiles) {
    const std::string file = base::read_file(fs::path{TEST_FILES} / "workbook.xls", 1 << 20);
    for (std::size_t i = 0; i < 400; ++i) {
        std::string damaged = file;
        for (std::size_t j = 0; j < 8; ++j)
            damaged[(i * 7919 + j * 104'729) % (i < 200 ? 6000 : file.size())] =
                static_cast<char>(i * 31 + j);
        base::write_file(folder.path / "a.xls", damaged);
        const std::string refusal = failure_of([&] { extract_spreadsheet_text(folder.path / "a.xls"); });
        EXPECT_THAT(refusal, testing::AnyOf("", cannot_open));
    }
}

}  // namespace
}  // namespace attachments

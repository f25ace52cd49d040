/*
 * Feeds text or files into a CSV table, changes it, and compares what comes back in two views: the
 * cells as GetCell reports them, and the text as it would be saved. The first view shows what
 * reading made of quotes, escapes and delimiters; the second shows which quotes, blank rows and
 * line ends are written. Random cases are held against a simple model beside the table, either a
 * second slow parser or a plain vector of strings. Their seeds are fixed, so a failure comes back
 * on the next run. Files are compared byte by byte, since the charset is part of the result.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "core/strings/XString.h"
#include "objects/csv/ClsCsv.h"
#include "support/AnsiCodePage.h"
#include "support/TempDir.h"
#include "support/Texts.h"

namespace {

using X = XString;

std::string cell(ClsCsv& csv, int row, int col) {
    // The old content makes a GetCell visible that answers true without setting its output.
    // "(none)" stands for the answer false, so a missing row differs from an empty cell.
    X out("old");
    return csv.GetCell(row, col, out) ? out.getUtf8() : "(none)";
}

// The cells with a bar between them, and a line end behind each row.
std::string cellsOf(ClsCsv& csv) {
    std::string all;
    for (int row = 0; row < csv.get_NumRows(); ++row) {
        // The number of columns is asked per row, because rows may differ in length. A blank row
        // and a row with one empty cell both come out as a bare line end here; only textOf tells
        // them apart.
        for (int col = 0; col < csv.GetNumCols(row); ++col) all += (col ? "|" : "") + cell(csv, row, col);
        all += "\n";
    }
    return all;
}

std::string textOf(ClsCsv& csv) {
    X out;
    EXPECT_TRUE(csv.SaveToString(out));
    return out.getUtf8();
}

TEST(Csv, ReadsWhatSpreadsheetsWrite) {
    // In the second case the quote behind the leading space still opens a quoted part, so ` "a,b"
    // c` gives ` a,b c`. Once a quoted part is closed the rest is plain, so `"d"e"f` gives `de"f`.
    // Blank rows survive between other rows but are dropped at the end, and a row such as ` , `
    // isn't blank because it has a delimiter.
    static const struct {
        const char* text;
        const char* cells;
    } cases[] = {
        {"a,b\r\nc,\"d\r\ne\"\r\n", "a|b\nc|d\r\ne\n"},
        {"\"x\"\"y\",\"\"\"\",\"\"\n \"a,b\" c,\"d\"e\"f", "x\"y|\"|\n a,b c|de\"f\n"},
        // A quote within a cell is a letter, also where the first line must tell the delimiter.
        {"1;19\" Monitor;99,90\n2;Rohr 3\"x5\";7,\n3;\";\"\n", "1|19\" Monitor|99,90\n2|Rohr 3\"x5\"|7,\n3|;\n"},
        {"a;b;c,d\n1;2,5", "a|b|c,d\n1|2,5\n"},  // more semicolons than commas
        {"a\tb", "a\tb\n"},
        {"a,b\n\n,\n1\r2\n\r\n , \n", "a|b\n\n|\n1\n2\n\n | \n"},
        {"a\n\n\n \t\r\n", "a\n"},
        {"a,\"b\nc,d\n", "a|b\nc,d\n\n"},  // a quote that nobody closes
        {"\xEF\xBB\xBFn\xC3\xA4h,\xE2\x82\xAC", "n\xC3\xA4h|\xE2\x82\xAC\n"},
        {"", ""},
    };
    // A new table per case keeps a delimiter or property from reaching the next one.
    for (const auto& c : cases) {
        ClsCsv csv;
        EXPECT_TRUE(csv.LoadFromString(X(c.text)));
        EXPECT_EQ(cellsOf(csv), c.cells) << c.text;
    }
}

TEST(Csv, ReadsByItsProperties) {
    ClsCsv csv;
    // Without quotes the comma splits the text into `"a` and `""b"`, and the quotes stay as
    // letters.
    csv.put_EnableQuotes(false);
    EXPECT_TRUE(csv.LoadFromString(X("\"a,\"\"b\"\n")));
    EXPECT_EQ(cellsOf(csv), "\"a|\"\"b\"\n");
    csv.put_EnableQuotes(true);  // applies to the rows that are there
    EXPECT_EQ(cellsOf(csv), "a,\"b\n");
    csv.put_EscapeBackslash(true);
    csv.put_AutoTrim(true);
    // The backslashes keep the first comma and the line end within their cells, so all of this is
    // one row of three cells. Trimming also takes the space that stood inside the quotes: `" c "`
    // followed by the escaped line end and d becomes `c `, line end, d.
    EXPECT_TRUE(csv.LoadFromString(X(" a\\,b\\\\ ,\t\" c \"\\\nd,\n")));
    EXPECT_EQ(cellsOf(csv), "a,b\\|c \nd|\n");
}

// As a reader that knows no quicker way sees a table: the cells with a bar between them, and a line end behind each
// row.
std::string readPlainly(const std::string& text, bool quotes, bool escapes) {
    // The variable end holds the length of the result up to the last row that isn't blank, and
    // rowStart the place in the text where the current row begins.
    std::string all, row;
    size_t i = 0, rowStart = 0, end = 0;
    // strchr also finds the zero at the end of the set, so the text must hold no zero bytes. The
    // pieces it is built from have none.
    const auto is = [&](const char* set) { return i < text.size() && strchr(set, text[i]); };
    // An escaped character is taken whatever it is, so a delimiter, quote or line end behind a
    // backslash never reaches the checks that would end the cell.
    const auto take = [&] {
        if (escapes && is("\\")) ++i;
        if (i < text.size()) row += text[i++];
    };
    // One turn reads one cell, and the step of the loop passes the delimiter or line end behind
    // it.
    for (;; ++i) {
        while (is(" ")) take();
        if (quotes && is("\"")) {
            // Stops at a quote that no second quote follows. Of a doubled quote the first is
            // skipped and take adds the second, so `a""b` gives `a"b`. At the last character
            // text[i + 1] is the terminating zero, which a std::string allows to be read.
            for (++i; i < text.size() && !(is("\"") && text[i + 1] != '"'); take()) i += is("\"");
            // Passes the closing quote, unless the text ended without one.
            i += i < text.size();
        }
        while (i < text.size() && !is(",\r\n")) take();
        if (is(",")) {
            row += '|';
            continue;
        }
        all += row + "\n";
        // A row counts as blank if it has nothing but spaces before its end at i. Commas and
        // quotes aren't blank, so a row of only `,` or `""` moves the end forward.
        if (text.find_first_not_of(" \r\n", rowStart) < i) end = all.size();
        row.clear();
        if (i == text.size()) return all.substr(0, end);  // without blank rows at the end
        // Passes the \r of a \r\n pair here and the \n in the step of the loop, so that the pair
        // ends one row and not two.
        i += text.compare(i, 2, "\r\n") == 0;
        rowStart = i + 1;
    }
}

TEST(Csv, FindsTheCellsOfLongTables) {
    // The comma is listed twice to come up more often, and the long piece gives stretches without
    // any special character.
    static const char* const kPieces[] = {"a",   "b c",  "aaaaaaaaaaaa", ",",  ",",  "\"",   ",\"",
                                          "\",", "\"\"", "\\",           "\n", "\r", "\r\n", " "};
    std::mt19937 random(7);
    for (int round = 0; round < 5000; ++round) {
        std::string text;
        // The length is drawn once and may be 0, so empty texts are tried too.
        for (auto n = random() % 500; text.size() < n;) text += kPieces[random() % std::size(kPieces)];
        text.erase(text.find_last_not_of('\\') + 1);  // which would escape nothing
        // Three rounds in four have quotes and one in three has escapes, so all four combinations
        // occur.
        const bool quotes = random() % 4, escapes = random() % 3 == 0;
        ClsCsv csv;
        // readPlainly splits at commas alone, so the delimiter is set instead of being left to the
        // text.
        csv.put_Delimiter(X(","));
        csv.put_EnableQuotes(quotes);
        csv.put_EscapeBackslash(escapes);
        ASSERT_TRUE(csv.LoadFromString(X(text.c_str())));
        ASSERT_EQ(cellsOf(csv), readPlainly(text, quotes, escapes)) << text << "\n" << quotes << escapes;
    }
}

TEST(Csv, WritesCells) {
    ClsCsv csv;
    // Setting a cell far outside creates what lies before it: rows 0 to 2 become blank lines and
    // row 3 gets two empty cells in front.
    EXPECT_TRUE(csv.SetCell(3, 2, X("q")));
    EXPECT_EQ(textOf(csv), "\r\n\r\n\r\n,,q\r\n");
    csv.put_Crlf(false);
    // An empty value still makes a cell, so the blank first line turns into `""`.
    EXPECT_TRUE(csv.SetCell(0, 0, X("")));
    EXPECT_TRUE(csv.SetCell(1, 1, X("a\"b")));
    EXPECT_TRUE(csv.SetCell(3, 1, X("x,y")));
    EXPECT_TRUE(csv.SetCell(3, 0, X("1\n2")));
    EXPECT_EQ(textOf(csv), "\"\"\n,\"a\"\"b\"\n\n\"1\n2\",\"x,y\",q\n");
    EXPECT_EQ(cell(csv, 3, 1), "x,y");
    EXPECT_FALSE(csv.SetCell(-1, 0, X("a")));
    EXPECT_FALSE(csv.SetCell(0, -1, X("a")));
    // The column is beyond the limit. The row count checked below shows that a refused call
    // doesn't leave rows 4 to 9 behind.
    EXPECT_FALSE(csv.SetCell(9, 1000001, X("a")));
    EXPECT_EQ(csv.get_NumRows(), 4);
    EXPECT_EQ(cell(csv, 4, 0), "(none)");
    // A column missing from an existing row reads as empty, whereas a missing row is an error.
    EXPECT_EQ(cell(csv, 3, 9), "");
}

// With escapes on, each of these texts ends inside a quoted part or behind a lone backslash. Were
// the next row simply appended, its text would run into the last cell.
TEST(Csv, WhatTheTextLeavesOpenTakesInNoNewRow) {
    for (const char* text : {"a,\"b", "a,\"b\nc,d\n", "a,b\\", "\"a\\"}) {
        ClsCsv csv;
        csv.put_EscapeBackslash(true);
        EXPECT_TRUE(csv.LoadFromString(X(text)));
        // The warning is due only for an open quote. In these texts a quote is never closed, so
        // looking for one is enough to tell the cases apart.
        EXPECT_EQ(
            lastErrorText(csv).find("warning: The last cell, in a row that begins in line 1") != std::string::npos,
            strchr(text, '"') != nullptr);
        // Every text makes a single row, even the one with a line end inside the open quote, so
        // the new cell belongs in row 1. Saving and loading again must still give two rows.
        const std::string cells = cellsOf(csv) + "new\n";
        EXPECT_TRUE(csv.SetCell(1, 0, X("new")));
        EXPECT_TRUE(csv.LoadFromString(X(textOf(csv).c_str())));
        EXPECT_EQ(cellsOf(csv), cells);
    }
}

TEST(Csv, NamesColumns) {
    ClsCsv csv;
    csv.put_HasColumnNames(true);
    // The first line becomes the names, so row 0 is `1;2;3`.
    EXPECT_TRUE(csv.LoadFromString(X("x; y ;x\r\n1;2;3\r\n")));
    X out;
    EXPECT_TRUE(csv.GetCellByName(0, X("y"), out));
    EXPECT_STREQ(out.getUtf8(), "2");
    EXPECT_TRUE(csv.GetColumnName(1, out));
    // Lookup ignores the blanks around a name, but the name itself keeps them.
    EXPECT_STREQ(out.getUtf8(), " y ");
    // Of two columns with the same name the last one is found. Once column 2 is renamed below, x
    // is found at 0 again.
    EXPECT_EQ(csv.GetIndex(X("x")), 2);
    EXPECT_EQ(csv.GetIndex(X("Y")), -1);

    EXPECT_TRUE(csv.SetColumnName(2, X("z;")));
    EXPECT_EQ(csv.GetIndex(X("x")), 0);
    // Row 1 doesn't exist yet and is created with empty cells up to the named column. The name
    // holds the delimiter, so it is written in quotes.
    EXPECT_TRUE(csv.SetCellByName(1, X("z;"), X("new")));
    EXPECT_EQ(textOf(csv), "x; y ;\"z;\"\r\n1;2;3\r\n;;new\r\n");
    // The lookup must follow the shift: y moves from 1 to 2.
    EXPECT_TRUE(csv.InsertColumn(1));
    EXPECT_EQ(csv.GetIndex(X("y")), 2);
    EXPECT_TRUE(csv.DeleteColumnByName(X("x")));
    EXPECT_EQ(textOf(csv), "; y ;\"z;\"\r\n;2;3\r\n;;new\r\n");
    EXPECT_EQ(csv.get_NumColumns(), 3);

    EXPECT_FALSE(csv.GetCellByName(0, X("no"), out));
    EXPECT_TRUE(has(lastErrorText(csv), "There is no column named no.\n    Column not found.\n")) << lastErrorText(csv);
    EXPECT_FALSE(csv.SetCellByName(0, X("no"), X("")));
    EXPECT_FALSE(csv.DeleteColumnByName(X("no")));
}

TEST(Csv, AnEmptyCellAloneInItsRowIsNoBlankLineAndNoTwoCells) {
    ClsCsv csv;
    csv.put_Crlf(false);
    // Naming a column creates the header line even though HasColumnNames was never set, and the
    // rows set below count from behind it.
    EXPECT_TRUE(csv.SetColumnName(0, X("n")));
    EXPECT_TRUE(csv.SetCell(0, 0, X("")));
    EXPECT_TRUE(csv.SetCell(1, 0, X("a")));
    EXPECT_TRUE(csv.SetCell(1, 0, X("")));
    EXPECT_TRUE(csv.SetCell(2, 0, X("")));
    // Row 2 would have been written as `""` with its first cell alone. The second cell makes the
    // quotes needless, as `,b` can't be taken for a blank line.
    EXPECT_TRUE(csv.SetCell(2, 1, X("b")));
    EXPECT_EQ(textOf(csv), "n\n\"\"\n\"\"\n,b\n");
    // Even this option keeps `""`, because without quotes the row would read back as blank.
    csv.put_UncommonOptions(X("UnquotedCells"));
    EXPECT_EQ(textOf(csv), "n\n\"\"\n\"\"\n,b\n");
}

TEST(Csv, ChangesRowsAndColumns) {
    ClsCsv csv;
    csv.put_Crlf(false);
    EXPECT_TRUE(csv.LoadFromString(X("a,b\n\nc\n\"d,e\",f,g")));
    EXPECT_TRUE(csv.InsertColumn(0));
    // The row `,c` ends right where the column goes, so it grows to `,c,`. The blank row has no
    // cell there and stays blank.
    EXPECT_TRUE(csv.InsertColumn(2));
    EXPECT_EQ(textOf(csv), ",a,,b\n\n,c,\n,\"d,e\",,f,g\n");
    EXPECT_TRUE(csv.DeleteColumn(0));
    // The second call removes what was column 1 before the first, since the columns move up.
    EXPECT_TRUE(csv.DeleteColumn(0));
    EXPECT_EQ(textOf(csv), ",b\n\n\n,f,g\n");
    EXPECT_TRUE(csv.DeleteRow(1));
    EXPECT_EQ(textOf(csv), ",b\n\n,f,g\n");
    // Three rows are left, so 3 is the first index past the end.
    for (int bad : {-1, 3}) EXPECT_FALSE(csv.DeleteRow(bad));
    EXPECT_FALSE(csv.InsertColumn(-1));
    EXPECT_FALSE(csv.DeleteColumn(-1));
    // The pattern is held against the whole text of the row, `,f,g`, and not against one cell. The
    // last argument decides whether case matters.
    EXPECT_TRUE(csv.RowMatches(2, X(",F*"), false));
    EXPECT_FALSE(csv.RowMatches(2, X(",F*"), true));
}

// Rows that are deleted leave a gap, which the other members must not see.
TEST(Csv, DeletesRowsInAnyOrder) {
    std::mt19937 random(3);
    ClsCsv csv;
    std::vector<std::string> expected;
    for (int step = 0; step < 3000; ++step) {
        // The row may equal n, one past the end: there SetCell appends a row and DeleteRow must
        // fail.
        const int n = static_cast<int>(expected.size()), row = static_cast<int>(random() % (n + 1));
        const std::string value = std::to_string(step);
        // Two steps in five delete, so the table grows slowly while gaps keep appearing.
        const bool deletes = random() % 5 < 2;
        ASSERT_EQ(deletes ? csv.DeleteRow(row) : csv.SetCell(row, 0, X(value.c_str())), !deletes || row < n);
        if (!deletes) {
            expected.resize(std::max(n, row + 1));
            expected[row] = value;
        } else if (row < n) {
            expected.erase(expected.begin() + row);
        }
        if (step % 100 == 0) {
            // Sorting in between must cope with the gaps too. The values are numbers compared as
            // text, 10 before 9, just as std::sort orders the strings, and no two are equal.
            ASSERT_TRUE(csv.SortByColumnIndex(0, true, true));
            std::sort(expected.begin(), expected.end());
        }
        ASSERT_EQ(csv.get_NumRows(), static_cast<int>(expected.size()));
        // Often lies past the end while the table is small, which checks that a deleted row can't
        // be read any more.
        const int other = static_cast<int>(random() % 50);
        ASSERT_EQ(cell(csv, other, 0), other < csv.get_NumRows() ? expected[other] : "(none)");
    }
    std::string text;
    for (const std::string& line : expected) text += line + "\r\n";
    EXPECT_EQ(textOf(csv), text);
}

TEST(Csv, Sorts) {
    ClsCsv csv;
    csv.put_Crlf(false);
    EXPECT_TRUE(csv.LoadFromString(X("10,a\n9,b\n100,c\nB,d\na,e\n\"a\",f\n")));
    // The plain and the quoted a are equal and keep their order, e before f. They do so in the
    // descending sort below as well, which is therefore no mere reversal.
    EXPECT_TRUE(csv.SortByColumnIndex(0, true, true));
    EXPECT_EQ(textOf(csv), "10,a\n100,c\n9,b\nB,d\na,e\n\"a\",f\n");
    EXPECT_TRUE(csv.SortByColumnIndex(0, false, false));
    EXPECT_EQ(textOf(csv), "B,d\na,e\n\"a\",f\n9,b\n100,c\n10,a\n");
    EXPECT_FALSE(csv.SortByColumnIndex(-1, true, true));
    EXPECT_NE(lastErrorText(csv).find("Invalid column index."), std::string::npos);
    // The table has no column names, so none can be found.
    EXPECT_FALSE(csv.SortByColumn(X("a"), true, true));

    // Values that rise and then fall, which a careless choice of the pivot makes quadratic.
    std::string text;
    // The values climb from 1000000 to 1100000 at i = 100000 and fall to 1000001. All have seven
    // digits, so their order as text is that of the numbers, and the single peak must end up in
    // the last row.
    for (int i = 0; i < 200000; ++i) text += std::to_string(1000000 + (i < 100000 ? i : 200000 - i)) + "\n";
    EXPECT_TRUE(csv.LoadFromString(X(text.c_str())));
    EXPECT_TRUE(csv.SortByColumnIndex(0, true, true));
    EXPECT_EQ(cell(csv, 199999, 0), "1100000");
}

TEST(Csv, ChangesTheDelimiter) {
    ClsCsv csv;
    csv.put_Crlf(false);
    csv.put_HasColumnNames(true);
    EXPECT_TRUE(csv.LoadFromString(X("n;,o,p\na,\"b,c\",d\n1;2,3\n")));
    // The cells stay as they are and the text is rewritten: `n;` and `1;2` now need quotes, while
    // `b,c` keeps those it came with.
    csv.put_Delimiter(X(";"));
    EXPECT_EQ(textOf(csv), "\"n;\";o;p\na;\"b,c\";d\n\"1;2\";3\n");
    EXPECT_EQ(cellsOf(csv), "a|b,c|d\n1;2|3\n");
    EXPECT_TRUE(csv.LoadFromString(X("a,b,c\n")));  // is kept from now on
    EXPECT_EQ(csv.get_NumColumns(), 1);
    // An empty delimiter is ignored and the semicolon stays.
    csv.put_Delimiter(X(""));
    X out;
    csv.get_Delimiter(out);
    EXPECT_STREQ(out.getUtf8(), ";");

    // Backslashes are plain text as long as nobody says otherwise.
    ClsCsv paths;
    // Were the backslash before the comma read as an escape, the row would have one cell instead
    // of two.
    EXPECT_TRUE(paths.LoadFromString(X("C:\\dir\\,5")));
    paths.put_Delimiter(X(";"));
    EXPECT_EQ(cellsOf(paths), "C:\\dir\\|5\n");

    // A character of several bytes.
    ClsCsv marks;
    marks.put_Crlf(false);
    // Only the first character counts, so a single one splits the text below. The first cell ends
    // in the same byte as the delimiter, so both bytes must be compared.
    marks.put_Delimiter(X("\xC2\xA7\xC2\xA7"));
    EXPECT_TRUE(marks.LoadFromString(X("\xC3\xA7\xC2\xA7\"b\xC2\xA7\"\xC2\xA7,")));
    EXPECT_EQ(cellsOf(marks), "\xC3\xA7|b\xC2\xA7|,\n");
    EXPECT_TRUE(marks.SetCell(0, 3, X("\xC2\xA7")));
    EXPECT_EQ(textOf(marks), "\xC3\xA7\xC2\xA7\"b\xC2\xA7\"\xC2\xA7,\xC2\xA7\"\xC2\xA7\"\n");
    // Which cells need quotes is decided anew: the cell with only a comma gets them now, and the
    // others keep theirs.
    marks.put_Delimiter(X(","));
    EXPECT_EQ(textOf(marks), "\xC3\xA7,\"b\xC2\xA7\",\",\",\"\xC2\xA7\"\n");

    // Choosing the bar turns quotes off unless they were asked for explicitly. Then `"b|c"` splits
    // into two cells, which makes three in all.
    for (bool explicitly : {false, true}) {
        ClsCsv bars;
        if (explicitly) bars.put_EnableQuotes(true);
        bars.put_Delimiter(X("|"));
        EXPECT_TRUE(bars.LoadFromString(X("a|\"b|c\"")));
        EXPECT_EQ(bars.get_NumColumns(), explicitly ? 2 : 3);
    }
}

TEST(Csv, QuotesOnRequest) {
    ClsCsv csv;
    csv.put_Crlf(false);
    EXPECT_TRUE(csv.LoadFromString(X("a,\"b,c\",\"d\"\"e\"\n\nf\n")));
    csv.put_UncommonOptions(X("unquotedcells"));
    EXPECT_EQ(textOf(csv), "a,\"b,c\",\"d\"\"e\"\n\nf\n");
    // Quotes go around every cell that exists. The blank row has none and must not turn into `""`.
    csv.put_UncommonOptions(X("QuotedCells"));
    EXPECT_EQ(textOf(csv), "\"a\",\"b,c\",\"d\"\"e\"\n\n\"f\"\n");
}

TEST(Csv, EveryValueComesBackOrIsRefused) {
    // Bit 0 of the form turns quotes on and bit 1 escapes; each four forms share an option. Form
    // 6, for example, has escapes without quotes under QuotedCells.
    for (int form = 0; form < 12; ++form) {
        const bool quotes = form & 1, escapes = form & 2;
        for (const char* value : {"a\"b", "C:\\dir\\", "\\\"", "\"x\"", "a,b", "a\nb", "\\,"}) {
            ClsCsv csv, read;
            for (ClsCsv* table : {&csv, &read}) {
                table->put_EnableQuotes(quotes);
                table->put_EscapeBackslash(escapes);
            }
            csv.put_UncommonOptions(X(form < 4 ? "" : form < 8 ? "QuotedCells" : "UnquotedCells"));
            const bool ok = csv.SetCell(0, 0, X(value)) && csv.SetCell(0, 1, X("next"));
            // Without quotes a comma or line end is refused, even if escapes are on.
            EXPECT_EQ(ok, quotes || !strpbrk(value, ",\n")) << value;
            // With an option set but quotes off, only the answer of SetCell is checked.
            if (!ok || (form >= 4 && !quotes)) continue;
            EXPECT_TRUE(read.LoadFromString(X(textOf(csv).c_str())));
            EXPECT_EQ(cell(read, 0, 0), value) << form;
            // A value that ends in a backslash could swallow the delimiter behind it, which would
            // show in this second cell.
            EXPECT_EQ(cell(read, 0, 1), "next") << form;
        }
    }
}

TEST(Csv, AFileOfAsciiOnlyHasACharsetForWhatIsAdded) {
    const TempDir dir;
    // A text of ASCII only is saved without the byte order mark it came with, but the charset is
    // remembered and returns with the first other letter. What us-ascii can't hold is written as
    // UTF-8. Strings with zero bytes need their length given, or they would end at the first one.
    static const struct {
        const char* charset;  // null: LoadFile
        std::string bytes, unchanged, added;
    } cases[] = {
        {nullptr, "\xEF\xBB\xBFx", "x\r\n", "\xEF\xBB\xBF\xC3\xBC\r\n"},
        {nullptr, std::string("\xFF\xFEx\0", 4), "x\r\n", std::string("\xFF\xFE\xFC\0\r\0\n\0", 8)},
        {"windows-1252", "x", "x\r\n", "\xFC\r\n"},
        {"us-ascii", "x", "x\r\n", "\xC3\xBC\r\n"},
        {nullptr, "x", "x\r\n", "\xC3\xBC\r\n"},
    };
    const AnsiCodePage unicode(65001);
    for (const auto& c : cases) {
        const X path(dir.write("a.csv", c.bytes).c_str()), saved(dir.path("saved.csv").c_str());
        ClsCsv csv;
        EXPECT_TRUE(c.charset ? csv.LoadFile2(path, X(c.charset)) : csv.LoadFile(path));
        EXPECT_TRUE(csv.SaveFile(saved));
        EXPECT_EQ(TempDir::read(saved.getUtf8()), c.unchanged);
        // Saves the same table a second time, so the charset must have outlived the first save.
        EXPECT_TRUE(csv.SetCell(0, 0, X("ü")) && csv.SaveFile(saved));
        EXPECT_EQ(TempDir::read(saved.getUtf8()), c.added);
    }
}

TEST(Csv, LoadsAndSavesFiles) {
    const AnsiCodePage western(1252);
    const TempDir dir;
    // Without a charset, bytes that are valid UTF-8 are read as such although the code page is
    // 1252; the lone \xE4 isn't valid and falls back to the code page. Saving keeps the encoding,
    // and here the marks too, as the text isn't plain ASCII.
    static const struct {
        const char* charset;  // null: LoadFile and SaveFile
        std::string bytes;
        const char* cells;
        std::string saved;
    } cases[] = {
        {nullptr, "\xE4,b\r\n", "\xC3\xA4|b\n", "\xE4,b\r\n"},
        {nullptr, "\xC3\xA4,b", "\xC3\xA4|b\n", "\xC3\xA4,b\r\n"},
        {nullptr, "\xEF\xBB\xBF\xC3\xA4;b", "\xC3\xA4|b\n", "\xEF\xBB\xBF\xC3\xA4;b\r\n"},
        {nullptr, std::string("\xFF\xFE\xE4\0,\0b\0", 8), "\xC3\xA4|b\n",
         std::string("\xFF\xFE\xE4\0,\0b\0\r\0\n\0", 12)},
        {"utf-8", "\xC3\xA4,b", "\xC3\xA4|b\n", "\xC3\xA4,b\r\n"},
        {"windows-1250", "\xE8,b", "\xC4\x8D|b\n", "\xE8,b\r\n"},
    };
    for (const auto& c : cases) {
        const X path(dir.write("a.csv", c.bytes).c_str());
        ClsCsv csv;
        EXPECT_TRUE(c.charset ? csv.LoadFile2(path, X(c.charset)) : csv.LoadFile(path));
        EXPECT_EQ(cellsOf(csv), c.cells);
        EXPECT_TRUE(c.charset ? csv.SaveFile2(path, X(c.charset)) : csv.SaveFile(path));
        EXPECT_TRUE(TempDir::read(path.getUtf8()) == c.saved);
    }
    ClsCsv csv;
    const X saved(dir.write("a.csv", "\xE4,b\r\n").c_str());
    EXPECT_TRUE(csv.LoadFile(saved));
    // This letter isn't in windows-1252, so the whole file changes to UTF-8, including the \xE4
    // that was loaded.
    EXPECT_TRUE(csv.SetCell(0, 1, X("\xD0\x96")));
    EXPECT_TRUE(csv.SaveFile(saved));
    EXPECT_EQ(TempDir::read(saved.getUtf8()), "\xC3\xA4,\xD0\x96\r\n");
    {
        // Here the code page is UTF-8 itself and can't explain the lone \xFC, so the file is taken
        // as windows-1252 and stays so until a letter doesn't fit.
        const AnsiCodePage unicode(65001);
        const X path(dir.write("a.csv", "M\xFCller,Ort\r\n").c_str());
        csv.put_HasColumnNames(true);
        EXPECT_TRUE(csv.LoadFile(path));
        EXPECT_EQ(csv.GetIndex(X("Müller")), 0);
        EXPECT_TRUE(csv.SetCell(0, 0, X("Jürgen")) && csv.SaveFile(path));
        EXPECT_EQ(TempDir::read(path.getUtf8()), "M\xFCller,Ort\r\nJ\xFCrgen\r\n");
        EXPECT_TRUE(csv.SetCell(0, 0, X("Łódź")) && csv.SaveFile(path));
        EXPECT_EQ(TempDir::read(path.getUtf8()), "Müller,Ort\r\nŁódź\r\n");
        XString log;
        csv.get_LastErrorText(log);
        EXPECT_TRUE(log.containsSubstringUtf8("isn't in windows-1252"));
        csv.put_HasColumnNames(false);
    }
    const X western1252(dir.write("a.csv", "Name,Ort\nJ\xF6rg,K\xF6ln").c_str());
    // The bytes aren't valid UTF-8, yet loading succeeds and keeps them as they are.
    EXPECT_TRUE(csv.LoadFile2(western1252, X("utf-8")));
    EXPECT_EQ(cellsOf(csv), "Name|Ort\nJ\xF6rg|K\xF6ln\n");
    csv.put_HasColumnNames(true);
    EXPECT_TRUE(csv.LoadFromString(X("a,b\n1,2")));
    EXPECT_FALSE(csv.LoadFile(X(dir.path("missing").c_str())));
    // A failed load leaves nothing of the table before it: 0 rows, 0 columns and -1 for the name
    // make -1.
    EXPECT_EQ(csv.get_NumRows() + csv.get_NumColumns() + csv.GetIndex(X("b")), -1);
}

}  // namespace

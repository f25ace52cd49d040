/*
 * Holds a table as one loaded text buffer plus a list of rows that point into it, and copies a row
 * out only when it is changed. Loading masks the delimiter, picks one if none was set, splits the
 * text into rows and, if asked, takes the first row as the column names. Cells are read through
 * findCells, which remembers the cell ends of a single row, so a change to that row, to the row
 * numbers or to the syntax has to reset m_foundRow. Deleted rows leave one gap in m_rows, which
 * rowAt steps over. Values are masked on their way in and unmasked on their way out.
 */
#include "objects/csv/_zvGrid.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <new>

#include "core/base/MemoryWatch.h"
#include "core/base/ZelvaneInt.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "objects/csv/Separators.h"

// The highest column that setCell, setColumnName and sortByColumn accept. A cell far to the right
// makes its row grow by a delimiter for each cell before it, so a wild number would cost a lot of
// memory.
static constexpr int kMaxColumn = 1000000;

// ---- Rows ----

bool _zvGrid::reserveRows(unsigned int n) {
    // Growth at least doubles, so adding rows one by one stays cheap: with room for 100, asking
    // for 101 gives 200. The new entries are uninitialized, and the caller fills them before it
    // counts them in m_numRows.
    if (n <= m_rowCapacity) return true;
    // Row numbers are int, so more rows than that could not be addressed.
    if (n > INT32_MAX) return false;
    const size_t capacity = std::max<size_t>(n, m_rowCapacity * size_t(2));
    void* rows = realloc(m_rows, capacity * sizeof(Row));
    // When realloc fails the old block is still valid, so m_rows is replaced only after this
    // check.
    if (!MemoryWatch::noted(rows)) return false;
    m_rows = static_cast<Row*>(rows);
    m_rowCapacity = static_cast<unsigned int>(capacity);
    return true;
}

// Moves the gap so that it starts before the given row, by shifting only the rows between the old
// place and the new one. Deleting neighbouring rows therefore shifts few entries or none.
void _zvGrid::moveGap(int row) {
    Row* const gap = m_rows + m_gapStart;
    if (row < m_gapStart) {
        // These rows move up by m_gapSize into a range that can overlap their own, so they are
        // copied from the last to the first.
        std::copy_backward(m_rows + row, gap, gap + m_gapSize);
    } else {
        std::copy(gap + m_gapSize, m_rows + row + m_gapSize, gap);
    }
    m_gapStart = row;
}

// Pushes the gap behind the last row and forgets it. After that, row i is m_rows[i] again.
void _zvGrid::closeGap() {
    if (m_gapSize != 0) moveGap(m_numRows);
    m_gapStart = m_gapSize = 0;
}

void _zvGrid::dropRows() {
    // The entries in the gap still hold pointers to texts that deleteRow has freed. With the gap
    // behind the rows, the loop meets only texts that are still owned.
    closeGap();
    for (int i = 0; i < m_numRows; ++i) StringBuffer::deleteSb(m_rows[i].changed);
    free(m_rows);
    free(m_cellEnds);
    m_rows = nullptr;
    m_cellEnds = nullptr;
    m_numRows = 0;
    m_rowCapacity = m_cellCapacity = 0;
    m_foundRow = -1;
}

// Empties the table, but keeps the settings: the delimiter, the quote and backslash rules and the
// public flags.
void _zvGrid::clear() {
    dropRows();
    m_text.clear();
    m_columnNames.clear();
    m_columnIndex.hashClear();
}

// The row's text for a change, or null.
StringBuffer* _zvGrid::edit(int i) {
    Row& row = rowAt(i);
    // The first change copies the row out of m_text, and from then on row.length is out of date;
    // lengthOf gives the right size for both kinds of row. The row owns the buffer, so callers
    // must not free it.
    if (!row.changed) row.changed = StringBuffer::createNewSB_exact(textOf(row), row.length);
    // The caller is about to change the text, so the remembered cell ends of this row would no
    // longer fit.
    if (i == m_foundRow) m_foundRow = -1;
    return row.changed;
}

bool _zvGrid::deleteRow(int row) {
    if (!hasRow(row)) return false;
    // The text is freed while rowAt still finds the entry, since the next steps make that entry
    // part of the gap.
    StringBuffer::deleteSb(rowAt(row).changed);
    moveGap(row);
    // The gap now starts right before the deleted row, so growing it by one swallows the entry.
    // With rows 0 to 4, deleting row 2 twice leaves a gap of two at 2, and rowAt(2) is the entry
    // at 4.
    ++m_gapSize;
    --m_numRows;
    // Rows behind the deleted one have new numbers, so the remembered number could mean another
    // row.
    m_foundRow = -1;
    return true;
}

// ---- Loading ----

// Whichever the first line has more of; a semicolon when they are equal, which programs that add columns to such files
// rely on. Answers whether it is the comma.
bool _zvGrid::chooseDelimiter() {
    const char* const text = m_text.getString();
    const unsigned int size = m_text.getSize();
    FieldQuotes reader(m_quotes, m_escapes);
    int commas = 0, semicolons = 0;
    for (unsigned int i = 0; i < size; ++i) {
        const char c = text[i];
        // Each comma and semicolon up to the end of the first line counts, quoted or not. The
        // reader is there to tell a line end inside quotes from the one that ends the line. The
        // line a;b,c;d has two semicolons and one comma, so the semicolon wins.
        commas += c == ',';
        semicolons += c == ';';
        const bool isDelimiter = c == ',' || c == ';';
        if (!reader.mayEnd() || !(isDelimiter || c == '\r' || c == '\n')) {
            reader.read(c);
            continue;
        }
        if (!isDelimiter) break;
        reader.beginField();
    }
    m_delimiter = FieldDelimiter(commas > semicolons ? ',' : ';');
    return commas > semicolons;
}

// Stored text has its delimiter masked, so one byte is enough for the code that looks for
// separators.
CsvSyntax _zvGrid::syntax() const { return {m_delimiter.byte(), m_quotes, m_escapes}; }

bool _zvGrid::splitIntoRows(LogBase& log) {
    const char* text = m_text.getString();
    const unsigned int size = m_text.getSize();
    if (size == 0) return true;
    constexpr unsigned int kNone = UINT32_MAX;
    unsigned int start = 0, lastCr = kNone;
    bool ok = true;
    // Called for each line end outside quotes and once more for the end of the text. For "a\r\nb"
    // it gets 1, 2 and 4 and makes the rows {0, 1} and {3, 1}. A text that ends with a line end
    // gets an empty last row, which loadCsvSb drops.
    auto endRow = [&](size_t position) {
        const auto end = static_cast<unsigned int>(position);
        // Position 0 has to be ruled out, because there end - 1 wraps round to the value of kNone
        // and a leading line feed would be taken for half of a pair.
        if (text[end] == '\n' && end != 0 && lastCr == end - 1) {  // the second half of a line end
            start = end + 1;
            return;
        }
        // Once memory has run out, ok stays false and the remaining line ends are passed over.
        ok = ok && reserveRows(static_cast<unsigned int>(m_numRows) + 1);
        if (ok) m_rows[m_numRows++] = {nullptr, start, end - start};
        start = end + 1;
        if (text[end] == '\r') lastCr = end;
    };
    findSeparators(text, size, text + size, '\r', '\n', syntax(), endRow);
    endRow(size);
    return ok && completeLastRow(log);
}

// The row must still stand in m_text, since its line number comes from counting the line feeds
// between the start of m_text and the row. That is why completeLastRow warns before it calls edit.
void _zvGrid::warnOfOpenQuote(const Row& row, LogBase& log) const {
    StringBuffer warning("The last cell, in a row that begins in line ");
    warning.appendInt64(1 + std::count(m_text.getString(), textOf(row), '\n'));
    warning.append(", begins with a quote that isn't closed, and so it has all that follows.");
    log.LogDataSb("warning", warning);
}

// A quote that nobody closes, or a backslash at the end, would take in whatever comes to stand behind the row.
bool _zvGrid::completeLastRow(LogBase& log) {
    // The call for the end of the text in splitIntoRows has added a row, so there is a last one
    // here.
    const Row& row = m_rows[m_numRows - 1];
    const char* const text = textOf(row);
    FieldQuotes reader(m_quotes, m_escapes);
    for (unsigned int i = 0; i < row.length; ++i) {
        if (text[i] == m_delimiter.byte() && reader.mayEnd())
            reader.beginField();
        else
            reader.read(text[i]);
    }
    if (reader.mayEnd()) return true;
    const bool isQuoted = reader.state() == FieldQuotes::kQuoted;
    if (isQuoted) warnOfOpenQuote(row, log);
    StringBuffer* complete = edit(m_numRows - 1);
    // The loose backslash has to go before the quote is added, or it would escape that quote. A
    // last row of a,"b becomes a,"b" in this way.
    if (complete && reader.isEscaped()) complete->shorten(1);
    return complete && (!isQuoted || complete->appendChar('"'));
}

// An empty row is blank too, as all_of holds for an empty range.
static bool isBlank(const char* text, unsigned int n) {
    return std::all_of(text, text + n, [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; });
}

bool _zvGrid::loadCsvSb(StringBuffer& text, LogBase& log) {
    LogContextExitor context(log, "loadCsvSb");
    // A delimiter that an earlier load chose by itself must not influence this one.
    if (!m_explicitDelimiter) m_delimiter = FieldDelimiter(',');
    log.LogData("delimiter", m_delimiter.text());
    log.LogDataBool("explicitDelimiter", m_explicitDelimiter);

    // Rows are offsets into m_text, so they go before the text is replaced. If loading fails
    // later, the old table is gone.
    dropRows();
    m_text.takeSb(text);
    m_delimiter.mask(m_text);
    // The choice comes before the split, because splitIntoRows reads m_delimiter through syntax().
    const bool isComma = !m_explicitDelimiter && chooseDelimiter();
    if (!splitIntoRows(log)) {
        dropRows();
        return failWith(log, "Out of memory.");
    }
    log.LogDataLong("lineCount", m_numRows);

    const bool hasNames = m_hasColumnNames && m_numRows > 0;
    if (hasNames) {
        m_columnNames.weakClear();
        // The names are copied before deleteRow, which frees the row's text if completeLastRow has
        // given it one of its own. That happens when the names are the only row.
        m_columnNames.appendN(textOf(m_rows[0]), lengthOf(m_rows[0]));
        deleteRow(0);
        closeGap();
        buildColumnIndex();
    }

    const int numLines = m_numRows;
    // Here m_rows is indexed directly although rows are being deleted: each one is the last, so
    // the gap lies behind the rows that remain.
    while (m_numRows > 0 && isBlank(textOf(m_rows[m_numRows - 1]), lengthOf(m_rows[m_numRows - 1])))
        deleteRow(m_numRows - 1);
    if (m_numRows != numLines) log.LogDataLong("numTrailingEmptyRows", numLines - m_numRows);
    log.LogDataLong("numRows", m_numRows);
    if (m_explicitDelimiter) return true;
    // An empty text has nothing to count, and the tie would leave the semicolon in place; the
    // comma is restored instead.
    if (m_numRows == 0 && !hasNames)
        m_delimiter = FieldDelimiter(',');
    else
        log.LogInfo(isComma ? "Auto-choosing comma for delimiter." : "Auto-choosing semicolon for delimiter.");
    return true;
}

// ---- Saving ----

bool _zvGrid::saveToSb(Quoting quoting, StringBuffer& out) {
    // Appends to out, and after a failure out can hold part of the table. The column names go out
    // as they are stored, whatever the quoting.
    closeGap();
    const char* lineEnd = m_crlf ? "\r\n" : "\n";
    if (m_hasColumnNames && !(out.append(m_columnNames) && out.append(lineEnd))) return false;
    uint64_t size = 0;
    // Room for the rows as stored and the longer line end. It is a first estimate, as added quotes
    // take more. The sum has 64 bits so that it can't wrap before it is compared.
    for (int i = 0; i < m_numRows; ++i) size += lengthOf(m_rows[i]) + 2;
    if (size > UINT32_MAX || !out.expectNumBytes(static_cast<unsigned int>(size))) return false;
    for (int i = 0; i < m_numRows; ++i) {
        const bool ok = quoting == kAsStored ? out.appendN(textOf(m_rows[i]), lengthOf(m_rows[i]))
                                             : appendQuotedRow(i, quoting == kAllCells, out);
        if (!ok || !out.append(lineEnd)) return false;
    }
    m_delimiter.unmask(out);
    return true;
}

// Builds the row anew from the values that getCell gives, so m_autoTrim also affects what is
// written. Since getCell unmasks and resolves quotes and backslashes, all of that has to be put
// back here.
bool _zvGrid::appendQuotedRow(int row, bool quoteAll, StringBuffer& out) {
    const int numCells = numColumns(row);
    const char special[] = {m_delimiter.byte(), '"', '\r', '\n', 0};
    StringBuffer value;
    for (int col = 0; col < numCells; ++col) {
        if (!getCell(row, col, value)) return false;
        m_delimiter.mask(value);
        if (m_escapes) value.replaceAllOccurances("\\", "\\\\");
        // A single empty cell is quoted, as the line would otherwise be blank and be read back as
        // a row without cells.
        const bool quote = quoteAll || value.containsAnyOf(special) || (numCells == 1 && value.getSize() == 0);
        // This can run for unquoted values too, because a value with a quote in it has just been
        // marked for quoting. The value 5" pipe is written as "5"" pipe".
        value.replaceAllOccurances("\"", "\"\"");
        if (col > 0 && !out.appendChar(m_delimiter.byte())) return false;
        const bool ok = quote ? out.append3("\"", value.getString(), "\"") : out.append(value);
        if (!ok) return false;
    }
    return true;
}

// ---- Cells ----

void _zvGrid::setEnableQuotes(bool on) {
    m_quotes = on;
    // What separates two cells depends on this setting, so the remembered ends may be wrong now.
    m_foundRow = -1;
}

void _zvGrid::setEscapeBackslash(bool on) {
    m_escapes = on;
    m_foundRow = -1;
}

// Fills m_cellEnds with the offset, from the start of the row, at which each cell ends. The row
// a,bc, gives 1, 4 and 5: three cells, the last one empty. An empty row has no cells.
bool _zvGrid::findCells(int i) {
    if (i == m_foundRow) return true;
    // Reset before any work, so that a failure can't leave a row number beside half-filled ends.
    m_foundRow = -1;
    const Row& row = rowAt(i);
    const char* text = textOf(row);
    const unsigned int length = lengthOf(row);
    // The end of the whole buffer, not of the row: appendPlainCell may read past a cell as long as
    // it stays within this.
    const char* end = row.changed ? text + length : m_text.getString() + m_text.getSize();
    unsigned int n = 0;
    bool ok = true;
    auto endCell = [&](size_t position) {
        if (n == m_cellCapacity) {
            const size_t capacity = std::max<size_t>(64, m_cellCapacity * size_t(2));
            // After one failure realloc isn't tried again, and the remaining cells of the row are
            // skipped.
            void* ends = ok ? realloc(m_cellEnds, capacity * sizeof *m_cellEnds) : nullptr;
            ok = ends != nullptr;
            if (!ok) return;
            m_cellEnds = static_cast<unsigned int*>(ends);
            m_cellCapacity = static_cast<unsigned int>(capacity);
        }
        m_cellEnds[n++] = static_cast<unsigned int>(position);
    };
    m_foundSpecial = findSeparators(text, length, end, m_delimiter.byte(), m_delimiter.byte(), syntax(), endCell);
    if (length != 0) endCell(length);
    if (!ok) return false;
    m_numCells = n;
    m_foundText = text;
    m_foundEnd = end;
    m_foundRow = i;
    return true;
}

int _zvGrid::numColumns(int row) { return hasRow(row) && findCells(row) ? static_cast<int>(m_numCells) : 0; }

// Most cells are short: a copy of a fixed size is much quicker.
inline bool _zvGrid::appendPlainCell(const char* cell, unsigned int length, StringBuffer& out) const {
    constexpr unsigned int kShort = 16;
    // Near the end of the buffer fewer than 16 bytes may be left to read, so such cells take the
    // exact copy.
    if (length > kShort || m_foundEnd - cell < kShort) return out.appendN(cell, length);
    char* to = out.getAppendPtr(kShort);
    if (!to) return false;
    memcpy(to, cell, kShort);
    // Only the cell's own bytes count. For a cell of 5 bytes, 16 are copied and the size grows by
    // 5.
    out.addToSize(length);
    return true;
}

bool _zvGrid::appendSpecialCell(const char* cell, unsigned int length, StringBuffer& out) const {
    // Either 0 or 1, the number of bytes to strip at each end. The test for two bytes keeps a lone
    // quote from being taken for both the opening and the closing one.
    const unsigned int quotes = length >= 2 && cell[0] == '"' && cell[length - 1] == '"';
    // A backslash, or a quote inside the cell, needs the full reading. Otherwise "ab" is simply
    // the two bytes between its quotes.
    if (m_escapes || hasQuote(cell + quotes, length - 2 * quotes, m_foundEnd)) {
        return out.appendFieldValue(cell, length, {m_quotes, m_escapes});
    }
    return appendPlainCell(cell + quotes, length - 2 * quotes, out);
}

bool _zvGrid::getCell(int row, int col, StringBuffer& out) {
    out.weakClear();
    // hasRow has to come first: row -1 would equal an m_foundRow of -1 and pass for a row whose
    // cells are known.
    if (!hasRow(row) || col < 0 || (row != m_foundRow && !findCells(row))) return false;
    if (static_cast<unsigned int>(col) >= m_numCells) return true;
    // A cell starts one byte behind the end of the previous one. In a,bc the ends are 1 and 4, so
    // cell 1 starts at 2 and has 2 bytes.
    const unsigned int start = col == 0 ? 0 : m_cellEnds[col - 1] + 1;
    const char* cell = m_foundText + start;
    const unsigned int length = m_cellEnds[col] - start;
    const bool ok = m_foundSpecial ? appendSpecialCell(cell, length, out) : appendPlainCell(cell, length, out);
    m_delimiter.unmask(out);
    if (m_autoTrim) out.trim2();
    return ok;
}

// False when only quotes could protect what would end the cell, and they are off.
bool _zvGrid::prepareCell(const StringBuffer& value, StringBuffer& out, LogBase& log) const {
    const char special[] = {m_delimiter.byte(), '\r', '\n', '"', 0};
    out.setString(value);
    m_delimiter.mask(out);
    // Backslashes are doubled whether or not the cell gets quotes, since they are read as escapes
    // in both cases.
    if (m_escapes) out.replaceAllOccurances("\\", "\\\\");
    if (!out.containsAnyOf(special)) return true;
    if (!m_quotes) {
        const char separators[] = {m_delimiter.byte(), '\r', '\n', 0};
        // With quotes off, a quote is a byte like any other, so a value such as 5" goes in
        // unchanged.
        if (!out.containsAnyOf(separators)) return true;
        return failWith(log, "A cell with a delimiter or line end needs quotes, and EnableQuotes is off.");
    }
    out.replaceAllOccurances("\"", "\"\"");
    return out.prepend("\"") && out.appendChar('"');
}

// The only one of its row, which would be a blank line without quotes.
static constexpr char kEmptyCell[] = "\"\"";

bool _zvGrid::setCell(int row, int col, const StringBuffer& value, LogBase& log) {
    StringBuffer cell;
    if (row < 0 || col < 0 || col > kMaxColumn) return failWith(log, "No table has a cell at that place.");
    // Done before rows are added, so a value that can't be stored leaves the table as it was.
    if (!prepareCell(value, cell, log)) return false;
    // New rows are written at m_rows[m_numRows], which is behind the last row only when there is
    // no gap.
    if (row >= m_numRows) closeGap();
    // The sum is unsigned, so the largest int gives 2147483648, which reserveRows refuses.
    if (!reserveRows(static_cast<unsigned int>(row) + 1)) return false;
    while (m_numRows <= row) m_rows[m_numRows++] = {nullptr, 0, 0};
    StringBuffer* text = edit(row);
    if (!text) return false;
    // The two quotes only kept a one-cell row from being blank. With a second cell, the delimiter
    // does that.
    if (col > 0 && text->equals(kEmptyCell)) text->clear();
    const bool isBlank = col == 0 && cell.getSize() == 0 && text->getSize() == 0;
    if (isBlank && m_quotes && getNumColumnNames() <= 1) return text->append(kEmptyCell);
    // Clearing the only cell can leave nothing of the line. With quotes on, the row then gets a
    // quoted empty cell, so it still counts as having one.
    return text->setNthDelimited(static_cast<unsigned int>(col), m_delimiter.byte(), m_quotes, m_escapes, cell) &&
           (text->getSize() > 0 || !m_quotes || text->append(kEmptyCell));
}

// ---- Columns ----

bool _zvGrid::insertColumn(int col) {
    if (col < 0) return false;
    closeGap();
    const auto n = static_cast<unsigned int>(col);
    if (m_hasColumnNames) {
        m_columnNames.insertNthDelimited(n, m_delimiter.byte(), m_quotes, m_escapes);
        // Columns behind the new one have moved, so the index is built again.
        buildColumnIndex();
    }
    for (int i = 0; i < m_numRows; ++i) {
        // A blank line has no cells and stays blank.
        if (lengthOf(m_rows[i]) == 0) continue;
        StringBuffer* row = edit(i);
        if (!row || !row->insertNthDelimited(n, m_delimiter.byte(), m_quotes, m_escapes)) return false;
    }
    return true;
}

// There is no need to close the gap, as findCells and edit both go through rowAt. After a failure,
// the rows before the failing one have already lost the column.
bool _zvGrid::deleteColumn(int col) {
    if (col < 0) return false;
    const auto n = static_cast<unsigned int>(col);
    if (m_hasColumnNames) {
        m_columnNames.removeNthDelimited(n, m_delimiter.byte(), m_quotes, m_escapes);
        buildColumnIndex();
    }
    for (int i = 0; i < m_numRows; ++i) {
        if (!findCells(i)) return false;
        // Rows that end before this column stay untouched, and so need no copy of their own.
        if (m_numCells <= n) continue;
        StringBuffer* row = edit(i);
        if (!row || !row->removeNthDelimited(n, m_delimiter.byte(), m_quotes, m_escapes)) return false;
    }
    return true;
}

void _zvGrid::setDelimiter(const FieldDelimiter& delimiter) {
    if (delimiter.byte() == 0) return;
    closeGap();
    // Set even when the delimiter stays the same, because from now on loading must not choose one
    // by itself.
    m_explicitDelimiter = true;
    if (!strcmp(delimiter.text(), m_delimiter.text())) return;
    auto rewrite = [&](StringBuffer& line) {
        constexpr char kBetween = 0x1F;
        // The separators first become a byte that is neither delimiter. Old delimiters that are
        // left then belong to cells and can be unmasked, and new ones in cells can be masked,
        // without being mixed up with separators.
        line.changeDelimiter(m_delimiter.byte(), kBetween, m_quotes, m_escapes);
        m_delimiter.unmask(line);
        delimiter.mask(line);
        line.changeDelimiter(kBetween, delimiter.byte(), m_quotes, m_escapes);
    };
    rewrite(m_columnNames);
    const bool inPlace = m_delimiter.isPlain() && delimiter.isPlain();
    for (int i = 0; i < m_numRows; ++i) {
        const Row& row = m_rows[i];
        if (lengthOf(row) == 0) continue;
        // A row that already has the new delimiter in a cell must be rewritten, or that cell would
        // fall apart. From semicolon to comma, a;b is changed in place, while a;b,c is rewritten.
        if (!inPlace || memchr(textOf(row), delimiter.byte(), lengthOf(row))) {
            if (StringBuffer* text = edit(i)) rewrite(*text);
        } else if (findCells(i)) {
            char* text = row.changed ? row.changed->pCharAt(0) : m_text.pCharAt(row.start);
            // The last entry is the end of the row and not a delimiter, so it is left out.
            for (unsigned int cell = 0; cell + 1 < m_numCells; ++cell) text[m_cellEnds[cell]] = delimiter.byte();
        }
    }
    // Only now, because rewrite and findCells need the old delimiter for each row.
    m_delimiter = delimiter;
    m_foundRow = -1;
}

// ---- Column names ----

int _zvGrid::getNumColumnNames() const {
    return static_cast<int>(m_columnNames.countColumns(m_delimiter.byte(), m_quotes, m_escapes));
}

// Gives the name untrimmed, while buildColumnIndex enters names trimmed.
void _zvGrid::getColumnName(int col, StringBuffer& out) const {
    out.weakClear();
    if (col < 0) return;
    m_columnNames.getNthDelimited(static_cast<unsigned int>(col), m_delimiter.byte(), m_quotes, m_escapes, out);
    m_delimiter.unmask(out);
}

// The index owns the number once it is inserted; otherwise it is freed here.
bool _zvGrid::enterColumnName(const StringBuffer& name, int col) {
    ZelvaneInt* number = ZelvaneInt::createNewObject2(col);
    if (number && m_columnIndex.hashInsertSb(name, number)) return true;
    delete number;
    return false;
}

// Of columns with the same name, the last counts.
void _zvGrid::buildColumnIndex() {
    // Has to run after each change to m_columnNames, since indexOfColumnName looks only at this
    // index. An empty line enters no name.
    m_columnIndex.hashClear();
    const char* line = m_columnNames.getString();
    const unsigned int length = m_columnNames.getSize();
    StringBuffer name;
    unsigned int start = 0;
    int col = 0;
    auto enter = [&](size_t position) {
        const auto end = static_cast<unsigned int>(position);
        name.weakClear();
        name.appendFieldValue(line + start, end - start, {m_quotes, m_escapes});
        m_delimiter.unmask(name);
        name.trim2();
        enterColumnName(name, col++);
        start = end + 1;
    };
    findSeparators(line, length, line + length, m_delimiter.byte(), m_delimiter.byte(), syntax(), enter);
    if (length != 0) enter(length);
}

bool _zvGrid::setColumnName(int col, const StringBuffer& name, LogBase& log) {
    StringBuffer cell;
    if (col < 0 || col > kMaxColumn) return failWith(log, "No table has a column at that place.");
    if (!prepareCell(name, cell, log)) return false;
    const auto n = static_cast<unsigned int>(col);
    if (!m_columnNames.setNthDelimited(n, m_delimiter.byte(), m_quotes, m_escapes, cell)) return false;
    m_hasColumnNames = true;
    buildColumnIndex();
    // With the names a and b, renaming column 0 to b leads to 0, although the rebuild has just
    // entered 1. The next rebuild lets the last column count again.
    return enterColumnName(name, col);  // also when another column has the name
}

int _zvGrid::indexOfColumnName(const StringBuffer& name) const {
    const auto* number = static_cast<const ZelvaneInt*>(m_columnIndex.hashLookupSb(name));
    return number ? number->m_value : -1;
}

// ---- Matching and sorting ----

bool _zvGrid::rowMatches(int row, const char* pattern, bool caseSensitive) {
    if (!hasRow(row)) return false;
    StringBuffer text;
    // The match works on an unmasked copy, so a pattern can contain the delimiter as the user
    // knows it. Quotes in the row are part of the text.
    text.appendN(textOf(rowAt(row)), lengthOf(rowAt(row)));
    m_delimiter.unmask(text);
    return wildcardMatch(text.getString(), pattern, caseSensitive);
}

// Sorts keys rather than rows, and moves the rows only when all values are collected, so a failure
// leaves the order as it was. Missing cells count as empty.
bool _zvGrid::sortByColumn(int col, bool ascending, bool caseSensitive) {
    if (col < 0 || col > kMaxColumn) return false;
    closeGap();
    struct Key {
        // An offset rather than a pointer, because the buffer can move while it grows. The values
        // pear and fig start at 0 and 5.
        size_t value;  // its place among the values, each of which ends with a zero byte
        int row;
    };
    const auto n = static_cast<size_t>(m_numRows);
    std::unique_ptr<Key[]> keys(new (std::nothrow) Key[n]);
    std::unique_ptr<Row[]> sorted(new (std::nothrow) Row[n]);
    DataBuffer values;
    StringBuffer value;
    if (!keys || !sorted) return false;
    for (int i = 0; i < m_numRows; ++i) {
        keys[i] = {values.getSize(), i};
        if (!getCell(i, col, value) || !values.append(value.getString(), value.getSize() + 1)) return false;
    }

    const char* texts = reinterpret_cast<const char*>(values.getData2());
    const auto compare = caseSensitive ? zvStrCmp : zvTextICmp;
    std::sort(keys.get(), keys.get() + n, [=](const Key& a, const Key& b) {
        const int order = compare(texts + a.value, texts + b.value);
        // std::sort doesn't keep the order of equal elements, so the old row number decides
        // between them, in both directions.
        return order == 0 ? a.row < b.row : (order < 0) == ascending;
    });
    for (size_t i = 0; i < n; ++i) sorted[i] = m_rows[keys[i].row];
    // Each entry moves together with its pointer to a changed text, so ownership stays with one
    // row.
    std::copy(sorted.get(), sorted.get() + n, m_rows);
    m_foundRow = -1;
    return true;
}

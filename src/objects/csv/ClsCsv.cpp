/*
 * Puts a locked, logging interface around m_grid, which holds the table and does the parsing,
 * sorting and writing. Property accessors take the lock themselves, while the other public methods
 * begin with a MethodCall and report failures through m_log. Methods that take a column name turn
 * it into an index with columnOf() and go on as their counterparts by index do. Loading a file
 * also records its code page and whether it had a mark or was plain ASCII; SaveFile() reads these
 * through toBytes() to write the same charset again.
 */
#include "objects/csv/ClsCsv.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/buffers/DataBuffer.h"
#include "core/files/FileSys.h"
#include "core/strings/FileText.h"
#include "core/strings/XString.h"
#include "core/text/_zvUtf.h"
#include "core/text/AnsiText.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"

// Null when memory is short, instead of an exception, so the caller has to test it.
ClsCsv* ClsCsv::createNewCls() { return new (std::nothrow) ClsCsv; }

// ---- Properties ----

bool ClsCsv::get_AutoTrim() const {
    CritSecExitor lock(this);
    return m_grid.m_autoTrim;
}

void ClsCsv::put_AutoTrim(bool trim) {
    CritSecExitor lock(this);
    // Only the flag changes here; no cell that is already in the table is touched.
    m_grid.m_autoTrim = trim;
}

bool ClsCsv::get_Crlf() const {
    CritSecExitor lock(this);
    return m_grid.m_crlf;
}

void ClsCsv::put_Crlf(bool crlf) {
    CritSecExitor lock(this);
    m_grid.m_crlf = crlf;
}

bool ClsCsv::get_EnableQuotes() const {
    CritSecExitor lock(this);
    return m_grid.enableQuotes();
}

void ClsCsv::put_EnableQuotes(bool on) {
    CritSecExitor lock(this);
    m_grid.setEnableQuotes(on);
    // Noted even if the value is the same as before: from now on a choice of "|" as delimiter
    // leaves quotes alone.
    m_quotesWereSet = true;
}

bool ClsCsv::get_EscapeBackslash() const {
    CritSecExitor lock(this);
    return m_grid.escapeBackslash();
}

void ClsCsv::put_EscapeBackslash(bool on) {
    CritSecExitor lock(this);
    m_grid.setEscapeBackslash(on);
}

bool ClsCsv::get_HasColumnNames() const {
    CritSecExitor lock(this);
    return m_grid.m_hasColumnNames;
}

void ClsCsv::put_HasColumnNames(bool has) {
    CritSecExitor lock(this);
    // Doesn't turn a first row that is already loaded into names, or names into a row.
    m_grid.m_hasColumnNames = has;
}

void ClsCsv::get_Delimiter(XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(m_grid.getDelimiter());
}

void ClsCsv::put_Delimiter(const XString& delimiter) {
    CritSecExitor lock(this);
    m_grid.setDelimiter(FieldDelimiter(delimiter));
    // Asks the grid what it made of the delimiter rather than looking at the argument. Setting
    // EnableQuotes first and the delimiter second keeps quotes on; in the other order they go off
    // and then on again.
    if (*m_grid.getDelimiter() == '|' && !m_quotesWereSet) m_grid.setEnableQuotes(false);
}

int ClsCsv::get_NumRows() const {
    CritSecExitor lock(this);
    return m_grid.numRows();
}

int ClsCsv::get_NumColumns() const {
    CritSecExitor lock(this);
    // With the flag set but no names there, the count falls back to that of row 0.
    const int named = m_grid.m_hasColumnNames ? m_grid.getNumColumnNames() : 0;
    return named > 0 ? named : m_grid.numColumns(0);
}

// ---- Cells ----

static constexpr char kNoCell[] = "There is no such cell.";

bool ClsCsv::GetCell(int row, int col, XString& out) {
    MethodCall call(*this, "GetCell");
    return m_grid.getCell(row, col, out.getUtf8Sb_rw()) || failWith(m_log, kNoCell);
}

bool ClsCsv::SetCell(int row, int col, const XString& value) {
    MethodCall call(*this, "SetCell");
    return m_grid.setCell(row, col, value.getUtf8Sb(), m_log);
}

bool ClsCsv::columnOf(const XString& name, int& col) {
    col = m_grid.indexOfColumnName(name.getUtf8Sb());
    // Nothing is logged for a column that exists. For an unknown one both messages are wanted, so
    // the chain counts on notFound() giving false; a true would pass off col = -1 as found.
    return col >= 0 || notFound(m_log, "column", name.getUtf8()) || failWith(m_log, "Column not found.");
}

bool ClsCsv::GetCellByName(int row, const XString& columnName, XString& out) {
    MethodCall call(*this, "GetCellByName");
    int col = 0;
    const bool known = columnOf(columnName, col);  // the name may be in the output's string
    out.weakClear();
    // An unknown column has been logged by columnOf() already, so kNoCell is logged only where the
    // grid fails to read the cell.
    const bool ok = known && (m_grid.getCell(row, col, out.getUtf8Sb_rw()) || failWith(m_log, kNoCell));
    logSuccessFailure(ok);
    return ok;
}

bool ClsCsv::SetCellByName(int row, const XString& columnName, const XString& value) {
    MethodCall call(*this, "SetCellByName");
    int col = 0;
    // A name has to exist already: an unknown one stops here, before the grid is changed, whereas
    // a missing row is left to setCell().
    return columnOf(columnName, col) && m_grid.setCell(row, col, value.getUtf8Sb(), m_log);
}

// ---- Rows and columns ----

bool ClsCsv::GetColumnName(int col, XString& out) {
    MethodCall call(*this, "GetColumnName");
    // Emptied first, so that no old text remains if the grid has no name to give. The result is no
    // sign of whether the column exists.
    out.weakClear();
    m_grid.getColumnName(col, out.getUtf8Sb_rw());
    return true;
}

bool ClsCsv::SetColumnName(int col, const XString& name) {
    MethodCall call(*this, "SetColumnName");
    return m_grid.setColumnName(col, name.getUtf8Sb(), m_log);
}

int ClsCsv::GetIndex(const XString& columnName) {
    MethodCall call(*this, "GetIndex");
    // Bypasses columnOf() because a missing column is an answer here, not a failure to log.
    return m_grid.indexOfColumnName(columnName.getUtf8Sb());
}

int ClsCsv::GetNumCols(int row) {
    MethodCall call(*this, "GetNumCols");
    return m_grid.numColumns(row);
}

bool ClsCsv::DeleteRow(int row) {
    MethodCall call(*this, "DeleteRow");
    return m_grid.deleteRow(row) || notFoundAt(m_log, "row", row);
}

bool ClsCsv::InsertColumn(int col) {
    MethodCall call(*this, "InsertColumn");
    // Only negative places are refused here; how far to the right a column may go is up to the
    // grid.
    return col >= 0 ? m_grid.insertColumn(col) : failWith(m_log, "No table has a column at that place.");
}

bool ClsCsv::DeleteColumn(int col) {
    MethodCall call(*this, "DeleteColumn");
    return m_grid.deleteColumn(col) || notFoundAt(m_log, "column", col);
}

bool ClsCsv::DeleteColumnByName(const XString& columnName) {
    MethodCall call(*this, "DeleteColumnByName");
    m_log.LogDataX("columnName", columnName);
    int col = 0;
    bool ok = columnOf(columnName, col);
    if (ok) {
        m_log.LogDataLong("columnIndex", col);
        ok = m_grid.deleteColumn(col);
    }
    return call.ends(ok);
}

bool ClsCsv::RowMatches(int row, const XString& pattern, bool caseSensitive) {
    MethodCall call(*this, "RowMatches");
    return m_grid.rowMatches(row, pattern.getUtf8(), caseSensitive);
}

bool ClsCsv::sortByColumn(int col, bool ascending, bool caseSensitive) {
    // Shared by both public sorts, so a bad index gets the same message whether it came from a
    // name or from the caller.
    const bool ok = m_grid.sortByColumn(col, ascending, caseSensitive);
    if (!ok) m_log.LogError("Invalid column index.");
    return ok;
}

bool ClsCsv::SortByColumn(const XString& columnName, bool ascending, bool caseSensitive) {
    MethodCall call(*this, "SortByColumn");
    m_log.LogDataX("columnName", columnName);
    m_log.LogDataBool("bAscending", ascending);
    m_log.LogDataBool("bCaseSensitive", caseSensitive);
    int col = 0;
    bool ok = columnOf(columnName, col);
    if (ok) {
        m_log.LogDataLong("columnIndex", col);
        ok = sortByColumn(col, ascending, caseSensitive);
    }
    return call.ends(ok);
}

bool ClsCsv::SortByColumnIndex(int col, bool ascending, bool caseSensitive) {
    MethodCall call(*this, "SortByColumnIndex");
    m_log.LogDataLong("index", col);
    m_log.LogDataBool("bAscending", ascending);
    m_log.LogDataBool("bCaseSensitive", caseSensitive);
    return call.ends(sortByColumn(col, ascending, caseSensitive));
}

// ---- Text and files ----

bool ClsCsv::LoadFromString(const XString& text) {
    MethodCall call(*this, "LoadFromString");
    if (m_log.m_verboseLogging) m_log.LogDataSize("csvIn", text.getSizeUtf8());
    m_grid.clear();
    // Forgets the charset of a file loaded before, so that SaveFile() doesn't write this text in
    // it. The two flags may keep old values, as toBytes() looks at them only when the code page
    // isn't 0.
    m_codePage = 0;
    StringBuffer copy;
    // loadCsvSb() gets a buffer it may change, and the caller's text is const, hence the copy.
    return call.ends(copy.setString(text.getUtf8Sb()) && m_grid.loadCsvSb(copy, m_log));
}

// Without a charset, the bytes tell it.
bool ClsCsv::loadFile(const XString& path, const XString* charset) {
    // Cleared before anything can fail, so that no early return leaves the previous table or its
    // code page behind.
    m_grid.clear();
    m_codePage = 0;
    DataBuffer bytes;
    if (!bytes.loadFileX(path, m_log)) return false;
    XString text;
    const int named = charset ? XString::charsetToCodePage(*charset) : 0;
    // The charset given is passed along to the detection; 0 stands for none, be it absent or
    // empty.
    const int detected = bytes.detectObviousCodePage(charset && charset->isEmpty() ? 0 : named);
    int codePage = detected;
    // A detected page goes before all else. Failing that, a charset that was given decides, and
    // only without one are the bytes judged as UTF-8 or ANSI.
    if (detected <= 0) codePage = charset ? named : ansiCodePageOfFile(bytes);
    if (!text.setFromDb_cp(codePage, bytes, &m_log)) {
        m_log.LogError(detected > 0 ? "Failed to convert from detected code page." : "Failed to convert from charset.");
        if (detected <= 0 && charset) m_log.LogDataX("charset", *charset);
        return false;
    }
    // Both flags are taken before the grid gets the text, which it may change.
    m_wasAscii = text.is7bit();
    m_hasMark = _zvUtf::markAt(bytes.getData2(), bytes.getSize()) != nullptr;
    // A plain ASCII file from LoadFile(), without a mark, leaves 0 here, since its bytes fit many
    // charsets. The same file loaded as utf-8 keeps that page, so that letters added later are
    // saved in it.
    if (!m_wasAscii || detected > 0 || (charset && named != kUsAscii)) m_codePage = codePage;
    return m_grid.loadCsvSb(text.getUtf8Sb_rw(), m_log);
}

bool ClsCsv::LoadFile(const XString& path) {
    MethodCall call(*this, "LoadFile");
    return call.ends(loadFile(path, nullptr));
}

bool ClsCsv::LoadFile2(const XString& path, const XString& charset) {
    MethodCall call(*this, "LoadFile2");
    return call.ends(loadFile(path, &charset));
}

bool ClsCsv::save(XString& out) {
    _zvGrid::Quoting quoting = _zvGrid::kAsStored;
    if (m_log.hasOption("QuotedCells")) quoting = _zvGrid::kAllCells;
    // Comes second, so UnquotedCells wins when both options are set.
    if (m_log.hasOption("UnquotedCells")) quoting = _zvGrid::kWhereNeeded;
    StringBuffer text;
    return m_grid.saveToSb(quoting, text) && out.takeFromUtf8Sb(text);
}

bool ClsCsv::_toString(XString& out) const {
    CritSecExitor lock(this);
    StringBuffer text;
    // Ignores the options that save() obeys, and writes the cells as they are stored.
    return m_grid.saveToSb(_zvGrid::kAsStored, text) && out.takeFromUtf8Sb(text);
}

bool ClsCsv::SaveToString(XString& out) {
    MethodCall call(*this, "SaveToString");
    return call.ends(save(out));
}

// Mostly for the file that was loaded, which a charset that lacks a letter mustn't cost.
bool ClsCsv::toBytes(const XString& text, DataBuffer& out) const {
    // The test for 0 has to come first: after a load that failed or one from a string, m_wasAscii
    // and m_hasMark may still describe an earlier file.
    if (m_codePage == 0 || (m_wasAscii && text.is7bit())) return toAnsi(text.getUtf8Sb(), out);
    if (m_hasMark) return text.getConvertedWithPreamble_cp(m_codePage, out);  // of Unicode, which has them all
    // Say a Windows-1252 file got a Cyrillic letter: this fails, and the whole text goes out in
    // UTF-8 with a warning. m_codePage stays, so the next save tries 1252 again and succeeds once
    // the letter is gone.
    if (text.getConverted_cp(m_codePage, out)) return true;
    StringBuffer warning("The file is saved in UTF-8, since it has a character that isn't in ");
    warning.append(CharsetNaming::nameOf(m_codePage));
    m_log.LogDataSb("warning", warning);
    // Drops what the failed conversion may have left in front of the UTF-8 text.
    out.clear();
    return text.getConverted_cp(kUtf8, out);
}

bool ClsCsv::SaveFile(const XString& path) {
    MethodCall call(*this, "SaveFile");
    XString text;
    DataBuffer bytes;
    // The file is written last, once all its bytes are ready, so a failed conversion leaves an
    // existing file as it was.
    return call.ends(save(text) && toBytes(text, bytes) &&
                     FileSys::writeFileX(path, bytes.getData2(), bytes.getSize(), &m_log));
}

bool ClsCsv::SaveFile2(const XString& path, const XString& charset) {
    MethodCall call(*this, "SaveFile2");
    XString text;
    DataBuffer bytes;
    // The charset given counts for this call alone; what loadFile() recorded is neither used nor
    // changed, and a later SaveFile() still goes by it.
    return call.ends(save(text) && textForFile(text, charset.getUtf8(), false, bytes, &m_log) &&
                     FileSys::writeFileX(path, bytes.getData2(), bytes.getSize(), &m_log));
}

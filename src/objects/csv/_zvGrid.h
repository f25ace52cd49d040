#pragma once

#include "core/containers/_zvHashMap.h"
#include "core/strings/parse/FieldDelimiter.h"

class LogBase;
struct CsvSyntax;

// The table behind ClsCsv: rows of delimited text and, before them, a line of column names.
//
// A row stays the text that it was loaded as. Its cells are found when they are read, and replaced in the text when
// they are written, so that a table is saved as it was loaded but for what has changed. The places of the cells of the
// last row read are remembered: who reads a table row by row goes through the text once.
//
// Rows and columns count from 0. Without a lock. Results of type bool are also false when memory is short.
class _zvGrid {
  public:
    enum Quoting {
        kAsStored,
        kAllCells,
        kWhereNeeded,
    };

    _zvGrid() = default;
    ~_zvGrid() { dropRows(); }
    _zvGrid(const _zvGrid&) = delete;
    _zvGrid& operator=(const _zvGrid&) = delete;

    bool m_autoTrim = false;  // of the values that are read
    bool m_crlf = true;
    bool m_hasColumnNames = false;

    // What quotes and backslashes mean in the rows, which stay as they are.
    bool enableQuotes() const { return m_quotes; }
    bool escapeBackslash() const { return m_escapes; }
    void setEnableQuotes(bool on);
    void setEscapeBackslash(bool on);

    // Rewrites the rows. Until it is called, loading chooses between comma and semicolon.
    void setDelimiter(const FieldDelimiter& delimiter);
    const char* getDelimiter() const { return m_delimiter.text(); }

    // Takes the UTF-8 text over, which is empty then, and replaces the rows by its records.
    bool loadCsvSb(StringBuffer& text, LogBase& log);
    // Appends the table as UTF-8 text.
    bool saveToSb(Quoting quoting, StringBuffer& out);
    void clear();

    int numRows() const { return m_numRows; }
    int numColumns(int row);  // 0 when there is no such row
    int getNumColumnNames() const;

    // Replaces out. False when there is no such row; a cell beyond its end is empty.
    bool getCell(int row, int col, StringBuffer& out);
    // Adds rows and cells up to that place.
    bool setCell(int row, int col, const StringBuffer& value, LogBase& log);
    bool deleteRow(int row);
    bool insertColumn(int col);
    bool deleteColumn(int col);

    void getColumnName(int col, StringBuffer& out) const;  // replaces out
    bool setColumnName(int col, const StringBuffer& name, LogBase& log);
    int indexOfColumnName(const StringBuffer& name) const;  // -1 when there is none

    // Of the row's text as it is stored; "*" is the wildcard.
    bool rowMatches(int row, const char* pattern, bool caseSensitive);
    // As text. Rows with equal cells keep their order.
    bool sortByColumn(int col, bool ascending, bool caseSensitive);

  private:
    struct Row {
        StringBuffer* changed;  // owned; null while the row stands in m_text
        unsigned int start;
        unsigned int length;
    };

    bool hasRow(int row) const { return row >= 0 && row < m_numRows; }
    const char* textOf(const Row& row) const {
        return row.changed ? row.changed->getString() : m_text.getString() + row.start;
    }
    unsigned int lengthOf(const Row& row) const { return row.changed ? row.changed->getSize() : row.length; }
    // Rows are deleted one after another, so a gap stays where the last one was. Whoever walks through m_rows, or adds
    // to them, closes it first.
    Row& rowAt(int row) { return m_rows[row < m_gapStart ? row : row + m_gapSize]; }
    void moveGap(int row);
    void closeGap();
    bool reserveRows(unsigned int n);
    CsvSyntax syntax() const;
    bool splitIntoRows(LogBase& log);
    bool completeLastRow(LogBase& log);
    void warnOfOpenQuote(const Row& row, LogBase& log) const;
    void dropRows();
    StringBuffer* edit(int row);
    bool findCells(int row);
    bool appendPlainCell(const char* cell, unsigned int length, StringBuffer& out) const;
    bool appendSpecialCell(const char* cell, unsigned int length, StringBuffer& out) const;

    bool chooseDelimiter();
    bool appendQuotedRow(int row, bool quoteAll, StringBuffer& out);
    bool prepareCell(const StringBuffer& value, StringBuffer& out, LogBase& log) const;
    bool enterColumnName(const StringBuffer& name, int col);
    void buildColumnIndex();

    StringBuffer m_text;  // as loaded
    Row* m_rows = nullptr;
    int m_numRows = 0;  // without the gap
    unsigned int m_rowCapacity = 0;
    int m_gapStart = 0;
    int m_gapSize = 0;

    StringBuffer m_columnNames;
    _zvHashMap m_columnIndex;  // name to ZelvaneInt

    FieldDelimiter m_delimiter{','};  // masked in all that is stored
    bool m_explicitDelimiter = false;
    bool m_quotes = true;
    bool m_escapes = false;

    // The row whose cells are known, or -1, and where each of them ends.
    int m_foundRow = -1;
    bool m_foundSpecial = false;  // quotes or backslashes are among them
    const char* m_foundText = nullptr;
    const char* m_foundEnd = nullptr;  // of the text that the row is part of
    unsigned int m_numCells = 0;
    unsigned int* m_cellEnds = nullptr;
    unsigned int m_cellCapacity = 0;
};

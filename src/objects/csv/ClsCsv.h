#pragma once

#include "core/base/ClsBase.h"
#include "objects/csv/_zvGrid.h"

// A table of CSV text: loaded, read and changed cell by cell, and saved.
//
// Rows and columns count from 0, and the row of column names isn't one of them. Where no other reason for failure is
// stated, members are true unless memory is short.
class ClsCsv : public ClsBase {
  public:
    static ClsCsv* createNewCls();
    bool _toString(XString& out) const override;  // the text as SaveToString gives it without options

    // ---- How the text is read and written ----
    bool get_AutoTrim() const;
    void put_AutoTrim(bool trim);
    bool get_Crlf() const;
    void put_Crlf(bool crlf);
    bool get_EnableQuotes() const;
    void put_EnableQuotes(bool on);
    bool get_EscapeBackslash() const;
    void put_EscapeBackslash(bool on);
    bool get_HasColumnNames() const;
    void put_HasColumnNames(bool has);
    void get_Delimiter(XString& out) const;
    // The first character. Rows that are there get the new delimiter, and loading chooses no other any more. "|" turns
    // quotes off unless EnableQuotes was set.
    void put_Delimiter(const XString& delimiter);
    int get_NumRows() const;
    int get_NumColumns() const;  // of column names, or else of the first row

    // ---- Cells. A missing row makes reading fail; a missing cell is empty. Writing adds what is missing. ----
    bool GetCell(int row, int col, XString& out);
    bool GetCellByName(int row, const XString& columnName, XString& out);
    bool SetCell(int row, int col, const XString& value);
    bool SetCellByName(int row, const XString& columnName, const XString& value);

    // ---- Rows and columns ----
    bool GetColumnName(int col, XString& out);  // always true
    bool SetColumnName(int col, const XString& name);
    int GetIndex(const XString& columnName);  // -1 when there is no such column
    int GetNumCols(int row);                  // 0 when there is no such row
    bool DeleteRow(int row);
    bool InsertColumn(int col);
    bool DeleteColumn(int col);
    bool DeleteColumnByName(const XString& columnName);
    // Matches the row's text with its delimiters and quotes.
    bool RowMatches(int row, const XString& pattern, bool caseSensitive);
    // By the cells' text, so that "10" comes before "9".
    bool SortByColumn(const XString& columnName, bool ascending, bool caseSensitive);
    bool SortByColumnIndex(int col, bool ascending, bool caseSensitive);

    // ---- Text and files. A load that fails leaves the table empty. ----
    bool LoadFromString(const XString& text);
    // What a byte-order mark or zero bytes show about the charset goes before the one given. Without one, it is UTF-8
    // or ANSI, or Windows-1252 where ANSI is UTF-8.
    bool LoadFile(const XString& path);
    bool LoadFile2(const XString& path, const XString& charset);
    // The uncommon options UnquotedCells and QuotedCells write each cell anew: in quotes where it needs them, or
    // always.
    bool SaveToString(XString& out);
    bool SaveFile(const XString& path);  // in the charset of the file that was loaded
    bool SaveFile2(const XString& path, const XString& charset);

  private:
    bool columnOf(const XString& name, int& col);
    bool sortByColumn(int col, bool ascending, bool caseSensitive);
    bool loadFile(const XString& path, const XString* charset);
    bool toBytes(const XString& text, DataBuffer& out) const;
    bool save(XString& out);

    mutable _zvGrid m_grid;  // remembers where it read last
    bool m_quotesWereSet = false;
    int m_codePage = 0;  // of the file that was loaded; 0 when nothing told it
    bool m_hasMark = false, m_wasAscii = false;
};

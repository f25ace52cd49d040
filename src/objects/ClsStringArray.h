#pragma once

#include <atomic>

#include "core/base/ClsBase.h"
#include "core/strings/StringConsumer.h"
#include "objects/StringList.h"

// An ordered list of strings, numbered from 0. Every string is normalised on its way in: trimmed when Trim is set, and
// with line ends as Crlf says.
//
// The lower-case members are for other objects. Like the others they take the lock, but they write no log of their own.
// Where no reason for failure is stated, members are true unless memory is short; outputs are replaced.
class ClsStringArray : public StringConsumer, public ClsBase {
  public:
    ClsStringArray();
    static ClsStringArray* createNewCls();
    bool _toString(XString& out) const override;  // as SaveToText

    // ---- Properties ----
    int get_Count() const;
    int get_Length() const { return get_Count(); }
    // Strings that are there already aren't added again; adding one succeeds all the same.
    bool get_Unique() const { return m_unique; }
    void put_Unique(bool unique);
    // Setting these changes the strings that are there, too.
    bool get_Trim() const { return m_trim; }
    void put_Trim(bool trim);
    bool get_Crlf() const { return m_crlf; }
    void put_Crlf(bool crlf);

    // ---- Adding and replacing; an index outside the list means its end ----
    bool Append(const XString& s);
    bool InsertAt(int index, const XString& s);
    bool Prepend(const XString& s);
    bool ReplaceAt(int index, const XString& s);                        // whatever Unique says
    void SplitAndAppend(const XString& text, const XString& boundary);  // the pieces, but not the empty ones
    void Union(const ClsStringArray& other);

    // ---- Reading; false when there is no such string ----
    bool GetString(int index, XString& out);
    bool StrAt(int index, XString& out);
    bool LastString(XString& out);
    bool Pop(XString& out);
    int GetStringLen(int index);  // in characters

    // ---- Searching: exact, and -1 when there is none ----
    bool Contains(const XString& s);
    int Find(const XString& s, int startIndex);
    // "*" stands for any run of bytes. A match with regard to case goes first, wherever it is.
    int FindFirstMatch(const XString& pattern, int startIndex);

    // ---- Removing and ordering ----
    bool RemoveAt(int index);
    bool Remove(const XString& s);  // all that are equal; true also without any
    void Subtract(const ClsStringArray& other);
    bool Clear();
    void Sort(bool ascending);  // by bytes

    // ---- Lines of text and files ----
    bool LoadFromText(const XString& text);  // appends, as all loads
    bool LoadFromFile(const XString& path);  // in UTF-8 or else the ANSI code page, unless a byte-order mark says more
    bool LoadFromFile2(const XString& path, const XString& charset);
    // A line for each string, without white space around the whole. Strings lose their own line ends.
    bool SaveToText(XString& out);
    bool SaveToFile2(const XString& path, const XString& charset);
    bool SaveToFile(const XString& path);  // a line for each string as it is, in UTF-8
    bool SaveNthToFile(int index, const XString& path);

    // The strings in base64, with commas between.
    bool Serialize(XString& out);
    bool AppendSerialized(const XString& text);

    // ---- For other objects; null texts are refused ----
    bool appendUtf8(const char* s);
    bool appendUtf8N(const char* s, unsigned int n);
    bool appendAnsi(const char* s);
    bool takeSbUtf8(StringBuffer* s);  // takes it over in any case
    // The same for a message's text, which stays as it is. From then on nothing is normalised, and Unique is off.
    bool appendMime(StringBuffer* s);
    bool appendPtrArray(const ExtPtrArraySb& strings);
    // These stay the array's, until the string changes. Null when there is none.
    const char* getStringUtf8(int index) const;
    const StringBuffer* GetSb(int index) const;
    bool getToSbUtf8(int index, StringBuffer& out) const;  // appends
    bool getString(int index, XString& out) const;
    bool lastString(XString& out) const;
    bool removeAt(int index);
    bool removeUtf8(const char* s);
    bool clearSa();
    int findStrUtf8(const char* s, int startIndex) const;
    bool containsUtf8(const char* s) const;
    // Into result: the first string that occurs in `text`.
    bool findSubstring(const StringBuffer& text, bool caseSensitive, StringBuffer& result) const;
    void toDelimitedString(const char* delimiter, XString& out) const;
    bool saveToText(XString& out) const;
    bool loadFromSbUtf8(const StringBuffer& text, LogBase& log);
    bool loadFromSbAnsi(const StringBuffer& text, LogBase& log);
    bool loadFromFileUtf8(const char* path, LogBase& log);

  private:
    void normalize(StringBuffer& s) const;
    void normalizeAll();
    bool insert(int index, StringBuffer* s);
    bool insertCopy(int index, const XString& s);
    bool loadBytes(const void* text, unsigned int n, int codePage, LogBase& log);
    bool saveStrings(const XString& path, LogBase& log) const;

    bool m_raw = false;
    std::atomic<bool> m_unique{false};  // atomic: read without the lock, as the next two
    std::atomic<bool> m_trim{false};
    std::atomic<bool> m_crlf{true};
    StringList m_list;
};

#pragma once

#include "zelvane/ZvWideCharBase.h"

class ZvString;
class ZvTaskW;

// An ordered list of strings, numbered from 0. An index outside the list is a failure, or its end where one inserts.
class ZV_API ZvStringArrayW : public ZvWideCharBase {
  public:
    ZvStringArrayW();
    ~ZvStringArrayW() override;
    static ZvStringArrayW* createNew();

    // ---- Properties ----
    int get_Count() const;
    int get_Length() const { return get_Count(); }
    // Strings that are there already aren't added again; adding one succeeds all the same.
    bool get_Unique() const;
    void put_Unique(bool unique);
    // Setting these two changes the strings that are there, too: white space at both ends goes, and line ends are
    // CR LF, else LF.
    bool get_Trim() const;
    void put_Trim(bool trim);
    bool get_Crlf() const;
    void put_Crlf(bool crlf);

    // ---- Adding and removing ----
    bool Append(const wchar_t* text);
    void Prepend(const wchar_t* text);
    void InsertAt(int index, const wchar_t* text);
    void ReplaceAt(int index, const wchar_t* text);
    void Remove(const wchar_t* text);  // all that are equal
    bool RemoveAt(int index);
    void Clear();
    void Sort(bool ascending);
    void Union(const ZvStringArrayW& other);
    void Subtract(const ZvStringArrayW& other);
    void SplitAndAppend(const wchar_t* text, const wchar_t* boundary);  // the pieces, but not the empty ones

    // ---- Reading ----
    bool GetString(int index, ZvString& out);
    const wchar_t* getString(int index);
    const wchar_t* string(int index) { return getString(index); }
    bool StrAt(int index, ZvString& out) { return GetString(index, out); }
    const wchar_t* strAt(int index) { return getString(index); }
    bool LastString(ZvString& out);
    const wchar_t* lastString();
    bool Pop(ZvString& out);  // the last one, which is then removed
    const wchar_t* pop();
    int GetStringLen(int index);  // in characters

    // ---- Searching: -1 when there is none ----
    bool Contains(const wchar_t* text);
    int Find(const wchar_t* text, int startIndex);
    int FindFirstMatch(const wchar_t* pattern, int startIndex);  // "*" stands for any run of characters

    // ---- As text, a string a line; loads append ----
    void LoadFromText(const wchar_t* text);
    bool SaveToText(ZvString& out);
    const wchar_t* saveToText();
    bool LoadFromFile(const wchar_t* path);  // in the ANSI code page
    bool LoadFromFile2(const wchar_t* path, const wchar_t* charset);
    bool SaveToFile(const wchar_t* path);  // in UTF-8
    bool SaveToFile2(const wchar_t* path, const wchar_t* charset);
    bool SaveNthToFile(int index, const wchar_t* path);
    // The strings in base64, with commas between.
    bool Serialize(ZvString& out);
    const wchar_t* serialize();
    bool AppendSerialized(const wchar_t* text);

    // Shares the list that a task returned.
    bool LoadTaskResult(ZvTaskW& task);

    // For the library itself: takes over a reference on the implementation object.
    explicit ZvStringArrayW(ClsBase& impl) : ZvWideCharBase(&impl) {}
};

#pragma once

#include <cstddef>

#include "core/base/ZelvaneObject.h"

class StringBuffer;

// The entries of a call: a tree of named contexts below a root, in the order in which they came.
//
// They stand one behind the other in a single block, which the next call uses again: an entry costs a copy of its texts
// and no allocation. Each knows the context that it stands in, and that is enough to see where contexts end.
//
// A context keeps 10,000 direct entries; what comes after them is dropped. Contexts nest 1,000 deep; the entries of
// deeper ones stand in the last of them. Without a lock.
class _zvErrorLog : public ZelvaneObject {
  public:
    explicit _zvErrorLog(const char* rootName = "ZelvaneLog");
    ~_zvErrorLog() override;

    void ClearLog(const char* rootName);
    bool isLarge() const { return m_capacity > kMaxKept; }  // the next ClearLog frees that
    void OpenContext(const char* name, bool timed);
    // The lines of ClsBase::logMethodHeader, which are made when somebody reads them.
    void LogHeader(int progLang);
    // The root stays open. A context without entries disappears, unless it stands directly below the root. Answers the
    // elapsed milliseconds, or 0.
    unsigned int CloseContext(bool computeElapsed);

    // What has failed so far is no cause any more, unless nothing else fails.
    void goOn() { m_wentOnAt = m_size; }

    void LogError(const char* text) { addEntry(kText, "error", text); }
    void LogInfo(const char* text) { addEntry(kText, "info", text); }
    void LogXml(const char* xml) { addEntry(kXml, nullptr, xml); }
    void LogData(const char* name, const char* value) { addEntry(kData, name, value); }

    // What whoever reads the open context wants to know first, under the name of its entry. No text when nothing tells,
    // or when it stands last anyway. Valid until the next entry.
    // - "cause": why the call couldn't go on. The first data entry of that name, or else the first error; only what
    //   came after the last goOn counts, unless there is nothing. The first "failedPath" behind it says with which of
    //   many files.
    // - "warning", after "Success.": what the call did without. The last data entry of that name, or else the last one
    //   whose name begins with "skipped".
    struct Reason {
        const char* name = nullptr;
        const char* text = nullptr;
        const char* path = nullptr;
    };
    Reason reason() const;

    // Each appends the whole tree, with CR LF line ends.
    void GetText(StringBuffer& out) const;
    void GetXml(StringBuffer& out) const;
    void GetHtml(StringBuffer& out) const;

  private:
    enum Kind : char { kContext, kText, kXml, kData, kHeader };  // a text's name is its XML element
    struct Entry;
    class Renderer;
    class TextRenderer;
    class XmlRenderer;
    class HtmlRenderer;
    class HeaderLines;

    Entry* at(size_t offset) const { return reinterpret_cast<Entry*>(m_block + offset); }
    Entry* addEntry(Kind kind, const char* name, const char* value);
    bool reserve(size_t size);
    const Entry* causeFrom(size_t offset) const;
    Reason cause(const Entry* last) const;
    Reason warning() const;
    void render(Renderer& renderer) const;

    static constexpr size_t kMaxKept = 64 * 1024;
    static constexpr unsigned int kMaxEntries = 10000;
    static constexpr unsigned int kMaxDepth = 1000;

    char* m_block = nullptr;  // owned
    size_t m_size = 0;
    size_t m_capacity = 0;
    size_t m_wentOnAt = 0;          // m_size at the last goOn
    size_t m_current = 0;           // the innermost open context; the root stands at 0
    unsigned int m_depth = 0;       // of the innermost open context
    unsigned int m_numDropped = 0;  // open contexts that had no room: what closes them must not close others
};

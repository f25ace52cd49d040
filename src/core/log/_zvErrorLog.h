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
    // What the next ClearLog would free, for who puts that off.
    bool isLarge() const { return m_capacity > kMaxKept; }
    void releaseLargeBlock();
    void OpenContext(const char* name, bool timed);
    // The lines of ClsBase::logMethodHeader, which are made when somebody reads them.
    void LogHeader(int progLang);
    // The root stays open. A context without entries disappears, unless it stands directly below the root. Answers the
    // elapsed milliseconds, or 0.
    unsigned int CloseContext(bool computeElapsed);

    // What has failed so far is no cause any more, unless nothing else fails.
    void goOn() { m_wentOnAt = m_size; }

    void LogError(const char* text) { addEntry(kText, kError, text); }
    void LogInfo(const char* text) { addEntry(kText, "info", text); }
    void LogXml(const char* xml) { addEntry(kXml, nullptr, xml); }
    void LogData(const char* name, const char* value) { addEntry(kData, name, value); }

    // Why the call couldn't go on: the first data entry "cause", or else the first error, since the last goOn. Behind
    // it "failedPath" may tell with which of many files. No text when nothing tells, and when that is the last line
    // anyway. After "Success." the last data entry "warning", of what the call could do without, or else the last one
    // whose name begins with "skipped". Only the open context counts, since a log may hold several calls. Valid until
    // the next entry.
    static constexpr char kCause[] = "cause";
    static constexpr char kWarning[] = "warning";
    static constexpr char kSkipped[] = "skipped";
    struct Cause {
        const char* name = kCause;
        const char* text = nullptr;
        const char* path = nullptr;
    };
    Cause cause() const;
    static constexpr char kFailedPath[] = "failedPath";

    // Each appends the whole tree, with CR LF line ends.
    void GetText(StringBuffer& out) const;
    void GetXml(StringBuffer& out) const;
    void GetHtml(StringBuffer& out) const;

  private:
    enum Kind : char { kContext, kText, kXml, kData, kHeader };  // a text's name is its XML element
    static constexpr char kError[] = "error";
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

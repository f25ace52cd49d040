/*
 * Collects the entries of a call in a tree and, while a path is set, appends lines for them to a
 * file. beginMethod normally leaves the method waiting in m_method, which also takes its inner
 * contexts and "Success." without touching the tree. Whatever needs the tree calls tree() under
 * the lock, and that first writes the waiting method into it. From then on contexts and their ends
 * go straight to the tree, until another method waits. m_depth counts the open contexts and gives
 * the indentation in the file.
 */
#include "core/log/_zvLogger.h"

#include <cstdio>
#include <cstring>
#include <new>
#include <optional>

#include "core/base/_clsPairLock.h"
#include "core/base/BuildInfo.h"
#include "core/base/ClsBase.h"
#include "core/base/CritSecExitor.h"
#include "core/files/FileSys.h"
#include "core/log/_zvErrorLog.h"
#include "core/log/ErrnoKeeper.h"
#include "core/platform/Psdk.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"

namespace {

// A data name without white space at its ends and with underscores for the blanks inside.
class DataName {
  public:
    // Null and "" find no white space here and return before anything is copied. Otherwise " my
    // name " becomes "my_name", and m_text then points into m_clean, so text() lives no longer
    // than this object.
    explicit DataName(const char* name) : m_text(name ? name : "") {
        if (!strpbrk(m_text, " \t\r\n")) return;
        m_clean.emplace(name);
        m_clean->trim2();
        m_clean->replaceCharAnsi(' ', '_');
        m_text = m_clean->getString();
    }
    const char* text() const { return m_text; }
    bool isEmpty() const { return !*m_text; }

  private:
    const char* m_text;
    std::optional<StringBuffer> m_clean;  // most names need none
};

constexpr char kRootName[] = "ZelvaneLog";

// A CR LF pair becomes one blank, as does each control character left after that: "a\r\nb\tc"
// gives "a b c". The cast keeps the bytes of UTF-8 sequences, which would be negative as signed
// characters, from counting as control characters.
StringBuffer inOneLine(const StringBuffer& text) {
    StringBuffer line(text);
    line.replaceAllOccurances("\r\n", " ");
    for (char* c = line.pCharAt(0); c && *c; ++c)
        if (static_cast<unsigned char>(*c) < ' ' || *c == '\x7F') *c = ' ';
    return line;
}

const char* orNull(const char* value) { return value ? value : "(NULL)"; }

}  // namespace

_zvLogger::~_zvLogger() {
    ZelvaneObject::deleteObject(m_tree);
    ZelvaneObject::deleteObject(m_debugLogPath);
    ZelvaneObject::deleteObject(m_rootName);
}

// Use m_tree only after this call has succeeded under the same lock; without it, a waiting method
// would be missing from what is read, or would later wipe out what was added. The flag is stored
// for beginMethod, which reads it without the lock.
_zvErrorLog* _zvLogger::tree() const {
    if (!m_tree) m_tree = new (std::nothrow) _zvErrorLog;
    if (!m_tree) return nullptr;
    if (m_method.isThere()) writeMethod();
    m_hasLargeTree.store(m_tree->isLarge(), std::memory_order_relaxed);
    return m_tree;
}

// Replays what m_method has noted in the order in which it happened. It works on m_tree directly,
// since tree() is what calls it. A method still running with two inner contexts leaves m_depth at
// 3, one that has ended leaves 0.
void _zvLogger::writeMethod() const {
    const UnwrittenMethod::State method = m_method.take();
    m_tree->ClearLog(m_rootName ? m_rootName->getUtf8() : kRootName);
    m_tree->OpenContext(m_method.name(), false);
    if (method.header == kWholeHeader)
        m_tree->LogHeader(m_method.progLang());
    else
        m_tree->LogData("ZelvaneVersion", zvVersion());
    if (method.hasSucceeded) m_tree->LogInfo("Success.");
    if (method.hasEnded) m_tree->CloseContext(false);
    for (int i = 0; i < method.numContexts; ++i) m_tree->OpenContext(m_method.context(i), false);
    m_depth = method.hasEnded ? 0 : 1 + method.numContexts;
}

// One line: four blanks for each level, then the texts. Only data end in CR LF, as readers of these files know it.
void _zvLogger::appendToDebugFile(int depth, const char* a, const char* b, const char* c, const char* lineEnd) const {
    if (!m_debugLogPath) return;
    FILE* file = Psdk::zv_fopen(m_debugLogPath->getUtf8(), "a");
    if (!file) return;
    // The width belongs to the empty string, so depth 2 gives eight blanks and depth 0 none.
    fprintf(file, "%*s%s%s%s%s", 4 * depth, "", a, b, c, lineEnd);
    fclose(file);
}

// ---- Entries ----

bool _zvLogger::addText(TextEntry add, const char* text) {
    // Nothing to log counts as success; false means that there was no memory for the tree.
    if (m_nullLogging || !text) return true;
    ErrnoKeeper errnoKeeper;
    CritSecExitor lock(this);
    if (!tree()) return false;
    (m_tree->*add)(text);
    // XML goes into the tree only. m_depth is read after tree(), which may just have set it.
    if (add != &_zvErrorLog::LogXml) appendToDebugFile(m_depth, text, "", "", "\n");
    return true;
}

bool _zvLogger::LogError(const char* text) { return addText(&_zvErrorLog::LogError, text); }

void _zvLogger::goOn() {
    CritSecExitor lock(this);
    // While a method waits, the tree still holds the entries of an earlier call, and the method
    // itself has no error to pass over. So there is nothing to mark, and no reason to write it.
    if (m_tree && !m_method.isThere()) m_tree->goOn();
}

bool _zvLogger::LogInfo(const char* text) { return addText(&_zvErrorLog::LogInfo, text); }
bool _zvLogger::LogXml(const char* xml) { return addText(&_zvErrorLog::LogXml, xml); }

bool _zvLogger::LogData(const char* name, const char* value) {
    if (m_nullLogging) return true;
    ErrnoKeeper errnoKeeper;
    DataName dataName(name);
    if (dataName.isEmpty()) return false;
    CritSecExitor lock(this);
    if (!tree()) return false;
    m_tree->LogData(dataName.text(), orNull(value));
    appendToDebugFile(m_depth, dataName.text(), ": ", orNull(value), "\r\n");
    return true;
}

void _zvLogger::beginMethod(const char* name, Header header) {
    if (m_nullLogging) return;
    if (header == kWholeHeader) {
        clearLastJsonData();
        m_abortCurrent.store(false, std::memory_order_relaxed);
    }
    // What is timed, or written to a file as it goes, can't wait; nor can a large log of before, which is to be freed.
    if (m_verboseLogging || m_debugLogPath || m_hasLargeTree.load(std::memory_order_relaxed))
        beginWritten(name, header);
    else
        m_method.begin(name, header, ClsBase::m_progLang);
}

void _zvLogger::beginWritten(const char* name, Header header) {
    // This comes first because it forgets a waiting method, which could otherwise take the context
    // that is entered next.
    ClearLog();
    EnterContext(name, true);
    if (header == kWholeHeader)
        ClsBase::logMethodHeader(ClsBase::m_progLang, *this);
    else
        ClsBase::logZelvaneVersion(*this);
}

bool _zvLogger::LogSuccess() { return m_nullLogging || m_method.succeed() || LogBase::LogSuccess(); }

bool _zvLogger::EnterContext(const char* name, bool) {
    if (!name) name = "";
    // With verbose logging the context must be timed, so it isn't left to the waiting method;
    // tree() then writes that method before the context is opened in it.
    if (m_nullLogging || (!m_verboseLogging && m_method.enter(name))) return true;
    ErrnoKeeper errnoKeeper;
    CritSecExitor lock(this);
    if (!tree()) return false;
    m_tree->OpenContext(name, m_verboseLogging);
    appendToDebugFile(m_depth, name, ":", "", "\n");
    ++m_depth;
    return true;
}

// The order counts: first an inner context of the waiting method, then the method itself, and the
// tree only when neither takes the call.
bool _zvLogger::LeaveContext() { return m_nullLogging || m_method.leave() || m_method.end() || leaveWritten(); }

bool _zvLogger::leaveWritten() {
    ErrnoKeeper errnoKeeper;
    CritSecExitor lock(this);
    if (!tree()) return false;
    // Before the outermost context is closed, so that the repeated reason still becomes an entry
    // of it. LogData takes the lock again, which therefore has to allow the same thread in twice.
    if (m_depth == 1 && m_repeatsReason) repeatReason();
    unsigned int elapsed = m_tree->CloseContext(m_verboseLogging);
    if (m_debugLogPath) {
        char text[40] = "(leaveContext)";
        // The time is 0 for a context that isn't timed, and the plain text stays. The longest
        // number has ten digits, which fits easily.
        if (elapsed) snprintf(text, sizeof text, "(leaveContext %ums)", elapsed);
        appendToDebugFile(m_depth, text, "", "", "\n");
    }
    // The line above still has the indentation of the context's entries. A call too many leaves
    // the depth at 0.
    if (m_depth > 0) --m_depth;
    return true;
}

// At the end, where it is found, and in one line, whatever a peer has sent.
void _zvLogger::repeatReason() {
    const _zvErrorLog::Reason reason = m_tree->reason();
    if (!reason.text) return;
    StringBuffer line, asReason(": ");  // "Failed to open file: PATH: ..." has it
    asReason.append(reason.path);
    // With the path "a.txt", "Access denied" becomes "a.txt: Access denied", while "Failed to open
    // file: a.txt" stays as it is, because it contains ": a.txt".
    if (reason.path && !strstr(reason.text, asReason.getString())) line.append2(reason.path, ": ");
    line.append(reason.text);
    LogData(reason.name, inOneLine(line).getString());
}

bool _zvLogger::ClearLog() {
    ErrnoKeeper errnoKeeper;
    CritSecExitor lock(this);
    m_depth = 0;
    // Before tree(), which would otherwise write the waiting method only to have it cleared at
    // once.
    m_method.forget();
    if (!tree()) return false;
    m_tree->ClearLog(m_rootName ? m_rootName->getUtf8() : kRootName);
    return true;
}

// ---- The debug-log file ----

bool _zvLogger::DbgLogInfo(const char* text) {
    if (!text) return true;
    ErrnoKeeper errnoKeeper;
    CritSecExitor lock(this);
    // Depth 0, as these lines stand outside the contexts; the tree is neither changed nor created.
    appendToDebugFile(0, text, "", "", "\n");
    return true;
}

bool _zvLogger::DbgLogData(const char* name, const char* value) {
    ErrnoKeeper errnoKeeper;
    DataName dataName(name);
    if (dataName.isEmpty()) return false;
    CritSecExitor lock(this);
    appendToDebugFile(0, dataName.text(), ": ", orNull(value), "\r\n");
    return true;
}

bool _zvLogger::DbgLogInt(const char* name, int value) {
    char digits[16];
    snprintf(digits, sizeof digits, "%d", value);
    return DbgLogData(name, digits);
}

void _zvLogger::get_DebugLogFilePath(XString& out) const {
    CritSecExitor lock(this);
    out.clear();
    if (m_debugLogPath) out.copyFromX(*m_debugLogPath);
}

void _zvLogger::put_DebugLogFilePath(const XString& path) {
    CritSecExitor lock(this);
    // Writing it into the tree makes its later contexts and its end take the way that also appends
    // to the file. What it has noted so far doesn't get there.
    tree();  // a method that runs doesn't wait any more
    ZelvaneObject::deleteObject(m_debugLogPath);
    m_debugLogPath = path.isEmpty() ? nullptr : path.cloneX();
}

// ---- The tree as a whole ----

void _zvLogger::setRootName(const XString& name) {
    CritSecExitor lock(this);
    ZelvaneObject::deleteObject(m_rootName);
    m_rootName = name.cloneX();
}

void _zvLogger::takeLogger(_zvLogger& other) {
    // Otherwise the tree would be deleted and then taken from the same object.
    if (&other == this) return;
    _clsPairLock locks(*this, other);
    ZelvaneObject::deleteObject(m_tree);
    m_tree = other.tree();
    // A method still waiting here would replace the entries just taken at the next tree().
    m_method.forget();
    m_hasLargeTree.store(m_tree && m_tree->isLarge(), std::memory_order_relaxed);
    other.m_tree = nullptr;
}

void _zvLogger::getText(StringBuffer& out) const {
    CritSecExitor lock(this);
    out.weakClear();
    if (tree()) m_tree->GetText(out);
    // The tree writes CR LF; callers get LF, or an empty text when there is no tree.
    out.toLF();
}

void _zvLogger::getXml(StringBuffer& out) const {
    CritSecExitor lock(this);
    out.weakClear();
    if (tree()) m_tree->GetXml(out);
    out.toLF();
}

void _zvLogger::getHtml(StringBuffer& out) const {
    CritSecExitor lock(this);
    out.weakClear();
    if (tree()) m_tree->GetHtml(out);
    out.toLF();
}

bool _zvLogger::SaveXML(bool, const char* path) {
    ErrnoKeeper errnoKeeper;
    // Held until the file is written, though getXml takes it again.
    CritSecExitor lock(this);
    StringBuffer xml;
    getXml(xml);
    return FileSys::writeFileUtf8(path, xml.getString(), xml.getSize(), nullptr);
}

// Stored e-mails.
#include <algorithm>
#include <string>

#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/strings/parse/_zvExpression.h"
#include "mail/manager/ClsRadiZivCall.h"

using namespace mimetext;

bool ClsRadiZiv::passesFilter(Email2& email) {
    return m_filter.getSize() == 0 || _zvExpression(m_filter.getString()).evaluate(email);
}

// ---- One ----

ClsEmail* ClsRadiZiv::loadEml(const XString& path) {
    ClsEmail* email = ClsEmail::createNewCls();
    if (email && getSystemCertsPtr() && email->loadEml2(path, m_autoUnwrapSecurity, *getSystemCertsPtr(), m_log))
        return email;
    m_log.LogError("Failed to load EML file to create email object.");
    m_log.LogDataX("filename", path);
    return keptIf(false, email);
}

ClsEmail* ClsRadiZiv::LoadEml(const XString& path) {
    MethodCall call(*this, "LoadEml");
    return call.ends(loadEml(path));
}

ClsEmail* ClsRadiZiv::LoadMime(const XString& mime) {
    MethodCall call(*this, "LoadMime");
    Email2* tree = onFreshCommon([&](_zvEmailCommon& common) {
        // Without clearInput it is only read.
        return Email2::createFromMimeText2(common, const_cast<StringBuffer&>(mime.getUtf8Sb()),
                                           {getSystemCertsPtr(), false, true}, m_log);
    });
    if (!tree) m_log.LogError("Failed to create email object from MIME string");
    if (tree && m_resetDateOnLoad) tree->resetDate();
    return call.ends(ClsEmail::createNewClsEm(tree));
}

ClsEmail* ClsRadiZiv::LoadXmlEmail(const XString& path) {
    MethodCall call(*this, "LoadXmlEmail");
    ClsEmail* email = ClsEmail::createNewCls();
    return call.ends(
        keptIf((email && email->loadXml(path, m_log)) || failWith(m_log, "Failed to load XML email"), email));
}

ClsEmail* ClsRadiZiv::LoadXmlEmailString(const XString& xml) {
    MethodCall call(*this, "LoadXmlEmailString");
    ClsEmail* email = ClsEmail::createNewCls();
    const bool ok = email && email->mergeSysCerts(*this, m_log) && email->setFromXmlText(xml, m_log);
    return call.ends(keptIf(ok || failWith(m_log, "Failed to load XML email"), email));
}

// ---- Many ----

ClsEmailBundle* ClsRadiZiv::LoadXmlFile(const XString& path) {
    MethodCall call(*this, "LoadXmlFile");
    ClsEmailBundle* bundle = ClsEmailBundle::createNewCls();
    if (bundle) bundle->setSystemCerts(getSystemCertsPtr());
    return call.ends(
        keptIf(bundle && bundle->loadXmlFileUtf8(path.getUtf8(), m_filter, m_resetDateOnLoad, m_log), bundle));
}

ClsEmailBundle* ClsRadiZiv::LoadXmlString(const XString& xml) {
    MethodCall call(*this, "LoadXmlString");
    ClsEmailBundle* bundle = ClsEmailBundle::createNewCls();
    if (bundle) bundle->setSystemCerts(getSystemCertsPtr());
    return call.ends(
        keptIf(bundle && bundle->loadXmlEmail(xml.getUtf8Sb(), m_filter, m_resetDateOnLoad, m_log), bundle));
}

// The text is used up. One that is no message is passed over.
bool ClsRadiZiv::addMbxMessage(StringBuffer& mime, ClsEmailBundle& bundle) {
    if (mime.isIncomplete()) return false;
    LogNull quiet(m_log);
    OwnedEmail tree(mime.allWhitespace() || mime.getSize() == 0 ? nullptr : onFreshCommon([&](_zvEmailCommon& common) {
        return Email2::createFromMimeText2(common, mime, {getSystemCertsPtr(), true}, quiet);
    }));
    mime.clear();
    if (!tree) return true;
    tree->removePrivateFields();
    if (!passesFilter(*tree)) return true;
    if (m_resetDateOnLoad) tree->resetDate();
    tree->safeguardBodies();
    return bundle.injectEmail(ClsEmail::createNewClsEm(tree.release()));
}

// ---- Mailbox files ----

namespace {

bool isField(Text line) {
    const size_t end = line.find_first_of(": \t\r\n");
    return end != npos && end > 0 && line[end] == ':';
}

bool hasTime(Text text) {
    for (size_t at = 0; (at = text.find(':', at + 1)) != npos;) {
        if (isDigit(text[at - 1]) && at + 1 < text.size() && isDigit(text[at + 1])) return true;
    }
    return false;
}

// As in "From a@b.c Mon Dec 28 04:00:00 2026", or as a header has it. Sentences begin with "From ", too.
bool namesDate(Text line) {
    constexpr size_t kLongest = 1000;
    const std::string text(line.substr(0, kLongest));
    for (size_t at = strlen("From "); (at = text.find(' ', at)) != npos;) {
        if (!isOneOf(Text(text).substr(++at, 3), {"Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"})) continue;
        const char* rest = text.c_str() + at + 3;
        char month[4];
        int day, year, hour, minute;
        if (sscanf(rest, "%3s %2d %2d:%2d", month, &day, &hour, &minute) == 4 ||
            sscanf(rest, ", %2d %3s %4d %2d:%2d", &day, month, &year, &hour, &minute) == 5) {
            return isOneOf(month, {"Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"});
        }
    }
    return false;
}

// The message of a mailbox file that is being read, with CR LF at its line ends. Some mail programs leave lines of the
// body as they are that begin with "From ", and tell its size in Content-Length; others have changed the body since.
class MboxMessage {
  public:
    explicit MboxMessage(ZelvaneHandle& file) : m_file(file), m_fileSize(file.fileSize64(nullptr)) {}

    // A piece of a line, and where it stands in the file.
    bool add(Text piece, long long at) {
        constexpr Text kMark = "\xEF\xBB\xBF";
        const size_t skipped = at == 0 && beginsWith(piece, kMark) ? kMark.size() : 0;
        if (isAtLineStart()) m_lineAt = at + static_cast<long long>(skipped);
        if (isAtLineStart() && m_bodyStart == m_lineStart) m_bodyAt = m_lineAt;
        return append(m_text, piece.substr(skipped));
    }
    bool isAtLineStart() const { return m_text.getSize() == m_lineStart; }
    bool endLine() {
        const bool endsHeader = !m_bodyStart && isAtLineStart();
        m_lastLineAt = m_lineAt;
        if (!m_text.append("\r\n")) return false;
        m_lineStart = m_text.getSize();
        if (endsHeader) m_bodyStart = m_lineStart;
        return true;
    }
    // Whether the line that has been read stands before the next message.
    bool isOver() {
        const Text line = getLine();
        if (!isMboxLine(line)) return false;
        const long long end = findBodyEnd();
        if (m_lineStart == 0 || end >= 0) return m_lineAt >= end;
        return namesDate(line) || isUnusualStart(line);
    }
    // Without the empty line that stands before the next message.
    StringBuffer& finish() {
        if (!isAtLineStart()) m_text.rollback(m_lineStart);
        const Text body = m_bodyStart ? textOf(m_text).substr(m_bodyStart) : Text();
        const bool hasEmptyLine = body == "\r\n" || endsWith(body, "\r\n\r\n");
        if (hasEmptyLine && findBodyEnd() <= m_lastLineAt) m_text.rollback(m_text.getSize() - 2);
        m_lineStart = m_bodyStart = 0;
        m_bodyEnd = kUnknown;
        return m_text;
    }

  private:
    static constexpr long long kUnknown = -2, kNone = -1;

    Text getLine() const { return textOf(m_text).substr(m_lineStart); }
    // Some programs write no date, or one in a form of their own. Then a field must follow.
    bool isUnusualStart(Text line) const {
        const Text before = textOf(m_text).substr(0, m_lineStart), words = trimmed(line.substr(strlen("From ")));
        const size_t end = std::min(words.find_first_of(" \t"), words.size());
        if (!endsWith(before, "\r\n\r\n") || !contains(words.substr(0, end), '@')) return false;
        if (end < words.size() && !hasTime(words.substr(end))) return false;
        char buffer[80];
        Text next = readAt(m_lineAt + static_cast<long long>(line.size()), buffer, sizeof buffer);
        next.remove_prefix(std::min<size_t>(next.size(), beginsWith(next, "\r\n") ? 2 : 1));
        return isField(next);
    }
    Text readAt(long long at, char* buffer, long long most) const {
        const long long size = std::min(most, m_fileSize - at);
        return size > 0 && m_file.readAgain(at, buffer, static_cast<unsigned int>(size)) ? Text(buffer, size) : Text();
    }
    // In the file, by a Content-Length that fits.
    long long findBodyEnd() {
        if (m_bodyEnd != kUnknown || !m_bodyStart) return std::max(m_bodyEnd, kNone);
        m_bodyEnd = kNone;
        constexpr char kField[] = "\r\nContent-Length:";
        const Text header = textOf(m_text).substr(0, m_bodyStart);
        const size_t at = findNoCase(header, kField);
        if (at == npos) return kNone;
        const long long size = strtoll(header.data() + at + strlen(kField), nullptr, 10);
        if (size >= 0 && size <= m_fileSize - m_bodyAt && endsAt(m_bodyAt + size)) m_bodyEnd = m_bodyAt + size;
        return m_bodyEnd;
    }
    // With the file, or with the next line that isn't empty being a "From ".
    bool endsAt(long long end) const {
        char buffer[16];
        const Text text = readAt(end - 1, buffer, sizeof buffer);
        const size_t next = text.find_first_not_of("\r\n", 1);
        if (next == npos) return !text.empty() && end - 1 + static_cast<long long>(text.size()) == m_fileSize;
        return beginsWith(text.substr(next), "From ") && isLineEnd(text[next - 1]);
    }

    ZelvaneHandle& m_file;
    const long long m_fileSize;
    StringBuffer m_text;
    unsigned int m_lineStart = 0, m_bodyStart = 0;  // in the text; 0: still in the header
    long long m_lineAt = 0, m_bodyAt = 0;           // the same in the file
    long long m_lastLineAt = 0;                     // of the line before
    long long m_bodyEnd = kUnknown;
};

}  // namespace

// CR, LF, both and a zero byte all end a line.
bool ClsRadiZiv::loadMbx(const XString& path, ClsEmailBundle& bundle) {
    constexpr unsigned int kBlockSize = 256 * 1024;
    ZelvaneHandle file;
    int error;
    DataBuffer block;
    if (!FileSys::OpenForRead3(file, path, error, &m_log) || !block.ensureBuffer(kBlockSize)) return false;
    MboxMessage message(file);
    bool isMailbox = false;
    const auto endLine = [&] {
        if (!message.isOver()) return message.endLine();
        isMailbox = true;
        return addMbxMessage(message.finish(), bundle);
    };
    bool eof = false, afterCr = false;
    long long blockAt = 0;
    for (unsigned int size; !eof; blockAt += size) {
        if (!file.readBytesToBuf32(block.getData2(), kBlockSize, size, eof, &m_log)) return false;
        eof = eof || size == 0;
        const char* const start = reinterpret_cast<const char*>(block.getData2());
        const char* const end = start + size;
        for (const char* p = start; p < end;) {
            const char* stop = std::find_if(p, end, [](char c) { return isLineEnd(c) || c == 0; });
            const bool endsPair = afterCr && *p == '\n';
            if (!message.add(Text(p, stop - p), blockAt + (p - start)) || (stop < end && !endsPair && !endLine()))
                return false;
            afterCr = stop < end && *stop == '\r';
            p = stop < end ? stop + 1 : end;
        }
    }
    if (!message.isAtLineStart() && !endLine()) return false;
    StringBuffer& last = message.finish();
    const Text text = trimmedLeft(textOf(last));
    if (!isMailbox && !text.empty() && !isField(text))
        return failWith(m_log,
                        "The file is no mailbox: no line begins with \"From \", and its first line is no field.");
    return addMbxMessage(last, bundle);
}

ClsEmailBundle* ClsRadiZiv::LoadMbx(const XString& path) {
    MethodCall call(*this, "LoadMbx");
    m_log.LogDataX("mbxFilename", path);
    if (m_filter.getSize()) m_log.LogDataSb("filter", m_filter);
    ClsEmailBundle* bundle = ClsEmailBundle::createNewCls();
    return call.ends(keptIf(bundle && loadMbx(path, *bundle), bundle));
}

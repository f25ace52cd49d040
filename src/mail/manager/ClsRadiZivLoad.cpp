// Stored e-mails.
#include <algorithm>
#include <functional>

#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/strings/parse/_zvExpression.h"
#include "mail/manager/ClsRadiZivCall.h"

using namespace mimetext;
using namespace std::string_view_literals;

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

static bool isField(Text line) {
    const size_t end = line.find_first_of(": \t\r\n");
    return end != npos && end > 0 && line[end] == ':';
}

// As in "From - Mon Jan  2 10:00:00 2023" and "From a@b.c 2023-01-02 10:00". Sentences have a time and a year, too.
static bool hasSenderAndDate(Text line) {
    constexpr char kDigits[] = "0123456789";
    bool hasSender = contains(line.substr(0, line.find(' ', strlen(">From "))), '@');
    for (const Text day : {" Mon", " Tue", " Wed", " Thu", " Fri", " Sat", " Sun"}) {
        const size_t at = find(line, day, strlen("From "));
        hasSender = hasSender || (at != npos && isOneOf(line.substr(at + day.size(), 1), {" ", ","}));
    }
    bool hasTime = false, hasYear = false;
    for (size_t at = 0; (at = line.find_first_of(kDigits, at)) != npos;) {
        const size_t end = std::min(line.find_first_not_of(kDigits, at), line.size());
        const Text number = line.substr(at, end - at), rest = line.substr(end);
        if (number.size() <= 2 && rest.size() > 1 && rest[0] == ':' && isDigit(rest[1])) {
            hasTime = true;
            hasSender = hasSender || line[at - 1] == ':';  // only programs give seconds, in any language
        }
        if (number.size() == 4 && (beginsWith(number, "19") || beginsWith(number, "20"))) hasYear = true;
        at = end;
    }
    return hasSender && hasTime && hasYear;
}

// Servers that pass a message on keep the line that stood before it.
static bool isFormerDivider(Text line) { return beginsWith(line, ">From ") && hasSenderAndDate(line); }

// The one that stands before the next message.
static void dropLastEmptyLine(StringBuffer& message) {
    constexpr Text kEmptyLine = "\r\n\r\n";
    const Text text = textOf(message);
    if (endsWith(text, kEmptyLine) && find(text, kEmptyLine) + kEmptyLine.size() < text.size()) message.shorten(2);
}

namespace {

// Cuts the lines of a mailbox file into messages. "From " begins one where a field follows, and either an empty line
// stands before it or a date behind it: sentences begin so, too. ">From " stays, since the ">" may be the sender's.
class MailboxSplitter {
  public:
    using Take = std::function<bool(StringBuffer& message)>;  // leaves it empty; false stops
    explicit MailboxSplitter(Take take) : m_take(std::move(take)) {}

    bool addToLine(Text piece) { return append(m_message, piece); }
    bool endLine();
    bool finish(LogBase& log);

  private:
    static constexpr unsigned int kNone = UINT32_MAX;
    bool beginMessage(const StringBuffer& firstField);

    const Take m_take;
    StringBuffer m_message;
    unsigned int m_lineStart = 0;
    unsigned int m_divider = kNone;  // where the line before this one begins, if it may stand between two messages
    bool m_isCertain = false;        // that it does: it has a date, or nothing else
    bool m_afterEmptyLine = true;
    bool m_isMailbox = false;
};

bool MailboxSplitter::beginMessage(const StringBuffer& firstField) {
    m_message.rollback(m_divider);
    dropLastEmptyLine(m_message);
    m_divider = kNone;
    m_isCertain = false;
    m_isMailbox = true;
    return m_take(m_message) && m_message.append(firstField);
}

bool MailboxSplitter::endLine() {
    const Text line = textOf(m_message).substr(m_lineStart);
    const bool isEmpty = line.empty();
    const bool isFrom = beginsWith(line, "From ");
    if (m_divider != kNone && (isField(line) || isFormerDivider(line))) {
        if (!beginMessage(stringOf(line))) return false;
    } else if (!isFrom || !m_isCertain) {  // else the message was stored with such a line of its own
        const bool hasDate = isFrom && hasSenderAndDate(line);
        m_divider = hasDate || (isFrom && m_afterEmptyLine) ? m_lineStart : kNone;
        m_isCertain = m_divider != kNone && (hasDate || line == "From ");
    }
    m_afterEmptyLine = isEmpty;
    m_message.append("\r\n");
    m_lineStart = m_message.getSize();
    return !m_message.isIncomplete();
}

bool MailboxSplitter::finish(LogBase& log) {
    if (m_message.getSize() > m_lineStart && !endLine()) return false;
    dropLastEmptyLine(m_message);
    const Text text = trimmedLeft(textOf(m_message));
    if (!m_isMailbox && !text.empty() && !beginsWith(text, "From ") && !isField(text))
        return failWith(log, "The file is no mailbox: no line begins with \"From \", and its first line is no field.");
    return m_take(m_message);
}

}  // namespace

// CR, LF, both and a zero byte all end a line.
bool ClsRadiZiv::loadMbx(const XString& path, ClsEmailBundle& bundle) {
    constexpr unsigned int kBlockSize = 256 * 1024;
    ZelvaneHandle file;
    int error;
    DataBuffer block;
    if (!FileSys::OpenForRead3(file, path, error, &m_log) || !block.ensureBuffer(kBlockSize)) return false;
    MailboxSplitter splitter([&](StringBuffer& message) { return addMbxMessage(message, bundle); });
    bool eof = false, afterCr = false, isStart = true;
    for (unsigned int size; !eof; isStart = false) {
        if (!file.readBytesToBuf32(block.getData2(), kBlockSize, size, eof, &m_log)) return false;
        eof = eof || size == 0;
        Text rest(reinterpret_cast<const char*>(block.getData2()), size);
        if (isStart && beginsWith(rest, "\xEF\xBB\xBF")) rest.remove_prefix(3);
        while (!rest.empty()) {
            const size_t end = std::min(rest.find_first_of("\r\n\0"sv), rest.size());
            const bool endsPair = afterCr && rest[0] == '\n', endsLine = end < rest.size();
            if (!splitter.addToLine(rest.substr(0, end)) || (endsLine && !endsPair && !splitter.endLine()))
                return false;
            afterCr = endsLine && rest[end] == '\r';
            rest.remove_prefix(end + endsLine);
        }
    }
    return splitter.finish(m_log);
}

ClsEmailBundle* ClsRadiZiv::LoadMbx(const XString& path) {
    MethodCall call(*this, "LoadMbx");
    m_log.LogDataX("mbxFilename", path);
    if (m_filter.getSize()) m_log.LogDataSb("filter", m_filter);
    ClsEmailBundle* bundle = ClsEmailBundle::createNewCls();
    return call.ends(keptIf(bundle && loadMbx(path, *bundle), bundle));
}

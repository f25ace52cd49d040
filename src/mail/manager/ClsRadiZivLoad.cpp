// Stored e-mails.
#include <algorithm>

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

// The one that stands before the next message.
static void dropLastEmptyLine(StringBuffer& message) {
    constexpr Text kEmptyLine = "\r\n\r\n";
    const Text text = textOf(message);
    if (endsWith(text, kEmptyLine) && find(text, kEmptyLine) + kEmptyLine.size() < text.size()) message.shorten(2);
}

// CR, LF, both and a zero byte all end a line. "From " behind an empty line begins a message where a field follows:
// sentences begin so, too.
bool ClsRadiZiv::loadMbx(const XString& path, ClsEmailBundle& bundle) {
    constexpr unsigned int kBlockSize = 256 * 1024, kNone = UINT32_MAX;
    ZelvaneHandle file;
    int error;
    DataBuffer block;
    if (!FileSys::OpenForRead3(file, path, error, &m_log) || !block.ensureBuffer(kBlockSize)) return false;
    StringBuffer message;
    unsigned int lineStart = 0, divider = kNone;
    bool isMailbox = false, afterEmptyLine = true;
    const auto endLine = [&] {
        const Text line = textOf(message).substr(lineStart);
        const bool isEmpty = line.empty();
        if (divider != kNone && isField(line)) {
            const StringBuffer field = stringOf(line);
            message.rollback(divider);
            dropLastEmptyLine(message);
            if (!addMbxMessage(message, bundle)) return false;
            message.append(field);
            divider = kNone;
            isMailbox = true;
        } else {
            divider = afterEmptyLine && beginsWith(line, "From ") ? lineStart : kNone;
        }
        afterEmptyLine = isEmpty;
        message.append("\r\n");
        lineStart = message.getSize();
        return !message.isIncomplete();
    };
    bool eof = false, afterCr = false, isStart = true;
    for (unsigned int size; !eof; isStart = false) {
        if (!file.readBytesToBuf32(block.getData2(), kBlockSize, size, eof, &m_log)) return false;
        eof = eof || size == 0;
        Text rest(reinterpret_cast<const char*>(block.getData2()), size);
        if (isStart && beginsWith(rest, "\xEF\xBB\xBF")) rest.remove_prefix(3);
        while (!rest.empty()) {
            const size_t end = std::min(rest.find_first_of("\r\n\0"sv), rest.size());
            const bool endsPair = afterCr && rest[0] == '\n', endsLine = end < rest.size();
            if (!append(message, rest.substr(0, end)) || (endsLine && !endsPair && !endLine())) return false;
            afterCr = endsLine && rest[end] == '\r';
            rest.remove_prefix(end + endsLine);
        }
    }
    if (message.getSize() > lineStart && !endLine()) return false;
    dropLastEmptyLine(message);
    const Text text = trimmedLeft(textOf(message));
    if (!isMailbox && !text.empty() && !beginsWith(text, "From ") && !isField(text))
        return failWith(m_log,
                        "The file is no mailbox: no line begins with \"From \", and its first line is no field.");
    return addMbxMessage(message, bundle);
}

ClsEmailBundle* ClsRadiZiv::LoadMbx(const XString& path) {
    MethodCall call(*this, "LoadMbx");
    m_log.LogDataX("mbxFilename", path);
    if (m_filter.getSize()) m_log.LogDataSb("filter", m_filter);
    ClsEmailBundle* bundle = ClsEmailBundle::createNewCls();
    return call.ends(keptIf(bundle && loadMbx(path, *bundle), bundle));
}

// Stored e-mails.
#include <algorithm>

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

// A line that begins with "From " stands before each message. CR, LF, both and a zero byte all end a line.
bool ClsRadiZiv::loadMbx(const XString& path, ClsEmailBundle& bundle) {
    constexpr unsigned int kBlockSize = 256 * 1024;
    ZelvaneHandle file;
    int error;
    DataBuffer block;
    if (!FileSys::OpenForRead3(file, path, error, &m_log) || !block.ensureBuffer(kBlockSize)) return false;
    StringBuffer mime;
    unsigned int lineStart = 0;
    const auto endLine = [&] {
        const bool separates = beginsWith(textOf(mime).substr(lineStart), "From ");
        if (separates) mime.rollback(lineStart);
        const bool ok = separates ? addMbxMessage(mime, bundle) : mime.append("\r\n");
        lineStart = mime.getSize();
        return ok;
    };
    bool eof = false, afterCr = false;
    for (unsigned int size; !eof;) {
        if (!file.readBytesToBuf32(block.getData2(), kBlockSize, size, eof, &m_log)) return false;
        eof = eof || size == 0;
        const char* const end = reinterpret_cast<const char*>(block.getData2()) + size;
        for (const char* p = end - size; p < end;) {
            const char* stop = std::find_if(p, end, [](char c) { return isLineEnd(c) || c == 0; });
            const bool endsPair = afterCr && *p == '\n';
            if (!append(mime, Text(p, stop - p)) || (stop < end && !endsPair && !endLine())) return false;
            afterCr = stop < end && *stop == '\r';
            p = stop < end ? stop + 1 : end;
        }
    }
    return (mime.getSize() == lineStart || endLine()) && addMbxMessage(mime, bundle);
}

ClsEmailBundle* ClsRadiZiv::LoadMbx(const XString& path) {
    MethodCall call(*this, "LoadMbx");
    m_log.LogDataX("mbxFilename", path);
    if (m_filter.getSize()) m_log.LogDataSb("filter", m_filter);
    ClsEmailBundle* bundle = ClsEmailBundle::createNewCls();
    return call.ends(keptIf(bundle && loadMbx(path, *bundle), bundle));
}

// Parts as files. Their names are the sender's, so they reach the disk through EnclosedDir alone.
#include <string>
#include <unordered_set>

#include "core/files/_zvFilePath.h"
#include "core/files/EnclosedDir.h"
#include "core/files/FileSys.h"
#include "core/files/WindowsNames.h"
#include "core/files/ZelvaneHandle.h"
#include "core/platform/Portable.h"
#include "core/time/ZelvaneFileTime.h"
#include "mail/email/object/ClsEmailCall.h"
#include "mime/entity/MimeMessage2.h"

using namespace mimetext;

static bool leadsUp(const StringBuffer& name) {
    StringBuffer parts;
    parts.append3("/", name.getString(), "/");
    return parts.containsSubstring("/../");
}

void ClsEmail::cleanFilename(StringBuffer& name, bool keepsDirectories) {
    dropControlBytes(name);
    name.replaceCharAnsi('\\', '/');
    name.replaceCharAnsi('|', '_');
    for (char c : {'<', '>', '*', '?'}) name.removeCharOccurances(c);
    if (!keepsDirectories || leadsUp(name)) name = stringOf(textOf(name).substr(textOf(name).rfind('/') + 1));
    const bool hasDrives = _zvFilePath::isSeparator('\\');
    if (hasDrives || !isLetter(name.charAt(0)) || name.charAt(1) != ':') name.replaceCharAnsi(':', '_');
    MimeMessage2::shortenFilename(name);
    if (kIsWindows) name.setString(toWindowsName(name.getString()).c_str());
}

static bool isNoName(const StringBuffer& name) { return isOneOf(textOf(name), {"", ".", ".."}); }

// a/b.txt becomes a/b_X7K2.txt.
static StringBuffer withRandomLetters(const StringBuffer& name) {
    const Text text = textOf(name);
    const size_t dot = text.rfind('.'), slash = text.rfind('/');
    const bool hasExtension = dot != npos && (slash == npos || slash < dot);
    StringBuffer other = stringOf(hasExtension ? text.substr(0, dot) : text);
    other.appendChar('_');
    FileSys::AppendRandomStr(other);
    append(other, hasExtension ? text.substr(dot) : ".tmp");
    return other;
}

static void rename(Email2& part, const StringBuffer& name) {
    part.changeUnasked([&] { part.setFilenameUtf8(name.getString()); });
}

// The files of one call, none of which takes the place of another.
class ClsEmail::Saver {
  public:
    Saver(const XString& dirPath, bool overwrites, LogBase& log)
        : m_path(trimmedText(dirPath)), m_overwrites(overwrites), m_log(log) {
        if (m_path.getSize() == 0) m_path.append(".");
    }

    bool openDirectory();
    bool saveAttachment(Email2& attachment);
    bool saveRelatedItem(Email2& item, int index);
    static StringBuffer nameOfRelated(const Email2& item, int index);
    bool saveUnlessThere(StringBuffer& name, const DataBuffer& bytes);
    void keepForOther(const StringBuffer& name) { m_saved.insert(keyOf(name)); }

  private:
    bool save(StringBuffer& name, const DataBuffer& bytes);
    bool place(const StringBuffer& draft, StringBuffer& name);
    bool isOnDisk(const StringBuffer& name, const DataBuffer& bytes);
    static std::string keyOf(const StringBuffer& name);

    StringBuffer m_path;
    const bool m_overwrites;
    LogBase& m_log;
    EnclosedDir m_dir;
    std::unordered_set<std::string> m_saved;
};

// As some file systems see names.
std::string ClsEmail::Saver::keyOf(const StringBuffer& name) {
    StringBuffer key;
    setLowerCase(key, textOf(name));
    return withoutCase(key.getString());
}

bool ClsEmail::Saver::openDirectory() {
    m_log.LogDataSb("dir", m_path);
    m_log.LogDataLong("OverwriteExisting", m_overwrites);
    return m_dir.open(m_path.getString(), m_log) || failWith(m_log, "Directory does not exist and cannot be created.");
}

bool ClsEmail::Saver::isOnDisk(const StringBuffer& name, const DataBuffer& bytes) {
    if (!m_dir.isFile(name.getString(), m_log)) return false;
    StringBuffer path;
    _zvFilePath::join(m_path.getString(), name.getString(), path);
    bool isKnown;
    DataBuffer content;
    return FileSys::fileSizeUtf8_64(path.getString(), nullptr, isKnown) == bytes.getSize() &&
           content.loadFileUtf8(path.getString(), nullptr) && content.equals(bytes);
}

// Another name is drawn as long as the wanted one is taken.
bool ClsEmail::Saver::place(const StringBuffer& draft, StringBuffer& name) {
    constexpr int kMostDraws = 200;
    const StringBuffer wanted(name);
    if (m_overwrites) {
        if (!m_saved.count(keyOf(name))) return m_dir.replace(draft.getString(), name.getString(), m_log);
        name = withRandomLetters(wanted);
    }
    for (int draws = 0; draws <= kMostDraws; draws++) {
        const EnclosedDir::Placing placing = m_dir.placeIfFree(draft.getString(), name.getString(), m_log);
        if (placing != EnclosedDir::kTaken) return placing == EnclosedDir::kPlaced;
        name = withRandomLetters(wanted);
    }
    return failWith(m_log, "Failed to get temporary filename for saving attached file.");
}

// `name` becomes the one that was free.
bool ClsEmail::Saver::save(StringBuffer& name, const DataBuffer& bytes) {
    ZelvaneHandle file;
    StringBuffer draft;
    if (!m_dir.createDraft(name.getString(), draft, file, m_log)) return false;
    const bool isWritten = bytes.empty() || file.writeFile64(bytes.getData2(), bytes.getSize(), nullptr, nullptr);
    const bool isWhole =
        (isWritten && file.closeHandle()) || m_dir.fail("Failed to write the file.", name.getString(), m_log);
    file.closeHandle();
    if (!isWhole || !place(draft, name)) {
        m_dir.discard(draft.getString(), m_log);
        return failWith(m_log, "Failed to write file");
    }
    m_saved.insert(keyOf(name));
    m_log.LogDataSb("savedUtf8", name);
    return true;
}

bool ClsEmail::Saver::saveUnlessThere(StringBuffer& name, const DataBuffer& bytes) {
    if (m_overwrites || !isOnDisk(name, bytes)) return save(name, bytes);
    m_log.LogInfo("File contents are same as file on disk.");
    ZelvaneSysTime now;
    now.getCurrentGmt();
    ZelvaneFileTime time;
    now.toFileTime_gmt(time);
    m_dir.setFileTime(name.getString(), time, m_log);
    return true;
}

bool ClsEmail::Saver::saveAttachment(Email2& attachment) {
    DataBuffer decoded;
    const DataBuffer* bytes = openDirectory() ? checkUuDecode(attachment, decoded, m_log) : nullptr;
    if (!bytes) return false;
    StringBuffer given;
    attachment.getFilenameUtf8(given);
    StringBuffer name(given);
    if (name.beginsWithIgnoreCase("http://") || name.beginsWithIgnoreCase("https://")) {
        m_log.LogInfo("Filename is a URL, trying name attribute of content-type instead..");
        name = *attachment.getName() ? StringBuffer(attachment.getName()) : withRandomLetters("attachment.dat");
    }
    m_log.LogDataSb("filenameUtf8", name);
    cleanFilename(name, false);
    if (isNoName(name)) name.setString("attachment.dat");
    if (!name.equals(given)) m_log.LogDataSb("modifiedFilenameUtf8", name);
    const bool ok = saveUnlessThere(name, *bytes);
    if (!name.equals(given)) rename(attachment, name);
    return ok;
}

StringBuffer ClsEmail::Saver::nameOfRelated(const Email2& item, int index) {
    StringBuffer name;
    item.getFilenameUtf8(name);
    cleanFilename(name, true);
    if (name.getSize() == 0) name.append_d("relatedItem%d", index);
    if (isNoName(name)) name.setString("attachment.dat");
    return name;
}

bool ClsEmail::Saver::saveRelatedItem(Email2& item, int index) {
    if (!openDirectory() || item.getNumParts()) return false;
    StringBuffer given;
    item.getFilenameUtf8(given);
    m_log.LogDataSb("filenameUtf8", given);
    StringBuffer name = nameOfRelated(item, index);
    if (!name.equals(given)) m_log.LogDataSb("modifiedFilename", name);
    const bool ok = save(name, item.getNonMultipartBody3());
    if (!name.equals(given)) rename(item, name);
    return ok;
}

// ---- The object's members ----

bool ClsEmail::get_OverwriteExisting() {
    CritSecExitor lock(this);
    return common().m_overwriteExisting;
}

void ClsEmail::put_OverwriteExisting(bool on) {
    CritSecExitor lock(this);
    common().m_overwriteExisting = on;
}

bool ClsEmail::saveAttachedFile(int index, const XString& dirPath, LogBase& log) {
    CritSecExitor lock(this);
    log.LogDataLong("index", index);
    Email2* attachment = findAttachment(index, log);
    return attachment && Saver(dirPath, common().m_overwriteExisting, log).saveAttachment(*attachment);
}

bool ClsEmail::saveBesideOthers(const XString& dirPath, StringBuffer& name, const DataBuffer& bytes, LogBase& log) {
    Saver saver(dirPath, false, log);
    return saver.openDirectory() && saver.saveUnlessThere(name, bytes);
}

bool ClsEmail::SaveAttachedFile(int index, const XString& dirPath) {
    MethodCall call(*this, "SaveAttachedFile");
    return call.ends(saveAttachedFile(index, dirPath, m_log));
}

bool ClsEmail::SaveAllAttachments(const XString& dirPath) {
    constexpr int kMostAttachments = 50000;
    MethodCall call(*this, "SaveAllAttachments");
    m_root->warnOfMissingAttachments(m_log);
    const int count = getNumAttachments();
    if (count == 0) m_log.LogInfo("No attachments to save.");
    if (count > kMostAttachments) {
        m_log.LogInfo("Invalid number of attachments");
        m_log.LogDataLong("NumAttach", count);
        return call.ends(false);
    }
    ExtPtrArray attachments;  // the tree's own list is made anew after every change of a name
    for (int i = 0; i < count; i++) attachments.appendPtr(m_root->getAttachment(i));
    Saver saver(dirPath, common().m_overwriteExisting, m_log);
    int numSaved = 0;
    for (int i = 0; i < attachments.getSize(); i++) {
        LogContextExitor context(m_log, "saveAttachedFile");
        numSaved += saver.saveAttachment(*nodeAt(attachments, i));
    }
    m_log.LogDataLong("numAttachments", count);
    m_log.LogDataLong("numSaved", numSaved);
    if (const int numMessages = m_root->getNumAttachedMessages()) {
        StringBuffer warning;
        warning.append_d("Attached e-mails aren't among the files. GetAttachedMessage returns them: %d", numMessages);
        m_log.LogDataSb("warning", warning);
    }
    return call.ends(numSaved == count);
}

bool ClsEmail::SaveRelatedItem(int index, const XString& dirPath) {
    MethodCall call(*this, "SaveRelatedItem");
    Email2* item = findRelatedItem(index);
    Saver saver(dirPath, common().m_overwriteExisting, m_log);
    for (int i = 0; item && i < index; i++) saver.keepForOther(Saver::nameOfRelated(*m_root->getRelatedItem(i), i));
    return call.ends(item && saver.saveRelatedItem(*item, index));
}

// ---- For a browser ----

bool ClsEmail::get_UnpackUseRelPaths() { return m_unpackUseRelPaths; }
void ClsEmail::put_UnpackUseRelPaths(bool on) { m_unpackUseRelPaths = on; }

bool ClsEmail::CreateTempMht(const XString& path, XString& out) {
    MethodCall call(*this, "CreateTempMht");
    out.clear();
    m_log.LogDataX("inPath", path);
    StringBuffer html, mht;
    getHtmlBodyUtf8(html, m_log);
    const OwnedEmail copy(m_root->cloneToMht2(html, m_log));
    if (!copy || !copy->assembleMimeBody2(mht, {}, m_log)) return call.ends(false);
    bool written;
    if (path.isEmpty()) {
        XString directory;
        FileSys::GetTemporaryPath(directory);
        written = FileSys::WriteTempFile(directory, XString("tmpMht.mht"), mht.getString(), mht.getSize(), out, &m_log);
    } else {
        written = FileSys::writeFileX(path, mht.getString(), mht.getSize(), &m_log);
        if (written) out.copyFromX(path);
    }
    m_log.LogDataX("outPath", out);
    return call.ends(written);
}

bool ClsEmail::UnpackHtml(const XString& dirPath, const XString& htmlFilename, const XString& partsDir) {
    MethodCall call(*this, "UnpackHtml");
    warnOfMoreHtml();
    Unpacking how;
    how.unpackDir = trimmedText(dirPath);
    how.htmlFilename = trimmedText(htmlFilename);
    how.partsDir = trimmedText(partsDir);
    m_log.LogDataSb("unpackDir", how.unpackDir);
    m_log.LogDataSb("htmlFilename", how.htmlFilename);
    m_log.LogDataSb("partsDir", how.partsDir);
    m_log.LogDataLong("useRelativePaths", m_unpackUseRelPaths);
    if (!m_root->getHtmlAlternative()) return failWith(m_log, "This email does not have an HTML body!");
    if (how.htmlFilename.getSize() == 0) return failWith(m_log, "HTML filename argument is empty.");
    if (how.unpackDir.getSize() == 0) how.unpackDir.append(".");
    if (how.partsDir.getSize() == 0) how.partsDir.append("html_parts");
    how.htmlPartsDir = how.partsDir;
    how.relPartUrlPaths = m_unpackUseRelPaths;
    return unpackMht(how, nullptr);
}

// With `html`, that gets the inside of the body instead of a file.
bool ClsEmail::unpackForWeb(const XString& prefix, const XString& dirPath, const XString& urlPath, bool cleanFiles,
                            DataBuffer* html) {
    warnOfMoreHtml();
    Unpacking how;
    how.unpackDir = trimmedText(dirPath);
    how.partPrefix = trimmedText(prefix);
    how.htmlPartsDir = trimmedText(urlPath);
    how.partsDir.append(".");
    how.htmlFilename.append2(how.partPrefix.getString(), "Email.html");
    m_log.LogDataSb("prefix", how.partPrefix);
    m_log.LogDataSb("saveDir", how.unpackDir);
    m_log.LogDataSb("urlPath", how.htmlPartsDir);
    m_log.LogDataLong("cleanFiles", cleanFiles);
    if (how.unpackDir.getSize() == 0) return failWith(m_log, "No save directory");
    StringBuffer path;
    if (cleanFiles) {
        _zvFilePath::join(how.unpackDir.getString(), how.partPrefix.getString(), path);
        path.append("*.*");
        m_log.LogDataSb("deletePattern", path);
        FileSys::deleteMatchingUtf8(path.getString(), false, m_log);
    }
    if (m_root->getHtmlAlternative()) return unpackMht(how, html) || failWith(m_log, "Unpack failed.");

    const Email2* plain = findPlainText();
    StringBuffer page;
    StringBuffer text;
    (plain ? plain : m_root)->getEffectiveText(text);
    page.append3("<pre>", escapedForHtml(textOf(text)).getString(), "</pre>");
    if (html) return html->append(page);
    page.prepend("<html><head><meta http-equiv=\"Content-Type\" content=\"text/html; charset=utf-8\" /></head><body>");
    path.clear();
    _zvFilePath::join(how.unpackDir.getString(), how.htmlFilename.getString(), path);
    return page.append("</body></html>") && page.saveToFileUtf8(path.getString(), &m_log);
}

bool ClsEmail::AspUnpack(const XString& prefix, const XString& dirPath, const XString& urlPath, bool cleanFiles) {
    MethodCall call(*this, "AspUnpack");
    return call.ends(unpackForWeb(prefix, dirPath, urlPath, cleanFiles, nullptr));
}

bool ClsEmail::AspUnpack2(const XString& prefix, const XString& dirPath, const XString& urlPath, bool cleanFiles,
                          DataBuffer& out) {
    MethodCall call(*this, "AspUnpack2");
    out.clear();
    return call.ends(unpackForWeb(prefix, dirPath, urlPath, cleanFiles, &out));
}

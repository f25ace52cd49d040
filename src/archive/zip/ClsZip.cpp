#include "archive/zip/ClsZip.h"

#include <algorithm>
#include <cerrno>
#include <new>

#include "archive/zip/ClsZipEntry.h"
#include "archive/zip/entries/ZipEntryMapped.h"
#include "core/text/AnsiText.h"
#include "objects/ClsBinData.h"

ClsZip* ClsZip::createNewCls() {
    auto* const system = new (std::nothrow) ZipSystem;
    ClsZip* const zip = system ? new (std::nothrow) ClsZip(system) : nullptr;
    if (!zip) delete system;
    return zip;
}

ClsZip::ClsZip(ZipSystem* system) : LockedSettings(system), m_system(system) {
    m_clsType = 28;
    m_system->incRefCount();
}

ClsZip::~ClsZip() {
    {
        CritSecExitor lock(m_system);
        m_system->clearZipSystem(m_log);
    }
    m_excludedDirs.removeAllObjects();
    m_system->decRefCount();
}

ClsZipEntry* ClsZip::Call::entryAt(unsigned int index) {
    return ends(ClsZipEntry::createNewZipEntry(*m_zip.m_system, index));
}

// ---- Properties ----

void ClsZip::put_PathPrefix(const XString& text) {
    write(m_system->pathPrefix, XString(text.getUtf8() + strspn(text.getUtf8(), "/\\")));
}

void ClsZip::put_OemCodePage(int value) {
    CritSecExitor lock(m_system);
    m_system->oemCodePage = value;
    m_system->isOemCodePageSet = true;
    m_system->namesChanged();
}

void ClsZip::put_PwdProtCharset(const XString& text) {
    write(m_system->pwdProtCharset, text);
    write(m_system->isPwdProtCharsetSet, true);
}

void ClsZip::put_ZipxDefaultAlg(const XString& text) {
    // There is no compressor for Deflate64. Deflate data must not bear its number: readers would decode other bytes.
    static constexpr std::pair<const char*, int> kMethods[] = {{"deflate", Zip::kDeflated},
                                                               {"deflate64", Zip::kDeflated},
                                                               {"ppmd", Zip::kPpmd},
                                                               {"lzma", Zip::kLzma},
                                                               {"bzip2", Zip::kBzip2}};
    CritSecExitor lock(m_system);
    XString& name = m_system->zipxDefaultAlg;
    name.copyFromX(text);
    name.trim2();
    name.toLowerCase();
    for (const auto& [known, method] : kMethods)
        if (name.equalsUtf8(known)) m_system->zipxMethod = method;
}

int ClsZip::get_Encryption() const {
    const int kind = read(m_system->encryption);
    return kind == Zip::kTraditional ? Zip::kNoEncryption : kind;
}

void ClsZip::put_PasswordProtect(bool on) {
    CritSecExitor lock(m_system);
    if (!on && !get_PasswordProtect()) return;
    m_system->encryption = on ? Zip::kTraditional : Zip::kNoEncryption;
    m_system->isEncryptionChosen = true;
}

int ClsZip::get_NumEntries() const {
    CritSecExitor lock(m_system);
    return m_system->numZipEntries();
}

int ClsZip::get_FileCount() const {
    CritSecExitor lock(m_system);
    int count = 0;
    for (unsigned int i = 0; const ZipEntryBase* entry = m_system->zipEntryAt(i); ++i)
        count += !entry->_get_IsDirectory();
    return count;
}

void ClsZip::SetPassword(const XString& password) {
    put_DecryptPassword(password);
    put_EncryptPassword(password);
}

void ClsZip::SetCompressionLevel(int level) {
    Call call(*this, "SetCompressionLevel");
    m_log.LogDataLong("level", level);
    m_system->level = std::clamp(level, 0, 9);
    for (unsigned int i = 0; ZipEntryBase* entry = m_system->zipEntryAt(i); ++i) {
        entry->m_level = m_system->level;
        if (level <= 0) entry->m_method = Zip::kStored;
    }
}

void ClsZip::AddNoCompressExtension(const XString& extension) {
    CritSecExitor lock(m_system);
    m_system->noCompressExtensions.insert(ZipSettings::extensionKey(extension.getUtf8()));
}

void ClsZip::RemoveNoCompressExtension(const XString& extension) {
    CritSecExitor lock(m_system);
    const std::string key = ZipSettings::extensionKey(extension.getUtf8());
    if (key == "*") m_system->noCompressExtensions.clear();
    m_system->noCompressExtensions.erase(key);
}

bool ClsZip::IsNoCompressExtension(const XString& extension) {
    CritSecExitor lock(m_system);
    return m_system->isNoCompressExtension(extension.getUtf8());
}

// ---- Opening ----

// The comment of one archive is none of the next.
void ClsZip::forgetReadComment() {
    if (!m_isCommentSet) m_comment.clear();
}

bool ClsZip::newZip(const XString& path, LogBase& log) {
    if (!m_system->clearZipSystem(log)) return false;
    forgetReadComment();
    m_unread.clear();
    return m_fileName.copyFromX(path);
}

bool ClsZip::NewZip(const XString& path) {
    Call call(*this, "NewZip");
    m_sawZip64 = false;
    return call.ends(newZip(path, m_log));
}

void ClsZip::CloseZip() {
    Call call(*this, "CloseZip");
    m_system->clearZipSystem(m_log);
}

bool ClsZip::openFromMemData(std::unique_ptr<ZipArchive> archive, LogBase& log) {
    LogContextExitor context(log, "openFromMemData");
    const bool ok = archive->readDirectory(log);
    m_sawZip64 = archive->end().isZip64;
    if (archive->comment().empty()) {
        forgetReadComment();
    } else {
        m_storedComment = archive->comment();
        DataBuffer bytes;
        bytes.borrowData(m_storedComment.data(), static_cast<unsigned int>(m_storedComment.size()));
        XString comment;
        setUnnamed(bytes, comment);
        m_isCommentSet = m_isCommentSet && comment.equalsX(m_comment);
        m_comment.copyFromX(comment);
    }
    // Also after a failure: what stands in front of the damage can still be extracted.
    m_system->addArchive(std::move(archive));
    if (!ok) return false;
    m_system->initializeEncryptionProp();
    m_system->isEncryptionChosen = false;
    if (m_system->encryption == Zip::kNoEncryption) return true;
    log.LogDataLong("encryption", m_system->encryption);
    log.LogDataLong("keyLength", m_system->keyLength);
    return true;
}

bool ClsZip::openZip(const XString& path, bool keepEntries, LogBase& log) {
    LogContextExitor context(log, "openZip");
    log.LogDataX("zipPath", path);
    log.LogDataLong("oemCodePage", m_system->oemCodePage);
    if (!keepEntries && !m_system->clearZipSystem(log)) return false;
    m_sawZip64 = false;
    if (&path != &m_fileName) m_fileName.copyFromX(path);
    if (path.isEmpty()) return failWith(log, "No path is given.");
    auto archive = std::make_unique<ZipArchive>();
    const bool isOpen = archive->openFile(path.getUtf8(), log);
    if (&path != &m_fileName) m_unread.clear();  // else WriteZip reads what it has written
    if (isOpen ? !archive->mayBeRead() : errno != ENOENT) m_unread.copyFromX(path);
    return isOpen && openFromMemData(std::move(archive), log);
}

bool ClsZip::OpenZip(const XString& path, ProgressEvent*) {
    Call call(*this, "OpenZip");
    if (path.endsWithUtf8(".gz", false))
        m_log.LogError(
            "Warning: The .gz file extension indicates a GZip file format.  This is not the same format as a .zip "
            "archive.  Gzip compressed files should be decompressed using Zelvane.Gzip (or ZvGzip)");
    return call.ends(openZip(path, false, m_log));
}

bool ClsZip::openFromMemory(const void* data, unsigned int n, LogBase& log) {
    if (n == 0) return failWith(log, "Data length must be > 0");
    log.LogDataLong("oemCodePage", m_system->oemCodePage);
    auto archive = std::make_unique<ZipArchive>();
    return archive->openCopyOf(data, n, log) && m_system->clearZipSystem(log) &&
           openFromMemData(std::move(archive), log);
}

bool ClsZip::openBytes(const char* method, const DataBuffer& data) {
    Call call(*this, method);
    return call.ends(openFromMemory(data.getData2(), data.getSize(), m_log));
}

bool ClsZip::OpenBd(ClsBinData& data) { return openBytes("OpenBd", data.m_data); }

static std::unique_ptr<ZipArchive> openWhole(const XString& path, LogBase& log) {
    log.LogDataX("zipPath", path);
    auto archive = std::make_unique<ZipArchive>();
    if (archive->openFile(path.getUtf8(), log) && archive->readDirectory(log)) return archive;
    log.LogError("Failed to open zip.");
    return nullptr;
}

bool ClsZip::AppendZip(const XString& path) {
    Call call(*this, "AppendZip");
    std::unique_ptr<ZipArchive> archive = openWhole(path, m_log);
    if (!archive) return call.ends(false);
    m_system->addArchive(std::move(archive));
    if (m_system->encryption == Zip::kNoEncryption) m_system->initializeEncryptionProp();
    return call.ends(true);
}

bool ClsZip::IsPasswordProtected(const XString& path) {
    Call call(*this, "IsPasswordProtected");
    ZipSystem other;
    if (std::unique_ptr<ZipArchive> archive = openWhole(path, m_log)) other.addArchive(std::move(archive));
    other.initializeEncryptionProp();
    m_log.LogDataLong("passwordProtected", other.encryption == Zip::kTraditional);
    return other.encryption == Zip::kTraditional;
}

bool ClsZip::VerifyPassword() {
    Call call(*this, "VerifyPassword");
    m_log.LogDataLong("NumEntries", m_system->numZipEntries());
    for (unsigned int i = 0; ZipEntryBase* entry = m_system->zipEntryAt(i); ++i) {
        const ZipEntryInfo* const info = entry->info();
        if (!info || !(info->isAes() || info->isTraditional())) continue;
        const bool isValid = static_cast<ZipEntryMapped*>(entry)->verifyPassword(m_log);
        m_log.LogInfo(isValid ? "Password is valid" : "Password is NOT valid.");
        return isValid;
    }
    return true;
}

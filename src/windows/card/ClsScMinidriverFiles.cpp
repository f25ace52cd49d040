// The card's files, and what is remembered of them.
#include <algorithm>
#include <cstring>

#include "objects/ClsBinData.h"
#include "objects/ClsStringTable.h"
#include "pki/x509/Certificate.h"
#include "windows/card/ScMinidriverMethod.h"

using namespace cardmod;

namespace {

constexpr char kKeyDirectory[] = "mscp", kMapFile[] = "cmapfile";

// A caller's directory as the module wants it: null is the root.
class Directory {
  public:
    explicit Directory(const XString& name) : m_name(name.getUtf8()) { m_name.trim2(); }
    operator const char*() const { return m_name.getSize() ? m_name.getString() : nullptr; }

  private:
    StringBuffer m_name;
};

void logPath(const char* dir, const char* file, LogBase& log) {
    log.LogData("dirName", dir ? dir : "(root)");
    log.LogData("fileName", file);
}

}  // namespace

// Cards don't tell upper case from lower.
void ClsScMinidriver::dropCached(const char* dir, const char* file) {
    if (!dir || !keyword(dir).equals(kKeyDirectory)) return;
    const StringBuffer name = keyword(file);
    if (name.equals(kMapFile)) m_map.m_bytes.clear();
    if (auto entry = m_certs.extract(name.getString())) entry.mapped()->decRefCount();
}

bool ClsScMinidriver::cardReadFile(const char* dir, const char* file, Dword& status, DataBuffer& out, LogBase& log) {
    out.clear();
    status = kOk;
    if (!isAcquired(m_card.readFile, log)) return false;
    logPath(dir, file, log);
    Byte* data = nullptr;
    Dword size = 0;
    status = call(m_card, m_card.readFile, dir, file, 0, &data, &size);
    if (!succeeded(status, log)) {
        if (data) log.LogDataUint32("pcbData", size);
        return false;
    }
    const Returned owner(data);
    return !data || !size || out.append(data, size) || failWith(log, "Failed to copy received data.");
}

bool ClsScMinidriver::cardWriteFile(const char* dir, const char* file, const DataBuffer& data, LogBase& log) {
    constexpr Dword kAllReadUserWrites = 1;
    if (!isAcquired(m_card.writeFile, log)) return false;
    logPath(dir, file, log);
    dropCached(dir, file);
    const auto write = [&] { return call(m_card, m_card.writeFile, dir, file, 0, data.getData2(), data.getSize()); };
    Dword status = write();
    if (status == kFileNotFound && m_card.createFile) {
        status = call(m_card, m_card.createFile, dir, file, data.getSize(), kAllReadUserWrites);
        if (status == kOk) status = write();
    }
    if (!succeeded(status, log)) return false;
    if (dir && strcmp(dir, kKeyDirectory) == 0 && strcmp(file, kMapFile) == 0) m_map.m_bytes.append(data);
    return true;
}

bool ClsScMinidriver::cardDeleteFile(const char* dir, const char* file, LogBase& log) {
    if (!isAcquired(m_card.deleteFile, log)) return false;
    logPath(dir, file, log);
    dropCached(dir, file);
    return succeeded(call(m_card, m_card.deleteFile, dir, file, 0), log);
}

template <typename Take>
bool ClsScMinidriver::enumFiles(const char* dir, LogBase& log, Take take) {
    Byte* list = nullptr;
    Dword size = 0;
    if (!isAcquired(m_card.enumFiles, log) || !succeeded(call(m_card, m_card.enumFiles, dir, &list, &size, 0), log))
        return false;
    const Returned owner(list);
    for (Dword at = 0; list && at < size && list[at];) {
        const std::string name(list + at, std::find(list + at, list + size, 0));
        if (log.m_verboseLogging) log.LogData("filename", name.c_str());
        if (!take(name)) return false;
        at += static_cast<Dword>(name.size()) + 1;
    }
    return true;
}

bool ClsScMinidriver::enumMscpCertFiles(Names& names, LogBase& log) {
    return enumFiles(kKeyDirectory, log, [&](const std::string& name) {
        names.insert(keyword(name.c_str()).getString());
        return true;
    });
}

bool ClsScMinidriver::ReadFile(const XString& dirName, const XString& fileName, ClsBinData& out) {
    Method method(*this, "ReadFile");
    Dword status;
    return method.ends(cardReadFile(Directory(dirName), fileName.getUtf8(), status, out.m_data, m_log));
}

bool ClsScMinidriver::WriteFile(const XString& dirName, const XString& fileName, ClsBinData& data) {
    MethodCall method(*this, "WriteFile");
    return method.ends(cardWriteFile(Directory(dirName), fileName.getUtf8(), data.m_data, m_log));
}

bool ClsScMinidriver::CardDeleteFile(const XString& dirName, const XString& fileName) {
    Method method(*this, "CardDeleteFile");
    return method.ends(cardDeleteFile(Directory(dirName), fileName.getUtf8(), m_log));
}

bool ClsScMinidriver::EnumFiles(const XString& dirName, ClsStringTable& out) {
    Method method(*this, "EnumFiles");
    out.Clear();
    return method.ends(enumFiles(Directory(dirName), m_log,
                                 [&](const std::string& name) { return out.appendUtf8(name.c_str(), m_log); }));
}

// ---- The map and the certificates ----

bool ClsScMinidriver::readCmapFile(Dword& status, LogBase& log) {
    status = kOk;
    if (m_map.m_bytes.empty() && !cardReadFile(kKeyDirectory, kMapFile, status, m_map.m_bytes, log)) return false;
    log.LogDataLong("numContainerMapRecords", m_map.size());
    return true;
}

bool ClsScMinidriver::readCmapFile(LogBase& log) {
    Dword status;
    return readCmapFile(status, log);
}

bool ClsScMinidriver::writeCmapFile(const ContainerMap& map, LogBase& log) {
    return cardWriteFile(kKeyDirectory, kMapFile, map.m_bytes, log) || failWith(log, "Failed to update cmapfile.");
}

const Certificate* ClsScMinidriver::cachedCert(int index, KeyUse use, LogBase& log) {
    const StringBuffer name = CardCertFile::name(index, use);
    if (const auto known = m_certs.find(name.getString()); known != m_certs.end()) return known->second;
    Dword status;
    DataBuffer file, der;
    if (!cardReadFile(kKeyDirectory, name.getString(), status, file, log) || !CardCertFile::unpack(file, der, log)) {
        log.LogError("Failed to get the uncompressed cert file.");
        return nullptr;
    }
    Certificate* cert = Certificate::createFromDer2(der.getData2(), der.getSize(), nullptr, log);
    if (!cert) {
        log.LogError("Unable to get cert ptr.");
        return nullptr;
    }
    cert->incRefCount();
    return m_certs[name.getString()] = cert;
}

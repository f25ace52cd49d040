// The ZIP object writes self-extracting programs, and extracts them.
#include "archive/zip/ClsZip.h"
#include "archive/zip/entries/ZipEntryFile.h"
#include "archive/zip/format/ZipEntryInfo.h"
#include "archive/zip/ZipEvents.h"
#include "core/files/FileSys.h"
#include "core/platform/FileStatus.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "windows/formats/ExeImage.h"
#include "windows/sfx/SfxConfig.h"
#include "windows/sfx/SfxExtractor.h"
#include "windows/zip/ReplaceFile.h"
#include "windows/zip/SfxRuntime.h"

using SimpleArchive::Entry;

static constexpr char kWriterVersion[] = "15.0.0";  // as existing archives have it, whatever the library's version

// ---- Entries ----

// Its time and attributes: those of the file on the disk, those in its archive, or else those of something new.
static bool describe(ZipSystem& system, const ZipEntryBase& from, Entry& entry, LogBase& log) {
    const bool isDirectory = from._get_IsDirectory();
    entry.type = isDirectory ? Entry::kDirectory : Entry::kFile;
    if (std::string within; from.getPathWithin(false, within) && !within.empty())
        entry.name = system.windowsPathFor(within, isDirectory, false) + (isDirectory ? "/" : "");
    else
        entry.name = from._get_FileNameUtf8();  // which nobody extracts
    if (from.kind() == ZipEntryBase::kMapped) {
        const ZipEntryBase::DosTime time = from.dosTime();
        entry.localTime.fromUnixTime32(ZelvaneFileTime::dosDateTimeToUnixTime32(time.date, time.time));
        entry.attributes = from.info()->record.externalAttributes & 0xFF;
        return true;
    }
    entry.localTime.getCurrentGmt();
    entry.attributes = entry.type == Entry::kFile ? Entry::kArchiveAttribute : Entry::kDirectoryAttribute;
    if (from.kind() == ZipEntryBase::kFile) {
        FileStatus status;
        if (Psdk::zv_stat(static_cast<const ZipEntryFile&>(from).localPath(), &status) != 0) {
            log.LogLastErrorOS();
            return false;
        }
        entry.type = status.type == FileStatus::kDirectory ? Entry::kDirectory : Entry::kFile;
        entry.localTime.fromUnixTime64(status.modified);
        entry.attributes = status.attributes;
    }
    entry.localTime.toLocalFileTime_careful();
    return true;
}

static bool appendToSimpleArchive(ZipSystem& system, ZipEntryBase& from, SimpleArchive::Writer& writer,
                                  ProgressMonitor& monitor, LogBase& log) {
    LogContextExitor context(log, "appendToSimpleArchive");
    Entry entry;
    if (!describe(system, from, entry, log) || monitor.abortCheck(log)) return false;
    if (log.m_verboseLogging && from.kind() == ZipEntryBase::kMapped) {
        log.LogData("zipEntryFilename", entry.name.c_str());
        log.LogDataLong("isDirectory", entry.type == Entry::kDirectory);
        log.LogDataInt64("compressedSize64", from._get_CompressedLength64());
        log.LogDataInt64("uncompressedSize64", from._get_UncompressedLength64());
    }
    if (entry.type == Entry::kDirectory) return writer.appendDirEntry(entry);

    const char* const telling =
        from.kind() == ZipEntryBase::kFile ? static_cast<ZipEntryFile&>(from).localPath() : entry.name.c_str();
    _zvIoParams params(&monitor);
    return writer.appendFile(entry, SimpleArchive::Writer::isCompressible(telling),
                             [&](_zvOutput& output) { return from._inflateToOutput(output, params, log); });
}

static bool appendEntries(ZipSystem& system, SimpleArchive::Writer& writer, ProgressMonitor& monitor, LogBase& log) {
    const unsigned int count = system.numZipEntries();  // events may add more, which wait for the next write
    for (unsigned int i = 0; i < count; ++i) {
        ZipEntryBase& entry = *system.zipEntryAt(i);
        if (appendToSimpleArchive(system, entry, writer, monitor, log)) continue;
        log.LogError("Failed to append Nth file/directory to EXE.");
        log.LogData("fileOrDirName", entry._get_FileNameUtf8().c_str());
        return false;
    }
    return true;
}

static int64_t sumOfSizes(const ZipSystem& system) {
    uint64_t total = 0;
    for (unsigned int i = 0; const ZipEntryBase* entry = system.zipEntryAt(i); ++i)
        total =
            std::min<uint64_t>(total + std::min<uint64_t>(entry->_get_UncompressedLength64(), INT64_MAX), INT64_MAX);
    return total;
}

// ---- Writing ----

struct ClsZip::ExeEncryption {
    bool isOn;
    int keyLength;
    const XString& password;
};

static bool writeConfig(const SfxConfig& config, SimpleArchive::Writer& writer, LogBase& log) {
    XString xml;
    StringBuffer forLog;
    config.getXml(xml);
    config.getXmlForLog(forLog);
    log.LogXml(forLog.getString());
    return writer.writeArg(SfxConfig::kArgument, xml.getUtf8()) && writer.writeArgsEnd();
}

bool ClsZip::writeExeToOutput2(DataBuffer& image, _zvOutput& output, const ExeEncryption& encryption,
                               ProgressEvent* event) {
    LogContextExitor context(m_log, "writeExeToOutput2");
    ZipSystem::Pass pass(*m_system);
    ProgressMonitor monitor(event, m_heartbeatMs, m_percentDoneScale, sumOfSizes(*m_system));
    monitor.m_holdFinalPercent = true;
    SimpleArchive::Writer writer(output, m_log);
    if (encryption.isOn && !writer.setEncryption(encryption.keyLength, encryption.password.getUtf8()))
        return failWith(m_log, "Need password to write encrypted EXE");
    if (!SfxRuntime::customizeExeVersion(image, sfxConfig(), m_log) || !output.writeDbPM(image, &monitor, m_log))
        return false;
    if (!writer.writeHeader()) return failWith(m_log, "Failed to write header.");
    // Without its end marker, what a failure leaves can't pass for a whole archive.
    if (!writeConfig(sfxConfig(), writer, m_log) || !appendEntries(*m_system, writer, monitor, m_log) ||
        !writer.writeEndMarker())
        return false;
    monitor.consumeRemaining(m_log);
    return true;
}

// An icon that can't be used is no failure: the image stays as it is.
static bool putIconInto(DataBuffer& image, ExeImage& exe, const XString& iconFile, LogBase& log) {
    if (!exe.replaceIcon(iconFile.getUtf8(), 0, log)) {
        log.LogError("Failed to use custom icon");
        log.LogDataX("iconFile", iconFile);
        return true;
    }
    image.clear();
    OutputDataBuffer output(&image);
    return exe.writeExe(output, log);
}

bool ClsZip::writeExeToOutput(_zvOutput& output, ProgressEvent* event) {
    LogContextExitor context(m_log, "writeExeToOutput");
    raiseStage(event, &ProgressEvent::pevWriteZipBegin, "writeExeBegin");
    DataBuffer image;
    if (!SfxRuntime::getRuntime(image)) return false;
    m_log.LogDataUint32("SfxRuntimeSize", image.getSize());

    if (XString iconFile; sfxConfig().getParam(SfxConfig::kIconFile, iconFile) && !iconFile.isEmpty()) {
        if (const std::unique_ptr<ExeImage> exe = ExeImage::loadExe(image, m_log)) {
            if (!putIconInto(image, *exe, iconFile, m_log)) return false;
        } else {
            m_log.LogError("Failed to load EXE image.");
            m_log.LogInfo("Proceeding without custom icon...");
        }
    }
    const ExeEncryption encryption{m_system->encryption != Zip::kNoEncryption, m_system->keyLength,
                                   m_system->encryptPassword};
    const bool ok = writeExeToOutput2(image, output, encryption, event);
    raiseStage(event, &ProgressEvent::pevWriteZipEnd, "writeExeEnd");
    return ok;
}

bool ClsZip::WriteExe(const XString& path, ProgressEvent* event) {
    Call call(*this, "WriteExe");
    sfxConfig().setParam(SfxConfig::kVersionCreatedBy, kWriterVersion);
    const auto write = [&](_zvOutput& output) { return writeExeToOutput(output, event); };
    return call.ends(replaceExeFile(path, "Failed to create output EXE", m_log, write));
}

bool ClsZip::WriteExeToMemory(DataBuffer& out, ProgressEvent* event) {
    Call call(*this, "WriteExeToMemory");
    sfxConfig().setParam(SfxConfig::kVersionCreatedBy, kWriterVersion);
    OutputDataBuffer output(&out);
    return call.ends(output.seekToEnd(m_log) && writeExeToOutput(output, event));
}

static bool loadHousing(const XString& path, const SfxConfig& config, DataBuffer& image, LogBase& log) {
    XString iconFile;
    config.getParam(SfxConfig::kIconFile, iconFile);
    const bool isLoaded = image.loadFileX(path, log);
    if (iconFile.isEmpty()) return isLoaded || failWith(log, "Failed to load EXE housing.");

    const std::unique_ptr<ExeImage> exe = isLoaded ? ExeImage::loadExe(image, log) : nullptr;
    if (!exe) {
        log.LogError("Failed to load image for icon insertion.");
        log.LogDataX("exeFilename", path);
        return false;
    }
    return putIconInto(image, *exe, iconFile, log) ||
           failWith(log, "Failed to write EXE housing after icon was added.");
}

bool ClsZip::WriteExe2(const XString& exePath, const XString& outPath, bool encrypt, int keyLength,
                       const XString& password, ProgressEvent* event) {
    Call call(*this, "WriteExe2");
    SfxConfig& config = sfxConfig();
    config.setParam(SfxConfig::kVersionCreatedBy, kWriterVersion);
    XString currentDir;
    FileSys::getCurrentDir(currentDir);
    m_log.LogDataX("CurrentDir", currentDir);
    m_log.LogDataX("ExeOutFilename", outPath);
    m_log.LogDataLong("bEncrypt", encrypt);
    if (encrypt) m_log.LogDataLong("keyLength", keyLength);
    config.setNumber(SfxConfig::kEncryption, encrypt);
    config.setNumber(SfxConfig::kKeyLength, keyLength);

    DataBuffer image;
    const auto write = [&](_zvOutput& output) {
        return writeExeToOutput2(image, output, {encrypt, keyLength, password}, event);
    };
    return call.ends(loadHousing(exePath, config, image, m_log) &&
                     replaceExeFile(outPath, "Failed to create output EXE", m_log, write));
}

// ---- Extracting ----

bool ClsZip::extractExe(const XString& exePath, const XString& dir, ProgressEvent* event) {
    LogContextExitor context(m_log, "extractExe");
    raiseInfo(event, "unzipBegin", "unzipBegin");
    _zvFileDataSource file;
    if (!file.openDataSourceFile(exePath, m_log)) return failWith(m_log, "Failed to open exe");
    const long long size = file.getFileSize64(&m_log);
    if (size < 0) return failWith(m_log, "Failed to get exe file size");
    ProgressMonitor monitor(event, m_heartbeatMs, m_percentDoneScale, size);
    monitor.m_holdFinalPercent = true;

    SimpleArchive::Reader reader(file, &monitor, m_log);
    if (!reader.open()) return false;
    if (reader.isEncrypted() && !reader.checkPassword(m_system->decryptPassword))
        return failWith(m_log, "Decryption password is incorrect.");
    // The search has read ahead, so counting begins only now.
    file.m_consumeProgress = true;
    const bool ok = !monitor.consumeProgress(file.getFilePointer64(&m_log), m_log) &&
                    SfxExtractor(reader, &monitor, m_log).extractAll(dir.getUtf8());
    if (ok) monitor.consumeRemaining(m_log);
    raiseInfo(event, "unzipEnd", "unzipEnd");
    return ok;
}

bool ClsZip::ExtractExe(const XString& exePath, const XString& dir, ProgressEvent* event) {
    Call call(*this, "ExtractExe");
    return call.ends(extractExe(exePath, dir, event));
}

#include "archive/zip/entries/ZipEntryBase.h"

#include <algorithm>

#include "archive/zip/format/ZipEntryInfo.h"
#include "archive/zip/ZipSystem.h"
#include "core/files/_zvFilePath.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "crypto/random/ZelvaneRand.h"

ZipEntryBase::DosTime ZipEntryBase::DosTime::of(const ZelvaneSysTime& time) {
    ZelvaneSysTime local;
    local.copyFrom(time);
    DosTime dos;
    local.toDosDateTime(true, dos.date, dos.time);
    return dos;
}

ZipEntryBase::DosTime ZipEntryBase::DosTime::now() {
    ZelvaneSysTime time;
    time.getCurrentLocal();
    return of(time);
}

void ZipEntryBase::DosTime::toLocal(ZelvaneSysTime& out) const {
    out.fromDosDateTime(date, time);
    _zvDateParser::checkFixSystemTime(out);
}

ZipEntryBase::ZipEntryBase(ZipSystem& system, Kind kind)
    : m_system(system), m_kind(kind), m_id(ZelvaneRand::getUniqueCounter32()) {
    if (m_id == 0) m_id = ZelvaneRand::getUniqueCounter32();
    if (system.zipx) m_method = system.zipxMethod;
}

void ZipEntryBase::copyFrom(const ZipEntryBase& other) {
    m_id = other.m_id;
    m_name = other.m_name ? *other.m_name : other._get_FileNameUtf8();
    if (const std::string comment = other._get_Comment(); !comment.empty()) m_comment = comment;
    m_time = other.m_time;
    m_textFlag = other.textFlag();
    m_level = other.m_level;
    m_madeBy = other.m_madeBy;
    m_attributes = other.m_attributes;
    m_former = std::make_unique<Former>(other.m_former ? *other.m_former : Former());
    if (const ZipEntryInfo* const info = other.info()) {
        m_former->owner = Zip::block(info->extra, Zip::kUnixOwnerBlock);
        if (!other.m_name && info->isNameGuessed()) m_former->guessedName = other.rawName();
        m_former->protection = info->protection();
    }
    const int method = other._get_CompressionMethod();
    const bool isWritten =
        method == Zip::kStored || method == Zip::kBzip2 || method == Zip::kLzma || method == Zip::kPpmd;
    if (!m_system.zipx && isWritten && (!other.info() || other.info()->record.size > 0)) m_method = method;
}

Zip::Protection ZipEntryBase::protection() const {
    if (m_system.encryption != Zip::kNoEncryption || m_system.isEncryptionChosen)
        return {m_system.encryption, m_system.keyLength};
    return m_former ? m_former->protection : Zip::Protection();
}

bool ZipEntryBase::getPathWithin(bool isFlat, std::string& within) const {
    const std::string full = _get_FileNameUtf8();
    return full.find('\0') == full.npos &&
           Zip::appendResolved(std::string_view(full).substr(isFlat ? full.rfind('/') + 1 : 0), within) &&
           _zvFilePath::staysBelow(within.c_str());  // nor for whoever takes '\\' for a separator
}

void ZipEntryBase::put_FileName(const char* name) {
    const std::string former = _get_FileNameUtf8();
    m_name = Zip::withSlashes(name);
    if (m_former) m_former->guessedName.clear();
    m_system.nameChanged(*this, former);
}

uint64_t ZipEntryBase::_get_CompressedLength64() const {
    return info() ? info()->record.compressedSize : _get_UncompressedLength64();
}

int ZipEntryBase::_get_CompressionLevel() const {
    if (!info()) return m_level;
    return info()->actualMethod == Zip::kStored ? 0 : ZipSettings::kDefaultLevel;  // no archive tells the level
}

std::optional<bool> ZipEntryBase::textFlag() const {
    const bool wasText = info() && (info()->record.internalAttributes & Zip::kText);
    if (!m_textFlag.has_value() && wasText) return true;
    return m_textFlag;
}

int ZipEntryBase::_get_CompressionMethod() const { return info() ? info()->actualMethod : m_method; }

bool ZipEntryBase::inflateToDb(DataBuffer& out, _zvIoParams& params, LogBase& log) {
    constexpr uint64_t kMostOnTrust = 64 << 20, kAhead = 1024;  // decoders need some room behind the last byte
    const unsigned int before = out.getSize();
    out.getAppendPtr(std::min(_get_UncompressedLength64(), kMostOnTrust) + kAhead);
    OutputDataBuffer output(&out);
    output.m_consumeProgress = true;
    if (_inflateToOutput(output, params, log)) return true;
    out.shorten(out.getSize() - before);
    return false;
}

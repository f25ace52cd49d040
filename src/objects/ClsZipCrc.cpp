#include "objects/ClsZipCrc.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/strings/chars/CStrings.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

ClsZipCrc* ClsZipCrc::createNewCls() { return new (std::nothrow) ClsZipCrc; }

// Waits for a call that is still running.
void ClsZipCrc::dotNetDispose() { CritSecExitor lock(this); }

void ClsZipCrc::BeginStream() {
    CritSecExitor lock(this);
    m_crc.beginStream();
}

void ClsZipCrc::MoreData(const DataBuffer& data) {
    CritSecExitor lock(this);
    m_crc.moreData(data.getData2(), data.getSize());
}

unsigned int ClsZipCrc::EndStream() const {
    CritSecExitor lock(this);
    return m_crc.endStream();
}

unsigned int ClsZipCrc::CalculateCrc(const DataBuffer& data) {
    MethodCall call(*this, "CalculateCrc");
    m_log.LogDataUint32("szInput", data.getSize());
    return ZipCRC::getCRC(data.getData2(), data.getSize());
}

unsigned int ClsZipCrc::CrcBd(const ClsBinData& data) {
    MethodCall call(*this, "CrcBd");
    return ZipCRC::getCRC(data.m_data.getData2(), data.m_data.getSize());
}

unsigned int ClsZipCrc::crcOfText(const XString& text, const XString& charset) {
    DataBuffer bytes;
    text.getConverted(charset.getUtf8(), bytes);
    const unsigned int crc = ZipCRC::getCRC(bytes.getData2(), bytes.getSize());
    if (m_log.m_verboseLogging) m_log.LogDataUint32("crc", crc);
    return crc;
}

unsigned int ClsZipCrc::CrcString(const XString& text, const XString& charset) {
    MethodCall call(*this, "CrcString");
    return crcOfText(text, charset);
}

unsigned int ClsZipCrc::CrcSb(const ClsStringBuilder& text, const XString& charset) {
    MethodCall call(*this, "CrcSb");
    return crcOfText(text.m_str, charset);
}

unsigned int ClsZipCrc::FileCrc(const XString& path, ProgressEvent* progress, bool* succeeded) {
    MethodCall call(*this, "FileCrc");
    bool ok = false;
    unsigned int crc = 0;
    const long long size = FileSys::fileSizeX_64(path, &m_log, ok);
    if (ok) {
        ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, size);
        ok = ZipCRC::fileCRC(path, monitor.getPm(), crc, m_log);
        if (ok) monitor.consumeRemaining(m_log);
    }
    logSuccessFailure(ok);
    if (succeeded) *succeeded = ok;
    return crc;
}

bool ClsZipCrc::ToHex(unsigned int crc, XString& out) {
    char digits[9];
    zv_08X(crc, digits);
    return out.appendUsAscii(digits);
}

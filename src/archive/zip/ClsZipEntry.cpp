#include "archive/zip/ClsZipEntry.h"

#include <algorithm>
#include <new>

#include "archive/zip/entries/ZipEntryData.h"
#include "archive/zip/entries/ZipEntryMapped.h"
#include "archive/zip/ZipExtractor.h"
#include "archive/zip/ZipSystem.h"
#include "core/base/CritSecExitor.h"
#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "core/strings/ConvertText.h"
#include "core/text/_zvCharset.h"
#include "core/text/EncodingConvert.h"
#include "core/time/_zvDateParser.h"
#include "objects/ClsBinData.h"
#include "objects/ClsDateTime.h"
#include "objects/ClsStringBuilder.h"
#include "objects/stream/ClsStream.h"
#include "objects/stream/OutputStream.h"

ClsZipEntry::ClsZipEntry(ZipSystem* system, unsigned int id, unsigned int index)
    : m_system(system), m_id(id), m_index(index) {
    m_clsType = 26;
    if (m_system) m_system->incRefCount();
}

ClsZipEntry::~ClsZipEntry() {
    if (m_system) m_system->decRefCount();
}

ClsZipEntry* ClsZipEntry::createNewCls() { return new (std::nothrow) ClsZipEntry(nullptr, 0, 0); }

ClsZipEntry* ClsZipEntry::createNewZipEntry(ZipSystem& system, unsigned int index) {
    const ZipEntryBase* const entry = system.zipEntryAt(index);
    return entry ? new (std::nothrow) ClsZipEntry(&system, entry->getEntryId(), index) : nullptr;
}

// The handle's entry, if it is still there, with its archive locked.
class ClsZipEntry::Found {
  public:
    explicit Found(const ClsZipEntry* handle)
        : m_lock(handle->m_system),
          m_entry(handle->m_system ? handle->m_system->getZipEntry2(handle->m_id, handle->m_index) : nullptr) {}
    explicit operator bool() const { return m_entry != nullptr; }
    ZipEntryBase* operator->() const { return m_entry; }
    ZipEntryBase& operator*() const { return *m_entry; }

  private:
    CritSecExitor m_lock;
    ZipEntryBase* const m_entry;
};

// ---- Properties ----

int ClsZipEntry::get_EntryID() const { return Found(this) ? m_id : 0; }

int ClsZipEntry::get_EntryType() const {
    const Found entry(this);
    return entry ? entry->kind() : 0;
}

void ClsZipEntry::get_FileName(XString& out) const {
    if (const Found entry{this}) out.setFromUtf8(entry->_get_FileNameUtf8().c_str());
}

void ClsZipEntry::put_FileName(const XString& name) {
    if (const Found entry{this}) entry->put_FileName(name.getUtf8());
}

void ClsZipEntry::get_FileNameHex(XString& out) const {
    const Found entry(this);
    if (!entry) return;
    const std::string name = entry->rawName();
    out.clear();
    out.appendHexDataNoWS(name.data(), name.size());
}

void ClsZipEntry::get_Comment(XString& out) const {
    if (const Found entry{this}) out.setFromUtf8(entry->_get_Comment().c_str());
}

void ClsZipEntry::put_Comment(const XString& comment) {
    if (const Found entry{this}) entry->_put_Comment(comment.getUtf8());
}

static unsigned int saturated(int64_t size) { return std::min<int64_t>(size, Zip::kAllOnes32); }

int64_t ClsZipEntry::get_UncompressedLength64() const {
    const Found entry(this);
    return entry ? entry->_get_UncompressedLength64() : 0;
}

unsigned int ClsZipEntry::get_UncompressedLength() const { return saturated(get_UncompressedLength64()); }

void ClsZipEntry::get_UncompressedLengthStr(XString& out) const {
    out.clear();
    if (const Found entry{this}) out.appendInt64(entry->_get_UncompressedLength64());
}

int64_t ClsZipEntry::get_CompressedLength64() const {
    const Found entry(this);
    return entry ? entry->_get_CompressedLength64() : 0;
}

unsigned int ClsZipEntry::get_CompressedLength() const { return saturated(get_CompressedLength64()); }

void ClsZipEntry::get_CompressedLengthStr(XString& out) const {
    out.clear();
    if (const Found entry{this}) out.appendInt64(entry->_get_CompressedLength64());
}

int ClsZipEntry::get_CompressionLevel() const {
    const Found entry(this);
    return entry ? entry->_get_CompressionLevel() : 0;
}

void ClsZipEntry::put_CompressionLevel(int level) {
    if (const Found entry{this}; entry && !entry->info()) entry->m_level = level;
}

int ClsZipEntry::get_CompressionMethod() const {
    const Found entry(this);
    return entry ? entry->_get_CompressionMethod() : 0;
}

void ClsZipEntry::put_CompressionMethod(int method) {
    if (const Found entry{this}) entry->m_method = method;
}

int ClsZipEntry::get_Crc() const {
    const Found entry(this);
    return entry && entry->info() ? entry->info()->record.crc : 0;
}

bool ClsZipEntry::get_IsDirectory() const {
    const Found entry(this);
    return entry && entry->_get_IsDirectory();
}

int ClsZipEntry::get_EncryptionKeyLen() const {
    const Found entry(this);
    return entry && entry->info() ? entry->info()->keyBits : 0;
}

bool ClsZipEntry::get_TextFlag() const {
    const Found entry(this);
    return entry && entry->textFlag().value_or(false);
}

void ClsZipEntry::put_TextFlag(bool on) {
    if (const Found entry{this}) entry->m_textFlag = on;
}

void ClsZipEntry::get_FileDateTime(ZelvaneSysTime& out) const {
    if (const Found entry{this}) entry->dosTime().toLocal(out);
}

void ClsZipEntry::put_FileDateTime(const ZelvaneSysTime& time) {
    if (const Found entry{this}) entry->_put_LocalFileDateTime(time);
}

void ClsZipEntry::get_FileDateTimeStr(XString& out) const {
    const Found entry(this);
    if (!entry) return;
    ZelvaneSysTime time;
    entry->dosTime().toLocal(time);
    out.clear();
    _zvDateParser::generateDateRFC822(time, out.getUtf8Sb_rw());
}

void ClsZipEntry::put_FileDateTimeStr(const XString& text) {
    ZelvaneSysTime time;
    LogNull quiet;
    if (time.setFromRfc822String(text.getUtf8(), quiet)) put_FileDateTime(time);
}

ClsDateTime* ClsZipEntry::GetDt() {
    ClsDateTime* time = nullptr;
    if (const Found entry{this}) {
        time = ClsDateTime::createNewCls();
        if (time) entry->dosTime().toLocal(*time->getZelvaneSysTime());
    }
    if (!time) injectError("GetDt", "The entry is no longer in its archive, or that is closed.");
    return time;
}

void ClsZipEntry::SetDt(ClsDateTime& time) { put_FileDateTime(*time.getZelvaneSysTime()); }

ClsZipEntry* ClsZipEntry::NextMatchingEntry(const XString& pattern) {
    ClsZipEntry* next = nullptr;
    if (const Found entry{this})
        next = createNewZipEntry(*m_system, m_system->findMatching(pattern.getUtf8(), m_index + 1));
    if (!next) injectError("NextMatchingEntry", "There is no further entry.");
    return next;
}

// ---- The content ----

// The frame of a public method, and the steps that methods share. All fail when the entry is gone.
class ClsZipEntry::Call : public MethodCall {
  public:
    Call(ClsZipEntry& handle, const char* name, ProgressEvent* event = nullptr)
        : MethodCall(handle, name),
          m_handle(handle),
          m_log(handle.m_log),
          m_entry(&handle),
          m_monitor(event, handle.m_heartbeatMs, handle.m_percentDoneScale,
                    m_entry ? m_entry->_get_UncompressedLength64() : 0),
          m_params(&m_monitor) {
        if (!m_entry) m_log.LogError(kGone);
    }

    bool ends(bool ok) {
        if (ok) m_monitor.consumeRemaining(m_log);
        return MethodCall::ends(ok);
    }
    bool extract(const XString& dir, bool discardPaths) {
        return m_handle.extract(dir, discardPaths, m_monitor, m_log);
    }
    bool inflate(DataBuffer& out);
    bool unzipToXs(int lineEnds, const XString& charset, XString& out);
    bool unzipToStream(ClsStream& stream);
    bool replaceData(DataBuffer& data);  // takes the bytes over, and is the last step
    bool appendData(const DataBuffer& data);
    bool getCompressedData(DataBuffer& out);

  private:
    ClsZipEntry& m_handle;
    LogBase& m_log;
    const Found m_entry;
    ProgressMonitor m_monitor;
    _zvIoParams m_params;
};

bool ClsZipEntry::Call::inflate(DataBuffer& out) {
    if (!m_entry) return false;
    ZipSystem::Pass pass(*m_handle.m_system);
    return m_entry->inflateToDb(out, m_params, m_log);
}

bool ClsZipEntry::Call::unzipToXs(int lineEnds, const XString& charset, XString& out) {
    enum { kLf = 1, kCrLf = 2 };
    constexpr int kLatin1 = 28591;  // toBytes writes it with the letters of Windows
    DataBuffer data, converted;
    if (!inflate(data)) return false;
    const int codePage = XString::charsetToCodePage(charset);
    const bool isUtf8 = codePage == Zip::kUtf8CodePage;
    if (codePage == kLatin1)
        convertWebText(codePage, data.getData2(), data.getSize(), converted, m_log);
    else if (charset.equalsIgnoreCaseUtf8("oem"))  // a page without a charset's name
        EncodingConvert().EncConvert(codePage, Zip::kUtf8CodePage, data.getData2(), data.getSize(), converted, m_log);
    else if (!isUtf8)
        EncodingConvert().ChConvert2p(charset.getUtf8(), Zip::kUtf8CodePage, data.getData2(), data.getSize(), converted,
                                      m_log);
    const DataBuffer& text = isUtf8 ? data : converted;
    if (text.empty() && !data.empty()) return failWith(m_log, "Character encoding conversion failed.");
    if (!text.empty() && !out.appendUtf8N(reinterpret_cast<const char*>(text.getData2()), text.getSize())) return false;
    if (lineEnds == kLf) out.toLF();
    return lineEnds != kCrLf || out.toCRLF() >= 0;
}

bool ClsZipEntry::Call::unzipToStream(ClsStream& stream) {
    if (!m_entry || !stream.setupForOutputDriven(true, m_log)) return false;
    ZipSystem::Pass pass(*m_handle.m_system);
    OutputStream output(&stream);
    output.m_consumeProgress = true;
    return stream.finalizeOutputDriven(m_entry->_inflateToOutput(output, m_params, m_log), m_log);
}

bool ClsZipEntry::Call::replaceData(DataBuffer& data) {
    if (!m_entry || data.isIncomplete()) return false;
    if (m_entry->_get_IsDirectory()) return failWith(m_log, "A directory has no content.");
    m_log.LogData("filePath", m_entry->_get_FileNameUtf8().c_str());
    ZipSystem& system = *m_handle.m_system;
    return system.replaceEntry(m_handle.m_index, std::make_unique<ZipEntryData>(system, "", data), m_log);
}

bool ClsZipEntry::Call::appendData(const DataBuffer& data) {
    if (!m_entry || !m_handle.m_system->mayChange(m_log)) return false;
    if (DataBuffer* const own = m_entry->getEntryDataBuffer()) return data.empty() || own->append(data);
    DataBuffer all;
    return inflate(all) && (data.empty() || all.append(data)) && replaceData(all);
}

bool ClsZipEntry::Call::getCompressedData(DataBuffer& out) {
    if (!m_entry) return false;
    if (m_entry->kind() != ZipEntryBase::kMapped)
        return failWith(m_log, "Must be an entry within an opened zip archive.");
    return static_cast<ZipEntryMapped&>(*m_entry).copyCompressed(out, m_log);
}

bool ClsZipEntry::extract(const XString& dir, bool discardPaths, ProgressMonitor& monitor, LogBase& log) {
    const Found entry(this);
    if (!entry) return false;
    if (!m_system->hasArchive()) return failWith(log, "There is no opened archive to extract from.");
    ZipSystem::Pass pass(*m_system);
    monitor.progressReset(entry->_get_UncompressedLength64(), log);
    return ZipExtractor(*m_system, dir, {discardPaths, true, m_system->ignoreAccessDenied}, monitor, log)
               .extract(*entry) != ZipExtractor::kFailed;
}

bool ClsZipEntry::toBytes(const XString& text, const char* charsetName, DataBuffer& out, LogBase& log) {
    _zvCharset charset;
    charset.setByName(charsetName);
    constexpr bool kWithMark = false, kGivesHint = true, kLeavesContext = false;
    return prepInputString(charset, text, out, kWithMark, kGivesHint, kLeavesContext, log);
}

bool ClsZipEntry::Inflate(DataBuffer& out, ProgressEvent* event) {
    Call call(*this, "Inflate", event);
    out.clear();
    return call.ends(call.inflate(out));
}

bool ClsZipEntry::UnzipToBd(ClsBinData& out, ProgressEvent* event) {
    Call call(*this, "UnzipToBd", event);
    return call.ends(call.inflate(out.m_data));
}

bool ClsZipEntry::UnzipToString(int lineEnds, const XString& charset, XString& out, ProgressEvent* event) {
    Call call(*this, "UnzipToString", event);
    out.clear();
    return call.ends(call.unzipToXs(lineEnds, charset, out));
}

bool ClsZipEntry::UnzipToSb(int lineEnds, const XString& charset, ClsStringBuilder& out, ProgressEvent* event) {
    Call call(*this, "UnzipToSb", event);
    return call.ends(call.unzipToXs(lineEnds, charset, out.m_str));
}

bool ClsZipEntry::UnzipToStream(ClsStream& stream, ProgressEvent* event) {
    Call call(*this, "UnzipToStream", event);
    return call.ends(call.unzipToStream(stream));
}

bool ClsZipEntry::Extract(const XString& dir, ProgressEvent* event) {
    Call call(*this, "Extract", event);
    return call.ends(call.extract(dir, false));
}

bool ClsZipEntry::ExtractInto(const XString& dir, ProgressEvent* event) {
    Call call(*this, "ExtractInto", event);
    return call.ends(call.extract(dir, true));
}

bool ClsZipEntry::ReplaceData(const DataBuffer& data) {
    Call call(*this, "ReplaceData");
    DataBuffer copy;
    return call.ends((data.empty() || copy.append(data)) && call.replaceData(copy));
}

bool ClsZipEntry::ReplaceString(const XString& text, const XString& charset) {
    Call call(*this, "ReplaceString");
    m_log.LogDataX("charset", charset);
    DataBuffer data;
    return call.ends(toBytes(text, charset.getUtf8(), data, m_log) && call.replaceData(data));
}

bool ClsZipEntry::AppendData(const DataBuffer& data, ProgressEvent* event) {
    Call call(*this, "AppendData", event);
    return call.ends(call.appendData(data));
}

bool ClsZipEntry::AppendString(const XString& text, const XString& charset, ProgressEvent* event) {
    Call call(*this, "AppendString", event);
    m_log.LogDataX("charset", charset);
    DataBuffer data;
    return call.ends(toBytes(text, charset.getUtf8(), data, m_log) && call.appendData(data));
}

bool ClsZipEntry::Copy(DataBuffer& out) {
    Call call(*this, "Copy");
    out.clear();
    return call.ends(call.getCompressedData(out));
}

bool ClsZipEntry::CopyToBase64(XString& out) {
    Call call(*this, "CopyToBase64");
    out.clear();
    DataBuffer data;
    return call.ends(call.getCompressedData(data) && (data.empty() || data.encodeDB("base64", out.getUtf8Sb_rw())));
}

bool ClsZipEntry::CopyToHex(XString& out) {
    Call call(*this, "CopyToHex");
    out.clear();
    DataBuffer data;
    return call.ends(call.getCompressedData(data) && (data.empty() || data.encodeDB("hex", out.getUtf8Sb_rw())));
}

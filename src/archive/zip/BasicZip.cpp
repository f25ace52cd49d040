#include "archive/zip/BasicZip.h"

#include <new>

#include "archive/zip/ClsZip.h"
#include "core/streams/_zvIoParams.h"

BasicZip* BasicZip::createNewObject() {
    ClsZip* const zip = ClsZip::createNewCls();
    BasicZip* const facade = zip ? new (std::nothrow) BasicZip(*zip) : nullptr;
    if (zip && !facade) zip->deleteSelf();
    return facade;
}

BasicZip::~BasicZip() { m_zip.deleteSelf(); }

int BasicZip::get_NumEntries() const { return m_zip.get_NumEntries(); }

bool BasicZip::newZip(const XString& path, LogBase& log) {
    CritSecExitor lock(m_zip.getZipSystem());
    return m_zip.newZip(path, log);
}

bool BasicZip::openZip(const XString& path, LogBase& log) {
    CritSecExitor lock(m_zip.getZipSystem());
    return m_zip.openZip(path, true, log);
}

bool BasicZip::openFromMemory(const void* data, unsigned int n, LogBase& log) {
    CritSecExitor lock(m_zip.getZipSystem());
    return m_zip.openFromMemory(data, n, log);
}

bool BasicZip::appendData(const XString& name, const void* data, unsigned int n, LogBase& log) {
    CritSecExitor lock(m_zip.getZipSystem());
    return m_zip.appendData2(name, data, n, log);
}

bool BasicZip::writeZip(ProgressEvent* event, LogBase& log) {
    CritSecExitor lock(m_zip.getZipSystem());
    return m_zip.writeZip(event, log);
}

bool BasicZip::writeToMemory(DataBuffer& out, ProgressEvent* event, LogBase& log) {
    CritSecExitor lock(m_zip.getZipSystem());
    out.clear();
    return m_zip.writeToMemory(out, event, log);
}

bool BasicZip::isDirectoryEntry(int index) const {
    CritSecExitor lock(m_zip.getZipSystem());
    ZipEntryBase* const entry = m_zip.getZipSystem()->zipEntryAt(index);
    return entry && entry->_get_IsDirectory();
}

bool BasicZip::getEntryFilename(int index, XString& out) const {
    CritSecExitor lock(m_zip.getZipSystem());
    ZipEntryBase* const entry = m_zip.getZipSystem()->zipEntryAt(index);
    out.clear();
    return entry && out.setFromUtf8(entry->_get_FileNameUtf8().c_str());
}

uint64_t BasicZip::getEntrySize(int index) const {
    CritSecExitor lock(m_zip.getZipSystem());
    ZipEntryBase* const entry = m_zip.getZipSystem()->zipEntryAt(index);
    return entry ? entry->_get_UncompressedLength64() : 0;
}

bool BasicZip::inflateEntryToDb(int index, DataBuffer& out, ProgressMonitor* monitor, LogBase& log) {
    CritSecExitor lock(m_zip.getZipSystem());
    ZipEntryBase* const entry = m_zip.getZipSystem()->zipEntryAt(index);
    LogContextExitor context(log, "inflateEntryToDb");
    _zvIoParams params(monitor);
    return entry && entry->inflateToDb(out, params, log);
}

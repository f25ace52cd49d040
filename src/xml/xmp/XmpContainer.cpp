/*
 * Loads the XMP packets of an image into a list, hands them out as XML, and writes the image again
 * with the changed list. Between calls it keeps a path or the image's bytes but no open stream:
 * each load and write opens a Source, which also settles whether the image is handled as TIFF or
 * JPEG. Removal only marks an item. When a write replaces the very image that is held here, the
 * marks that tell which packets are in it are brought up to date.
 */
#include "xml/xmp/XmpContainer.h"

#include <new>

#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "xml/ClsXml.h"
#include "xml/xmp/_zvJpeg.h"
#include "xml/xmp/_zvTiff.h"
#include "xml/xmp/_zvXmpItem.h"

// ---- The image, for one reading ----

class XmpContainer::Source {
  public:
    explicit Source(const XmpContainer& container) : m_container(container) {}

    // Has to succeed before the other methods are used, since it chooses the stream and finds out
    // size and format. An empty path stands for an image in memory.
    bool open(LogBase& log) {
        const StringBuffer& path = m_container.m_path;
        if (path.getSize() == 0) {
            const DataBuffer& bytes = m_container.m_bytes;
            m_memory.initializeMemSource(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize());
            m_size = bytes.getSize();
        } else {
            if (!m_file.openDataSourceFileUtf8(path.getString(), log)) return false;
            m_stream = &m_file;
            m_size = static_cast<uint64_t>(m_file.getFileSize64(&log));
        }
        // For a JPEG it is normal to fail the TIFF test, so the messages of that test are kept out
        // of the log.
        LogNull quiet;
        m_isTiff = _zvTiff::isTiffSrc(*m_stream, quiet);
        // The test may have moved the reading position, and the code for either format starts at
        // the first byte.
        return m_stream->fseekAbsolute64(0, log);
    }
    // A TIFF shows in its first bytes, whatever it is called. Otherwise the file's extension counts, or the kind that
    // the caller has named.
    bool isTiff() const { return m_isTiff || hasKind("tif", "tiff"); }
    // The bytes beat the name: a TIFF called photo.jpg is no JPEG here.
    bool isJpeg() const { return !m_isTiff && hasKind("jpg", "jpeg"); }
    _zvDataSource& stream() const { return *m_stream; }
    uint64_t size() const { return m_size; }

  private:
    bool hasKind(const char* a, const char* b) const {
        return m_container.m_kind.equalsIgnoreCase(a) || m_container.m_kind.equalsIgnoreCase(b);
    }

    const XmpContainer& m_container;
    _zvFileDataSource m_file;
    _zvMemoryDataSource m_memory;
    // Points at a member of the same object, so a copied Source would read from the other one's
    // stream.
    _zvDataSource* m_stream = &m_memory;
    uint64_t m_size = 0;
    bool m_isTiff = false;
};

// ---- Loading ----

bool XmpContainer::loadFileUtf8(const char* path, LogBase& log) {
    m_path.setString(path);
    m_path.trim2();
    // For "a/photo.JPG" the kind is "JPG", which hasKind compares without regard to case. Without
    // a dot the kind stays empty, and only a TIFF can be recognized.
    const char* dot = m_path.findLastChar('.');
    m_kind.setString(dot ? dot + 1 : "");
    m_bytes.clear();
    return load(log);
}

bool XmpContainer::loadDataBuffer(const DataBuffer& bytes, const char* kind, LogBase& log) {
    m_path.clear();
    m_kind.setString(kind);
    m_kind.trim2();
    m_bytes.copy(bytes);
    return load(log);
}

// After a failure there is no image that could be written.
bool XmpContainer::load(LogBase& log) {
    // The old packets go first, so a failed load can't leave those of the image before.
    m_items.removeAllObjects();
    Source source(*this);
    bool ok = source.open(log);
    if (ok && source.isTiff()) {
        log.LogInfo("Loading a TIFF file...");
        ok = _zvTiff::loadTiff(source.stream(), source.size(), m_items, log);
    } else if (ok && source.isJpeg()) {
        log.LogInfo("Loading a JPEG file...");
        ok = _zvJpeg::loadJpeg(source.stream(), m_items, log);
    } else if (ok) {
        log.LogError("Unrecognized file type");
        log.LogDataSb("filename", m_path.getSize() ? m_path : m_kind);
        ok = false;
    }
    if (ok) return true;
    m_path.clear();
    m_kind.clear();
    m_bytes.clear();
    return false;
}

// ---- Packets ----

_zvXmpItem* XmpContainer::itemAt(int index, LogBase& log) const {
    auto* item = static_cast<_zvXmpItem*>(m_items.elementAt(index));
    if (!item) {
        log.LogError("No XMP at this index");
        log.LogDataLong("index", index);
    }
    return item;
}

ClsXml* XmpContainer::getXmlObj(int index, LogBase& log) {
    _zvXmpItem* item = itemAt(index, log);
    return item && item->cacheXml(log) ? item->m_xml->GetSelf() : nullptr;
}

bool XmpContainer::appendXml(ClsXml* root) {
    auto* item = root ? new (std::nothrow) _zvXmpItem : nullptr;
    if (item) item->m_xml = root;
    if (item && m_items.appendObject(item)) return true;
    // The list owns an item only once it has been appended; until then it has to be deleted here.
    // Deleting null does nothing.
    delete item;
    return false;
}

bool XmpContainer::markRemoved(int index, LogBase& log) {
    _zvXmpItem* item = itemAt(index, log);
    if (item) item->m_removed = true;
    return item != nullptr;
}

void XmpContainer::markAllRemoved() {
    for (int i = 0; i < m_items.getSize(); ++i) static_cast<_zvXmpItem*>(m_items.elementAt(i))->m_removed = true;
}

// ---- Writing ----

bool XmpContainer::write(DataBuffer& out, LogBase& log) const {
    const bool isFile = m_path.getSize() != 0;
    log.LogDataSb(isFile ? "xmpSourceFile" : "xmpFileType", isFile ? m_path : m_kind);
    Source source(*this);
    if (!source.open(log)) return failWith(log, "Failed to open XMP source file.");
    log.LogDataBool("isTiff", source.isTiff());
    if (source.isTiff()) return _zvTiff::writeTiff(source.stream(), source.size(), out, m_items, log);
    if (source.isJpeg()) return _zvJpeg::writeJpeg(source.stream(), out, m_items, log);
    // This is also where a write after a failed load ends, because load has emptied path and kind.
    return failWith(log, "There is no image to write.");
}

// A new packet now counts as part of the image and a removed one no longer does. The removed ones
// stay in the list, so the indexes hold.
void XmpContainer::setSaved() {
    for (int i = 0; i < m_items.getSize(); ++i) {
        auto* item = static_cast<_zvXmpItem*>(m_items.elementAt(i));
        item->m_inImage = !item->m_removed;
    }
}

bool XmpContainer::writeFileAndClose(const char* path, LogBase& log) {
    StringBuffer trimmedPath(path);
    trimmedPath.trim2();
    DataBuffer image;
    // The whole image is built in memory, and the Source inside write is gone before saving
    // starts. That is why the file that was read can be overwritten.
    if (!write(image, log) || !image.saveToFileUtf8(trimmedPath.getString(), &log)) return false;
    // After saving to another file, m_path still names the unchanged image, so the marks must go
    // on describing that one.
    if (FileSys::isSameFile(trimmedPath.getString(), m_path.getString())) setSaved();
    return true;
}

bool XmpContainer::writeDataBuffer(DataBuffer& out, LogBase& log) {
    out.clear();
    DataBuffer image;
    // The image is copied to `out` before takeData gives it away below. It is built in a buffer of
    // its own so that a failed write adds nothing to `out`.
    if (!write(image, log) || !out.append(image)) return false;
    if (m_path.getSize() == 0) {
        m_bytes.takeData(image);
        setSaved();
    }
    return true;
}

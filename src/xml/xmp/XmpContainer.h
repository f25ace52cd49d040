#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArray.h"
#include "core/strings/StringBuffer.h"

class ClsXml;
class LogBase;
class _zvXmpItem;

// The XMP packets of one JPEG or TIFF image, from a file or from memory. Packets that are removed keep their numbers
// until the next load. Without a lock.
class XmpContainer {
  public:
    XmpContainer() { m_items.m_ownsObjects = true; }

    // Both forget what was there. TIFF files are known by their first bytes, others by the ending of the path, or by
    // the kind: "jpg", "jpeg", "tif" or "tiff".
    bool loadFileUtf8(const char* path, LogBase& log);
    bool loadDataBuffer(const DataBuffer& bytes, const char* kind, LogBase& log);

    int get_NumXmp() const { return m_items.getSize(); }
    // A new handle on the packet's document; null when there is no such packet, or no XML in it.
    ClsXml* getXmlObj(int index, LogBase& log);
    // A new packet. It takes over the reference to a handle on the root of its document.
    bool appendXml(ClsXml* root);
    bool markRemoved(int index, LogBase& log);
    void markAllRemoved();

    // Write the image with these packets. A file is read again for it, and may be the one that is written.
    bool writeFileAndClose(const char* path, LogBase& log);
    bool writeDataBuffer(DataBuffer& out, LogBase& log);  // replaces `out`

  private:
    class Source;

    bool load(LogBase& log);
    bool write(DataBuffer& out, LogBase& log) const;
    _zvXmpItem* itemAt(int index, LogBase& log) const;
    void setSaved();  // the image that we have holds these packets now

    StringBuffer m_path;  // empty for an image in memory
    StringBuffer m_kind;
    DataBuffer m_bytes;
    ExtPtrArray m_items;
};

#pragma once

#include "core/base/ZelvaneObject.h"
#include "core/strings/StringBuffer.h"
#include "core/time/ZelvaneFileTime.h"

class LogBase;
class XString;

// One file or directory: loaded from the disk, or filled from a line of a server's listing.
class zvFileInfo : public ZelvaneObject {
  public:
    enum Attribute {
        kReadOnly = 0x01,
        kHidden = 0x02,
        kDirectory = 0x10,
        kArchive = 0x20,
        kCompressed = 0x800,
        kEncrypted = 0x4000
    };

    static zvFileInfo* createNewObject();
    // Size, owner texts and m_typeKnown keep their values.
    void clearFileInfo();
    void setIsDirectoryAttr();

    // Of a local file only Windows knows these attributes.
    bool isReadOnly() const { return m_attributes & kReadOnly; }
    bool isHidden() const { return m_attributes & kHidden; }
    bool isArchive() const { return m_attributes & kArchive; }
    bool isCompressed() const { return m_attributes & kCompressed; }
    bool isEncrypted() const { return m_attributes & kEncrypted; }

    // After a failure m_notFound and m_notAccessible tell why.
    bool loadFileInfoX(const XString& path, LogBase* log);
    bool loadFileInfoUtf8(const char* path, LogBase* log);
    bool loadFileInfoAnsi(const char* path, LogBase* log);

    // In local time. A directory gives the time of its creation.
    void getLocalDOSDateTimeForZip(unsigned short& date, unsigned short& time) const;

    bool m_notFound = false;
    bool m_notAccessible = false;
    StringBuffer m_filename;  // of a local file, the path as it was given
    bool m_isDirectory = false;
    bool m_isSymlink = false;
    long long m_size = 0;
    StringBuffer m_permType;  // the kind of the next text
    StringBuffer m_permissions;
    StringBuffer m_group;
    StringBuffer m_owner;
    unsigned int m_attributes = 0;
    unsigned int m_mode = 0;  // of a local file, as FileStatus has it
    ZelvaneFileTime m_lastModified;
    ZelvaneFileTime m_created;
    ZelvaneFileTime m_lastAccess;
    bool m_typeKnown = false;  // known to be no directory
};

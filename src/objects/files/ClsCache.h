#pragma once

#include "core/base/ClsBase.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/StringBuffer.h"

class ClsDateTime;
class ZelvaneSysTime;

// Bytes and texts on disk, each under a key such as a URL, in a file of its own with an ETag and a time when it
// expires. The first directory comes from AddRoot; without one nothing can be saved or found.
//
// Any number of objects, threads and processes may share the directories. An entry is replaced at once or not at all,
// also when a process dies over it, so a reader gets the old one or the new one whole. What such a process leaves
// behind goes with DeleteAll and DeleteOlder. No key leads out of the directories: a file is named after the key's
// digest.
//
// A time whose year is 0 means "never expires", as does ...NoExpire.
class ClsCache : public ClsBase {
  public:
    ClsCache() { m_roots.m_ownsObjects = true; }
    static ClsCache* createNewCls();

    int get_Level() const;
    void put_Level(int level);  // 0 to 2 levels of subdirectories

    // ---- Directories. They share the entries by their order ----
    void AddRoot(const XString& dir);
    int get_NumRoots() const;
    bool GetRoot(int index, XString& out);

    // ---- Saving ----
    bool SaveToCache(const XString& key, const ZelvaneSysTime& expiry, const XString& etag, const DataBuffer& data);
    bool SaveToCacheDt(const XString& key, ClsDateTime& expiry, const XString& etag, const DataBuffer& data);
    bool SaveToCacheStr(const XString& key, const XString& expiry, const XString& etag, const DataBuffer& data);
    bool SaveToCacheNoExpire(const XString& key, const XString& etag, const DataBuffer& data);
    bool SaveText(const XString& key, const ZelvaneSysTime& expiry, const XString& etag, const XString& text);
    bool SaveTextDt(const XString& key, ClsDateTime& expiry, const XString& etag, const XString& text);
    bool SaveTextStr(const XString& key, const XString& expiry, const XString& etag, const XString& text);
    bool SaveTextNoExpire(const XString& key, const XString& etag, const XString& text);

    // ---- Fetching: entries that have expired, too ----
    bool FetchFromCache(const XString& key, DataBuffer& out);
    bool FetchText(const XString& key, XString& out);  // up to the first zero byte
    // Of the last fetch; false when it failed.
    bool get_LastKeyFetched(XString& out) const;
    bool get_LastEtagFetched(XString& out) const;
    bool get_LastExpirationFetched(ZelvaneSysTime& out) const;  // all 0 for an entry that never expires
    bool get_LastExpirationFetchedStr(XString& out) const;
    bool get_LastHitExpired() const;

    // ---- One entry ----
    bool IsCached(const XString& key);
    bool GetFilename(const XString& key, XString& out);  // also when there is no such file yet
    bool GetEtag(const XString& key, XString& out);
    // For an entry that never expires: the start of 1899-12-30.
    bool GetExpiration(const XString& key, ZelvaneSysTime& out);
    ClsDateTime* GetExpirationDt(const XString& key);  // the caller's
    bool GetExpirationStr(const XString& key, XString& out);
    bool UpdateExpiration(const XString& key, const ZelvaneSysTime& expiry);
    bool UpdateExpirationDt(const XString& key, ClsDateTime& expiry);
    bool UpdateExpirationStr(const XString& key, const XString& expiry);
    bool DeleteFromCache(const XString& key);  // one that isn't there is a success

    // ---- All entries: these answer how many files they deleted ----
    int DeleteAll();  // whatever lies where entries could
    int DeleteAllExpired();
    int DeleteOlder(const ZelvaneSysTime& time);  // by the time of the last change
    int DeleteOlderDt(ClsDateTime& time);
    int DeleteOlderStr(const XString& time);  // -1 when the text is no date

    // ---- For other objects ----
    void ClearRoots();
    bool getFilenameUtf8(const char* key, XString& out, LogBase& log) const;
    bool isCachedUtf8(const char* key) const;
    bool fetchFromCache(const XString& key, DataBuffer& out, LogBase& log);
    bool fetchText(const XString& key, XString& out, LogBase& log);
    bool get_LastEtagFetchedSb(StringBuffer& out) const;
    bool saveToCache2(const XString& key, const ZelvaneSysTime& expiry, const XString& etag, const DataBuffer& data,
                      LogBase& log);
    bool saveToCacheNoExpire2(const XString& key, const DataBuffer& data, LogBase& log);
    bool saveToCacheNoExpireSb(const XString& key, const StringBuffer& text, LogBase& log);
    bool updateExpiration(const XString& key, const ZelvaneSysTime& expiry, LogBase& log);
    // Ends all caches of the process, if one was used.
    static void cleanupMemory();

  private:
    bool saveToCache(const XString& key, const ZelvaneSysTime& expiry, const char* etag, const void* data,
                     unsigned int n, LogBase& log);
    bool saveText(const XString& key, const ZelvaneSysTime& expiry, const XString& etag, const XString& text);
    bool loadHeader(const XString& key, XString& path, DataBuffer& header, LogBase& log) const;
    bool getExpiration(const XString& key, ZelvaneSysTime& out, LogBase& log) const;
    void listFiles(ExtPtrArraySb& out, LogBase& log) const;
    int deleteOlder(const ZelvaneSysTime& time);

    ExtPtrArraySb m_roots;  // each ends with '/'
    int m_level = 0;
    bool m_fetched = false;  // the last fetch was a success, and these are its entry's
    StringBuffer m_lastKey;
    StringBuffer m_lastEtag;
    double m_lastExpiry = 0;
};

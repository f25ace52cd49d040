#pragma once

class _zvCookie;
class _zvCookieJar;
class _zvHashMap;
class ClsXml;
class ExtPtrArray;
class LogBase;
class ProgressMonitor;
class StringBuffer;
struct LastCookieJar;

// Keeps cookies in one XML document for each base domain: a file in the cookie directory or, when a map is given and
// the directory is empty or "memory", an entry of the map under the file's name.
//
//     <cookies><cookie key="DOMAIN,PATH,NAME" v="0" hostOnly="yes" expire="…" secure="yes"><NAME>VALUE</NAME></cookie>
//     </cookies>
//
// Without hostOnly, as in older files, a cookie is also for the hosts below its domain.
// Files are replaced at once, and are their owner's alone. The objects of one process can share a directory; a missing
// one is created.
class CookieMgr {
  public:
    virtual ~CookieMgr() = default;

    static bool isMemory(const char* cookieDir, const _zvHashMap* map);
    // These replace `out`; false when the domain has no base.
    static bool GetCookieFilename(const char* domain, StringBuffer& out);
    static bool GetFullCookieFilename(const char* cookieDir, const char* domain, StringBuffer& out);

    // Replaces the domain's document by the text.
    static bool storeDocument(const char* cookieDir, _zvHashMap* map, const char* domain, const StringBuffer& text,
                              LogBase& log);

    // The cookies that haven't expired; the caller's. Null when there are none.
    static _zvCookieJar* LoadCookieJar(const char* cookieDir, _zvHashMap* map, const char* domain, const char* path,
                                       LogBase& log);
    // The same, but the jar stays in `last`, and is read only when the document differs from the one there.
    static const _zvCookieJar* currentJar(const char* cookieDir, _zvHashMap* map, const char* domain,
                                          LastCookieJar& last, LogBase& log);

    // Adds or replaces a cookie that the host `domain` sent, or deletes it when it has expired. One for a domain that
    // the host isn't in is dropped.
    static bool SaveCookie(const char* cookieDir, _zvHashMap* map, const char* domain, _zvCookie& cookie, LogBase& log,
                           ProgressMonitor* monitor);
    // The same for a list, with one read and at most one write.
    static bool saveCookies(const char* cookieDir, _zvHashMap* map, const char* domain, const ExtPtrArray& cookies,
                            LogBase& log, ProgressMonitor* monitor);
};

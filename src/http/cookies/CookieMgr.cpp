#include "http/cookies/CookieMgr.h"

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/_clsOwner.h"
#include "core/base/Lasting.h"
#include "core/base/ProcessLock.h"
#include "core/containers/_zvHashMap.h"
#include "core/files/DirAutoCreate.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/XString.h"
#include "http/cookies/_zvCookie.h"
#include "http/cookies/_zvCookieJar.h"
#include "net/url/ZelvaneUrl.h"
#include "xml/ClsXml.h"

namespace {

struct Release {
    void operator()(ClsXml* handle) const { handle->deleteSelf(); }
};
using Element = std::unique_ptr<ClsXml, Release>;

// ---- Names as tags ----

constexpr struct {
    char character;
    const char* escape;
} kEscapes[] = {
    {'*', "__ASTERISK__"}, {'|', "__VERTBAR__"}, {'%', "__PCT__"}, {'[', "__LBRACK__"}, {']', "__RBRACK__"}};

bool isPlainInNames(unsigned char c) {
    return c > 127 || (c >= '0' && c <= '9') || ((c | 32) >= 'a' && (c | 32) <= 'z') || c == '-';
}

// The length of the escape that the text begins with, or 0.
size_t readEscape(const char* text, char& character) {
    for (const auto& known : kEscapes) {
        character = known.character;
        if (strncmp(text, known.escape, strlen(known.escape)) == 0) return strlen(known.escape);
    }
    if (strncmp(text, "__X", 3) != 0 || hexDigitValue(text[3]) < 0 || hexDigitValue(text[4]) < 0 ||
        strncmp(text + 5, "__", 2) != 0)
        return 0;
    character = static_cast<char>(hexDigitValue(text[3]) * 16 + hexDigitValue(text[4]));
    return 7;
}

void appendTag(const char* name, StringBuffer& tag) {
    for (char unused; *name; ++name) {
        const auto known =
            std::find_if(std::begin(kEscapes), std::end(kEscapes), [&](const auto& e) { return e.character == *name; });
        if (known != std::end(kEscapes)) {
            tag.append(known->escape);
        } else if (isPlainInNames(*name) || *name == '.' || (*name == '_' && !readEscape(name, unused))) {
            tag.appendChar(*name);
        } else {
            tag.append("__X");
            tag.appendHex(static_cast<unsigned char>(*name), false, 2);
            tag.append("__");
        }
    }
}

void appendName(const char* tag, StringBuffer& name) {
    while (*tag) {
        char character;
        const size_t length = readEscape(tag, character);
        name.appendChar(length ? character : *tag);
        tag += length ? length : 1;
    }
}

// ---- Cookies as elements ----

bool hasControlByte(const StringBuffer& text) {
    return std::any_of(text.getString(), text.getString() + text.getSize(),
                       [](unsigned char c) { return (c < ' ' && c != '\t') || c == 127; });
}

bool isSendable(const _zvCookie& cookie) {
    return cookie.Name.getSize() > 0 && !hasControlByte(cookie.Name) && !hasControlByte(cookie.Value) &&
           !hasControlByte(cookie.Path);
}

// Domain, path and name.
bool readKey(const StringBuffer& key, _zvCookie& cookie) {
    const char* const first = key.findFirstChar(',');
    const char* const second = first ? strchr(first + 1, ',') : nullptr;
    if (!second || first == key.getString() || !second[1]) return false;
    cookie.Domain.appendN(key.getString(), static_cast<unsigned int>(first - key.getString()));
    _zvCookie::canonicalizeCookieDomain(cookie.Domain);
    cookie.Path.appendN(first + 1, static_cast<unsigned int>(second - first - 1));
    return cookie.Name.append(second + 1);
}

bool readCookie(ClsXml& element, _zvCookie& cookie, LogBase& log) {
    StringBuffer key;
    element.getAttrValue("key", key);
    if (!readKey(key, cookie)) return false;
    cookie.hostOnly = element.hasAttrWithValue("hostOnly", "yes");
    cookie.limitDomain();
    element.getAttrValue("expire", cookie.Expire);
    element.getAttrValue("priority", cookie.Priority);
    cookie.version = element.getAttrValueInt("v");
    cookie.secure = element.hasAttrWithValue("secure", "yes");
    if (cookie.version == 1) {
        cookie.maxAge = element.getAttrValueInt("maxAge");
        cookie.discard = element.hasAttrWithValue("discard", "yes");
    }
    if (cookie.isExpired(log)) {
        LogContextExitor context(log, "expiredCookie");
        log.LogDataSb("key", key);
        log.LogDataSb("path", cookie.Path);
        log.LogDataSb("expiration", cookie.Expire);
        return false;
    }
    cookie.Name.clear();
    appendName(element.getChildTagPtr(0), cookie.Name);
    element.getChildContentByIndex(0, cookie.Value);
    return isSendable(cookie);
}

void writeCookie(const _zvCookie& cookie, ClsXml& element) {
    const auto set = [&](const char* name, const char* value) {
        if (*value) {
            element.updateAttribute(name, value);
        } else {
            element.removeAttribute(name);
        }
    };
    StringBuffer key;
    key.append3(cookie.Domain.getString(), ",", cookie.Path.getString());
    key.append2(",", cookie.Name.getString());
    set("key", key.getString());
    element.updateAttributeInt("v", cookie.version);
    set("hostOnly", cookie.hostOnly ? "yes" : "");
    set("expire", cookie.Expire.getString());
    set("priority", cookie.Priority.getString());
    set("maxAge", cookie.maxAge ? std::to_string(cookie.maxAge).c_str() : "");
    set("secure", cookie.secure ? "yes" : "");
    set("discard", cookie.discard ? "yes" : "");
    StringBuffer tag;
    appendTag(cookie.Name.getString(), tag);
    element.removeAllChildren();
    const Element child(element.createChildAtUtf8(0, tag.getString(), cookie.Value.getString()));
}

_zvCookieJar* readJar(ClsXml& xml, LogBase& log) {
    if (xml.get_NumChildren() == 0) log.LogError("Cookie XML is empty");
    std::unique_ptr<_zvCookieJar> jar(new (std::nothrow) _zvCookieJar);
    for (int i = 0; jar && i < xml.get_NumChildren(); ++i) {
        const Element element(xml.getChild(i));
        std::unique_ptr<_zvCookie> cookie(_zvCookie::createNewObject());
        if (element && cookie && readCookie(*element, *cookie, log)) jar->TakeCookie(cookie.release());
    }
    return jar && jar->getNumCookies() > 0 ? jar.release() : nullptr;
}

// A document's elements by the cookies that they are. Older files may have several for one.
class Index {
  public:
    explicit Index(ClsXml& xml) : m_xml(xml) {
        for (int i = 0; i < xml.get_NumChildren(); ++i) {
            Element element(xml.getChild(i));
            StringBuffer key;
            _zvCookie cookie;
            if (element && element->getAttrValue("key", key) && readKey(key, cookie))
                m_elements[identityOf(cookie)].push_back(std::move(element));
        }
    }

    void save(const _zvCookie& cookie, LogBase& log) {
        std::vector<Element>& elements = m_elements[identityOf(cookie)];
        const bool isExpired = cookie.isExpired(log);
        while (elements.size() > (isExpired ? 0 : 1)) {
            elements.back()->RemoveFromTree();
            elements.pop_back();
        }
        if (isExpired) {
            log.LogInfo("Cookie is expired.  Not saving and will delete if already exists.");
            log.LogDataSb("expiration", cookie.Expire);
            return;
        }
        if (elements.empty()) elements.emplace_back(m_xml.newChild("cookie", ""));
        if (elements[0]) {
            writeCookie(cookie, *elements[0]);
        } else {
            elements.clear();
        }
    }

  private:
    static std::string identityOf(const _zvCookie& cookie) {
        StringBuffer identity;
        cookie.appendIdentity(identity);
        return identity.getString();
    }

    ClsXml& m_xml;
    std::map<std::string, std::vector<Element>> m_elements;
};

// ---- Documents ----

// The map's key or the file's path.
bool getPlace(const char* cookieDir, const _zvHashMap* map, const char* domain, StringBuffer& out, LogBase& log) {
    const bool found = CookieMgr::isMemory(cookieDir, map) ? CookieMgr::GetCookieFilename(domain, out)
                                                           : CookieMgr::GetFullCookieFilename(cookieDir, domain, out);
    if (found) return true;
    log.LogError("Failed to get cookie filename.");
    log.LogData("BaseDomain", domain);
    return false;
}

// Objects that share a directory take turns, also for reading: Windows replaces no file that is being read. The file
// has the same name however they write the directory.
std::unique_lock<std::mutex> lockFile(const char* domain) {
    struct Locks {
        ProcessLock all[16];
    };
    StringBuffer name;
    CookieMgr::GetCookieFilename(domain, name);
    auto& locks = lasting<Locks>().all;
    return std::unique_lock<std::mutex>(locks[std::hash<std::string_view>()(name.getString()) % std::size(locks)]);
}

// These three with the file's lock.
bool readDocument(const char* cookieDir, _zvHashMap* map, const char* domain, DataBuffer& out, LogBase& log) {
    out.m_secure = true;
    StringBuffer place;
    if (!getPlace(cookieDir, map, domain, place, log)) return false;
    if (CookieMgr::isMemory(cookieDir, map)) {
        log.LogDataSb("HashKey", place);
        const auto* text = static_cast<const StringBuffer*>(map->hashLookupSb(place));
        if (!text) log.LogInfo("No cookies exist yet.");
        return text && out.append(*text);
    }
    if (!FileSys::fileExistsUtf8(place.getString(), nullptr, nullptr)) {
        log.LogInfo("Cookie file does not yet exist. (this is not an error)");
    } else if (out.loadFileUtf8(place.getString(), &log)) {
        return true;
    } else {
        log.LogError("Failed to load cookie jar XML.");
    }
    log.LogDataSb("CookieFilename", place);
    return false;
}

bool GetDomainCookiesXml(const char* cookieDir, _zvHashMap* map, const char* domain, ClsXml& xml, LogBase& log) {
    LogContextExitor context(log, "GetDomainCookiesXml");
    log.LogData("CookieDir", cookieDir);
    log.LogData("Domain", domain);
    DataBuffer document;
    return readDocument(cookieDir, map, domain, document, log) && xml.loadDb(document, log);
}

bool ensureDirectory(const char* path, LogBase& log) {
    LogNull quiet;
    bool created;
    return DirAutoCreate::checkCreateFinalUtf8(path, created, quiet) || DirAutoCreate::ensureDirUtf8(path, log);
}

bool writeDocument(const char* cookieDir, _zvHashMap* map, const char* domain, const StringBuffer& text, LogBase& log) {
    StringBuffer place;
    if (!getPlace(cookieDir, map, domain, place, log)) return false;
    if (CookieMgr::isMemory(cookieDir, map)) return map->hashInsertString(place.getString(), text.getString());
    if (ensureDirectory(cookieDir, log) &&
        FileSys::writePrivateFile(XString(place.getString()), text.getString(), text.getSize(), &log))
        return true;
    log.LogError("Failed to save cookie jar XML");
    log.LogDataSb("CookieFilename", place);
    return false;
}

}  // namespace

bool CookieMgr::isMemory(const char* cookieDir, const _zvHashMap* map) {
    return map && (zvStrLen(cookieDir) == 0 || zvStrICmp(cookieDir, "memory") == 0);
}

bool CookieMgr::GetCookieFilename(const char* domain, StringBuffer& out) {
    StringBuffer host(domain);
    _zvCookie::canonicalizeCookieDomain(host);
    if (host.charAt(0) == '.') host.removeChunk(0, 1);
    ZelvaneUrl::GetDomainBase(host, out);
    for (char* p = out.pCharAt(0); *p; ++p) {
        if (!isPlainInNames(*p)) *p = '_';
    }
    return out.getSize() > 0 && out.append(".xml");
}

bool CookieMgr::GetFullCookieFilename(const char* cookieDir, const char* domain, StringBuffer& out) {
    StringBuffer name;
    out.setString(cookieDir);
    if (out.lastChar() != '/' && out.lastChar() != '\\') out.appendChar('/');
    return GetCookieFilename(domain, name) && out.append(name);
}

bool CookieMgr::storeDocument(const char* cookieDir, _zvHashMap* map, const char* domain, const StringBuffer& text,
                              LogBase& log) {
    const auto lock = lockFile(domain);
    return writeDocument(cookieDir, map, domain, text, log);
}

_zvCookieJar* CookieMgr::LoadCookieJar(const char* cookieDir, _zvHashMap* map, const char* domain, const char* path,
                                       LogBase& log) {
    LogContextExitor context(log, "loadCookieJar");
    log.LogData("Path", path);
    ClsXml xml;
    const auto lock = lockFile(domain);
    return GetDomainCookiesXml(cookieDir, map, domain, xml, log) ? readJar(xml, log) : nullptr;
}

const _zvCookieJar* CookieMgr::currentJar(const char* cookieDir, _zvHashMap* map, const char* domain,
                                          LastCookieJar& last, LogBase& log) {
    LogContextExitor context(log, "loadCookieJar");
    DataBuffer document;
    const auto lock = lockFile(domain);
    if (!readDocument(cookieDir, map, domain, document, log)) return nullptr;
    if (!document.equals(last.document)) {
        ClsXml xml;
        delete last.jar;
        last.jar = xml.loadDb(document, log) ? readJar(xml, log) : nullptr;
        last.document.copy(document);
    }
    return last.jar;
}

bool CookieMgr::SaveCookie(const char* cookieDir, _zvHashMap* map, const char* domain, _zvCookie& cookie, LogBase& log,
                           ProgressMonitor* monitor) {
    ExtPtrArray one;
    return one.appendPtr(&cookie) && saveCookies(cookieDir, map, domain, one, log, monitor);
}

bool CookieMgr::saveCookies(const char* cookieDir, _zvHashMap* map, const char* domain, const ExtPtrArray& cookies,
                            LogBase& log, ProgressMonitor* monitor) {
    LogContextExitor context(log, "saveCookie");
    ExtPtrArray kept;
    for (int i = 0; i < cookies.getSize(); ++i) {
        auto& cookie = *static_cast<_zvCookie*>(cookies.elementAt(i));
        cookie.limitDomain();
        if (!isSendable(cookie) || !cookie.cookieMatches(domain, nullptr)) {
            log.LogInfo("Dropping a cookie that is malformed, or meant for others than this host.");
            continue;
        }
        cookie.applyMaxAge();
        cookie.ProgressInfoLogging(cookieDir, monitor);  // the application's code, which may save others
        if (!kept.appendPtr(&cookie)) return false;
    }
    if (kept.getSize() == 0) return true;

    const auto lock = lockFile(domain);
    ClsXml xml;
    if (!GetDomainCookiesXml(cookieDir, map, domain, xml, log) || xml.get_NumChildren() == 0)
        xml.put_TagUtf8("cookies");
    xml.put_EncodingUtf8("utf-8");
    StringBuffer before, after;
    xml.getXml(false, before);
    Index index(xml);
    for (int i = 0; i < kept.getSize(); ++i) index.save(*static_cast<_zvCookie*>(kept.elementAt(i)), log);
    return xml.getXml(false, after) && (after.equals(before) || writeDocument(cookieDir, map, domain, after, log));
}

/*
 * Keeps responses in the cache and reads them back. updateNewCache asks whyNotStored whether the
 * header forbids it, takes the expiry from expiryOf and writes one entry. checkHttpCache takes
 * such an entry apart again, so the two must agree on its layout. An expired entry is still a hit,
 * marked as such for the caller.
 */
#include <algorithm>

#include "core/platform/Psdk.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "core/time/ZelvaneSysTime.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/HttpControl.h"
#include "http/Pieces.h"
#include "http/response/HttpResult.h"
#include "objects/files/ClsCache.h"

// An entry is the offset of the body (32 bits, little-endian), the header fields, and the body as it was received.

namespace {

// The offset counts itself: with 300 bytes of header fields the body begins at 304.
constexpr unsigned int kOffsetSize = 4;

// The seconds of a Cache-Control directive.
bool getSeconds(const HttpResponseHeader& header, const char* name, int64_t& out) {
    StringBuffer directives;
    header.getHeaderFieldUtf8("Cache-Control", directives);
    // Directives parted by semicolons are accepted too, so "public; max-age=60" gives 60.
    directives.replaceCharAnsi(';', ',');
    for (const StringBuffer& piece : Pieces(directives, ',', Pieces::kOutsideQuotes)) {
        NameAndValue directive(piece);
        directive.trim();
        directive.value.removeCharOccurances('"');
        if (!directive.name.equalsIgnoreCase(name)) continue;
        // Negative values become 0 and huge ones INT32_MAX, which keeps the cast in range.
        out = static_cast<int64_t>(std::clamp<double>(directive.value.doubleValue(), 0, INT32_MAX));
        return true;
    }
    return false;
}

const char* whyNotStored(const HttpResponseHeader& header) {
    int64_t seconds = 0;
    // s-maxage is looked at only when max-age is absent: max-age=60 with s-maxage=0 doesn't lead
    // to a refusal here, max-age=0 does.
    if (header.listsToken("Cache-Control", "no-cache") || header.listsToken("Cache-Control", "no-store") ||
        ((getSeconds(header, "max-age", seconds) || getSeconds(header, "s-maxage", seconds)) && seconds == 0))
        return "Not updating cache because of cache-control directive";
    if (header.listsToken("Pragma", "no-cache")) return "Not updating cache because of no-cache pragma";
    return header.hasFieldWithValueIgnoreCaseUtf8("Expires", "0") ? "Not updating cache because of Expires=0 header"
                                                                  : nullptr;
}

int64_t expiryOf(const CacheControl& policy, const HttpResponseHeader& header) {
    constexpr int64_t kYear = 366 * 86400, kShortest = 600;
    const int64_t now = Psdk::getCurrentUnixTime();
    int64_t value = 0;
    // With expiresAgeLimit, a date 366 days or more in the past is ignored and the next rules
    // decide. A more recent past date stands, so the entry is expired from the start.
    if (header.getDate("Expires", value) && (!policy.expiresAgeLimit || now - value < kYear)) return value;
    if (getSeconds(header, "max-age", value) && value != 0) return now + value;
    // With LMFactor 25, a page changed 10 days ago stays fresh for 2.5 days. A date that isn't in
    // the past gives no age to reckon with and is passed over.
    if (policy.FreshnessAlgorithm == 1 && header.getDate("Last-Modified", value) && value < now)
        return now + static_cast<int64_t>(
                         std::clamp(static_cast<double>(now - value) * policy.LMFactor / 100, 0.0, double{INT32_MAX}));
    // The period is in minutes, and at least ten of them apply: 5 gives 600 seconds.
    return now + std::max(kShortest, int64_t{policy.DefaultFreshPeriod} * 60);
}

}  // namespace

void HttpConnectionRc::calcExpireDateTime(const HttpControl& control, const HttpResult& result,
                                          ZelvaneSysTime& expiry) {
    expiry.fromUnixTime(false, expiryOf(control.cacheControl, result.responseHeader));
    expiry.toLocalSysTime();
}

void HttpConnectionRc::updateNewCache(HttpControl& control, const HttpResult& result, const DataBuffer& body,
                                      const char* url, LogBase& log) {
    if (!control.cacheControl.UpdateCache) return;
    LogContextExitor context(log, "updateCache");
    const HttpResponseHeader& header = result.responseHeader;
    // IgnoreNoCache lifts a refusal by the header fields, but a status other than 200 is refused
    // in any case.
    const char* refusal = control.cacheControl.IgnoreNoCache ? nullptr : whyNotStored(header);
    if (header.getStatusCode() != 200) refusal = "Not updating cache because status code != 200";
    if (refusal) {
        log.LogInfo(refusal);
        return;
    }
    ZelvaneSysTime expiry;
    calcExpireDateTime(control, result, expiry);
    StringBuffer etag, charset, fields;
    header.getHeaderFieldUtf8("ETag", etag);
    log.LogData("UrlToCache", url);
    log.LogSystemTime("NewExpireTime", expiry);
    log.LogDataSb("Etag", etag);
    header.getCharset(charset);
    const int codePage = charset.getSize() > 0 ? CharsetNaming::GetCodePage(charset) : 0;
    header.getHeader(fields, codePage ? codePage : kUtf8, log);

    DataBuffer entry;
    // The chain ends at the first failure, so an entry that couldn't be put together in full is
    // never saved. Having no cache also ends in the error below.
    const bool saved = entry.appendUint32_le(kOffsetSize + fields.getSize()) && entry.append(fields) &&
                       entry.append(body) && control.cache &&
                       control.cache->saveToCache2(XString(url), expiry, XString(etag.getString()), entry, log);
    if (saved) {
        log.LogInfo("Cache updated.");
    } else {
        log.LogError("Cache not updated.");
    }
}

bool HttpConnectionRc::checkHttpCache(const char* url, HttpControl& control, HttpCacheEntry& entry, LogBase& log) {
    constexpr unsigned int kTooShort = 20;
    LogContextExitor context(log, "checkHttpCache");
    DataBuffer stored;
    if (!control.cache || !control.cache->fetchFromCache(XString(url), stored, log) || stored.getSize() <= kTooShort)
        return false;
    unsigned int position = 0, bodyOffset = 0;
    stored.parseUint32(position, true, bodyOffset);
    // Below 4 the length of the header fields would wrap around, and beyond the size there is
    // nothing to cut. An offset equal to the size means an empty body.
    if (bodyOffset < kOffsetSize || bodyOffset > stored.getSize()) {
        log.LogError("Bad offset in cache file");
        log.LogDataUint32("cacheEntryOffset", bodyOffset);
        log.LogDataUint32("cacheEntrySize", stored.getSize());
        return false;
    }
    entry.header.clear();
    stored.parseString(position, bodyOffset - kOffsetSize, entry.header);
    stored.removeHead(bodyOffset);
    entry.body.takeData(stored);
    entry.etag.clear();
    entry.expired = control.cache->get_LastHitExpired();
    if (entry.expired) {
        log.LogInfo("cache entry expired.");
        // Only an expired entry gives its ETag, with which a caller can ask the server whether the
        // body still holds.
        control.cache->get_LastEtagFetchedSb(entry.etag);
        log.LogDataSb("expiredEtag", entry.etag);
    }
    log.LogInfo("cache hit.");
    return true;
}

// Which module serves a card.
#include <string>

#include "core/base/ClsRef.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "json/ClsJsonObject.h"
#include "pki/token/ClsPkcs11.h"

namespace {

constexpr char kCardData[] =
#include "cards.json.inc"  // of cards.json, by the build
    ;

#ifdef _WIN32
constexpr char kSystem[] = "windows";
#else
constexpr char kSystem[] = "linux";
#endif

// Paths for Windows may begin with a folder that the system names. False when it doesn't: the rest alone may be where
// anybody can leave a file.
bool expandFolder(StringBuffer& path) {
    for (const char* name : {"%WINDIR", "%PROGRAMFILES(X86)", "%PROGRAMFILES"}) {
        if (!path.beginsWith(name)) continue;
        StringBuffer folder;
        if (!zvGetEnv(name + 1, folder) || folder.getSize() == 0) return false;
        folder.append(path.getString() + strlen(name));
        folder.replaceCharUtf8('\\', '/');
        path = folder;
        break;
    }
    return true;
}

StringBuffer normalizedAtr(const char* text) {
    StringBuffer atr(text);
    atr.toUpperCase();
    atr.trim2();
    // One record stands for this whole family of cards.
    if (atr.beginsWith("3B9F958131FE9F0066465305") && atr.containsSubstring("71DF0000460000"))
        atr.setString("3B9F958131FE9F006646530540081871DF000046000015");
    return atr;
}

ClsJsonObject* findRecord(ClsJsonObject& json, const char* array, const char* member, const StringBuffer& value) {
    XString arrayPath, memberPath, pattern;
    arrayPath.setFromUtf8(array);
    memberPath.setFromUtf8(member);
    pattern.setFromUtf8(value.getString());
    return json.FindRecord(arrayPath, memberPath, pattern, false);
}

bool getPkcs11DriverPaths(ClsJsonObject& driver, const char* system, ExtPtrArraySb& paths, LogBase& log) {
    LogContextExitor context(log, "getPkcs11DriverPaths");
    LogNull quiet;
    const auto add = [&](const std::string& place) {
        StringBuffer path;
        if (!driver.sbOfPathUtf8_nonEmpty(place.c_str(), path, quiet) || !expandFolder(path)) return;
        log.LogDataSb("path", path);
        paths.appendString(path.getString());
    };
    std::string place = std::string("file.") + system;
    const std::string forProcessor = place + (sizeof(void*) == 8 ? ".x64" : ".x86");
    if (driver.hasMember(forProcessor.c_str(), quiet)) place = forProcessor;
    const int count = driver.sizeOfArray(place.c_str(), quiet);
    if (count < 0) add(place);
    for (int i = 0; i < count; i++) add(place + "[" + std::to_string(i) + "]");
    return paths.getSize() > 0;
}

}  // namespace

bool ClsPkcs11::GetCardDataJson(ClsJsonObject& cards, LogBase& log) {
    return cards.load(kCardData, sizeof kCardData - 1, log);
}

bool ClsPkcs11::CardDataLookupAtr(ClsJsonObject& cards, const char* atr, StringBuffer& name, bool& readOnly,
                                  ExtPtrArraySb& paths, LogBase& log) {
    LogContextExitor context(log, "cardDataLookupAtr");
    name.clear();
    readOnly = false;
    paths.removeAllSbs();
    paths.m_ownsObjects = true;

    const ClsRef<ClsJsonObject> card(findRecord(cards, "cards", "atr", normalizedAtr(atr)));
    if (!card) return false;
    StringBuffer id;
    if (!card->sbOfPathUtf8("driver", id, log)) return failWith(log, "Did not find driver member.");
    const ClsRef<ClsJsonObject> driver(findRecord(cards, "drivers", "id", id));
    if (!driver) return failWith(log, "Did not find driver record.");
    if (!getPkcs11DriverPaths(*driver, kSystem, paths, log)) return failWith(log, "Failed to find driver paths.");
    LogNull quiet;
    readOnly = card->boolOf("readOnly", quiet);
    return card->sbOfPathUtf8("name", name, log);
}

bool ClsPkcs11::staysPluggedIn(ClsJsonObject& cards, const char* atr) {
    LogNull quiet;
    const ClsRef<ClsJsonObject> card(findRecord(cards, "cards", "atr", normalizedAtr(atr)));
    return card && card->boolOf("staysPluggedIn", quiet);
}

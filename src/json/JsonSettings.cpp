/*
 * Checks and reads the settings that a caller gives as a JSON object. areReadable and findUnknown
 * find fault with the object as a whole, while textOf and isOn take single values from it. The
 * look-ups get a quiet log of their own, so that a setting that isn't there leaves nothing in the
 * caller's log. The check and isOn share one list of words for on, so a switch that has passed
 * areReadable is off in isOn just when its text is one of the off words.
 */
#include "json/JsonSettings.h"

#include <cstring>

#include "core/base/_clsOwner.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "json/_zvJsonValue.h"
#include "json/ClsJsonObject.h"

namespace jsonSettings {

static bool isOneOf(const StringBuffer& value, std::initializer_list<const char*> words) {
    for (const char* word : words) {
        if (value.equalsIgnoreCase(word)) return true;
    }
    return false;
}

static bool isOnText(const StringBuffer& value) { return isOneOf(value, {"true", "1"}); }

static bool isOffText(const StringBuffer& value) { return isOneOf(value, {"false", "0", "null", ""}); }

bool refuse(const char* path, const StringBuffer& value, const char* isWhat, LogBase& log) {
    StringBuffer sentence("The setting \"");
    sentence.append3(path, "\" is ", isWhat);
    sentence.appendChar('.');
    log.LogDataSb("value", value);
    return failWith(log, sentence.getString());
}

bool areReadable(ClsJsonObject& settings, std::initializer_list<const char*> switches, LogBase& log) {
    if (settings.hasLosses())
        return failWith(log, "The settings are no valid JSON, and some of them couldn't be read. Names need quotes.");
    LogNull quiet;
    for (const char* path : switches) {
        StringBuffer value;
        if (settings.sbOfPathUtf8(path, value, quiet) && !isOnText(value) && !isOffText(value))
            return refuse(path, value, "neither true nor false", log);
    }
    return true;
}

bool textOf(ClsJsonObject& settings, const char* path, StringBuffer& out) {
    LogNull quiet;
    if (settings.typeOf(path, quiet) != kJsonNull && settings.sbOfPathUtf8(path, out, quiet)) return true;
    out.clear();
    return false;
}

bool isAmong(const char* names, const char* name) {
    // The blanks at both ends make whole words match: among " host port ", "por" isn't found. A
    // name with a blank of its own is turned down first, or "host port" would match across two
    // entries.
    StringBuffer word(" ");
    return !strchr(name, ' ') && word.append2(name, " ") && strstr(names, word.getString());
}

StringBuffer findUnknown(ClsJsonObject& settings, std::initializer_list<Names> groups) {
    LogNull quiet;
    for (const Names& known : groups) {
        _clsOwner inner;
        StringBuffer path(known.group);
        if (path.getSize()) {
            StringBuffer value;
            inner.m_object = settings.objectOf(known.group, quiet);
            // A plain value in place of a group is reported under the group's name, unless it is
            // an off word: a group set to false or null counts as left out.
            if (!inner.m_object && settings.sbOfPathUtf8(known.group, value, quiet) && !isOffText(value)) return path;
            if (!inner.m_object || !known.members) continue;
            path.appendChar('.');
        }
        ClsJsonObject& members = inner.m_object ? static_cast<ClsJsonObject&>(*inner.m_object) : settings;
        for (int i = 0; i < members.get_Size(); ++i) {
            XString name;
            if (!members.NameAt(i, name) || isAmong(known.members, name.getUtf8()) ||
                isAmong(known.more, name.getUtf8()))
                continue;
            path.append(name.getUtf8());
            return path;
        }
    }
    return {};
}

bool isOn(ClsJsonObject& settings, const char* path, bool otherwise) {
    LogNull quiet;
    StringBuffer value;
    // A text that is there decides alone: "0" gives false even when `otherwise` is true.
    return settings.sbOfPathUtf8(path, value, quiet) ? isOnText(value) : otherwise;
}

}  // namespace jsonSettings

#include "json/JsonSettings.h"

#include <cstring>

#include "core/base/_clsOwner.h"
#include "core/log/FailWith.h"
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

static bool isNull(ClsJsonObject& settings, const char* path) {
    LogNull quiet;
    const char* const dot = strrchr(path, '.');
    StringBuffer group;
    group.appendN(path, dot ? static_cast<unsigned int>(dot - path) : 0);
    _clsOwner inner;
    if (dot) inner.m_object = settings.objectOf(group.getString(), quiet);
    ClsJsonObject* const members = dot ? static_cast<ClsJsonObject*>(inner.m_object) : &settings;
    return members && members->TypeAt(members->IndexOf(XString(dot ? dot + 1 : path))) == kJsonNull;
}

bool textOf(ClsJsonObject& settings, const char* path, StringBuffer& out) {
    LogNull quiet;
    if (settings.sbOfPathUtf8(path, out, quiet) && !(out.equals("null") && isNull(settings, path))) return true;
    out.clear();
    return false;
}

bool isAmong(const char* names, const char* name) {
    StringBuffer word(" ");
    return !strchr(name, ' ') && word.append2(name, " ") && strstr(names, word.getString());
}

// Appends the one that differs in case only, with quotes.
static void appendSpelling(const char* names, const char* name, StringBuffer& out) {
    StringBuffer all(names), word(" ");
    word.append2(name, " ");
    word.toLowerCase();
    all.toLowerCase();
    const char* const found = strstr(all.getString(), word.getString());
    if (!found || strchr(name, ' ')) return;
    out.appendChar('"');
    out.appendN(names + (found - all.getString()) + 1, word.getSize() - 2);
    out.appendChar('"');
}

static bool areMembersKnown(ClsJsonObject& members, const Names& known, LogBase& log) {
    for (int i = 0; i < members.get_Size(); ++i) {
        XString name;
        if (!members.NameAt(i, name) || isAmong(known.members, name.getUtf8()) || isAmong(known.more, name.getUtf8()))
            continue;
        if (strchr(name.getUtf8(), '.'))
            return failWith(log, R"(A setting such as "a.b" is written as {"a":{"b":...}}.)");
        StringBuffer path(known.group);
        if (path.getSize()) path.appendChar('.');
        path.append(name.getUtf8());
        StringBuffer meant;
        appendSpelling(known.members, name.getUtf8(), meant);
        appendSpelling(known.more, name.getUtf8(), meant);
        return failWithName(log, path.getString(), "setting", meant.getSize() ? meant.getString() : nullptr);
    }
    return true;
}

bool areNamesKnown(ClsJsonObject& settings, std::initializer_list<Names> groups, LogBase& log) {
    LogNull quiet;
    for (const Names& known : groups) {
        if (!*known.group) {
            if (!areMembersKnown(settings, known, log)) return false;
            continue;
        }
        _clsOwner inner;
        StringBuffer value;
        inner.m_object = settings.objectOf(known.group, quiet);
        if (!inner.m_object && settings.sbOfPathUtf8(known.group, value, quiet) && !isOffText(value))
            return refuse(known.group, value, "no object with settings", log);
        if (inner.m_object && known.members &&
            !areMembersKnown(static_cast<ClsJsonObject&>(*inner.m_object), known, log))
            return false;
    }
    return true;
}

bool isOn(ClsJsonObject& settings, const char* path, bool otherwise) {
    LogNull quiet;
    StringBuffer value;
    return settings.sbOfPathUtf8(path, value, quiet) ? isOnText(value) : otherwise;
}

}  // namespace jsonSettings

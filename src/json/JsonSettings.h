#pragma once

#include <initializer_list>

class ClsJsonObject;
class LogBase;
class StringBuffer;

// Settings that callers give as JSON.
namespace jsonSettings {

// False, with the reason in the log, when the parser has passed over some of the text that they were loaded from, or
// when a switch that is there is neither on nor off.
bool areReadable(ClsJsonObject& settings, std::initializer_list<const char*> switches, LogBase& log);

// Answers false, after a sentence such as `The setting "a.b" is neither true nor false.`
bool refuse(const char* path, const StringBuffer& value, const char* isWhat, LogBase& log);

// Replaces `out`. Null is no text, and neither is an object.
bool textOf(ClsJsonObject& settings, const char* path, StringBuffer& out);

// The names that the members of a group may have, each between blanks, or null for any. The settings themselves are the
// group "".
struct Names {
    const char *group, *members, *more = "";
};
bool isAmong(const char* names, const char* name);
// The first that has another name, such as "group.name", or a group that is no object; empty when there is none.
StringBuffer findUnknown(ClsJsonObject& settings, std::initializer_list<Names> groups);

// On are true and 1, off are false, 0, null and nothing.
bool isOn(ClsJsonObject& settings, const char* path, bool otherwise = false);

}  // namespace jsonSettings

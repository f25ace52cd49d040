#pragma once

#include <initializer_list>

class ClsJsonObject;
class LogBase;
class StringBuffer;

// Settings that callers give as JSON. One that can't be read has to fail the call: if it were passed over, something
// else than what was asked for would be done, and called a success.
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
// False, with the name in the log, when a group that is there has another one, or is no object.
bool areNamesKnown(ClsJsonObject& settings, std::initializer_list<Names> groups, LogBase& log);

// On are true and 1, off are false, 0, null and nothing.
bool isOn(ClsJsonObject& settings, const char* path, bool otherwise = false);

}  // namespace jsonSettings

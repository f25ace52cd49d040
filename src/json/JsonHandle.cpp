/*
 * Reads and replaces the values of a JSON object or array by index, and turns their texts into
 * integers, flags and dates. The readers get their text from sbAt and interpret it, so what counts
 * is the text and not the JSON type. The setters share setAt, which checks the old value, makes
 * the new one and stores it under one lock.
 */
#include "json/JsonHandle.h"

#include <climits>
#include <cstdlib>
#include <cstring>

#include "core/base/MethodCall.h"
#include "core/strings/XString.h"
#include "core/time/_zvDateParser.h"
#include "json/_zvJsonDoc.h"
#include "objects/ClsDateTime.h"

int JsonHandle::get_Size() const {
    CritSecExitor lock(this);
    const _zvJsonLock json(*this, _zvJsonLock::kByName);
    return json.m_node ? static_cast<int>(json.m_doc->numMembers(json.m_node)) : 0;
}

bool JsonHandle::sbAt(int index, StringBuffer& out) const {
    _zvJsonLock json(*this);
    const _zvJsonValue* value = json.valueAt(index);
    // A value of kind kNone counts as missing, like an index that has no value.
    return value && value->kind() != _zvJsonValue::kNone && json.m_doc->appendText(*value, out);
}

bool JsonHandle::StringAt(int index, XString& out) {
    MethodCall call(*this, "StringAt");
    out.clear();
    StringBuffer text;
    return (sbAt(index, text) || notFoundAt(m_log, "value", index)) && out.takeFromUtf8Sb(text);
}

int JsonHandle::intIn(const StringBuffer& number) {
    const char* end = number.getString() + strspn(number.getString(), "+-.0123456789");
    // Only a number with an exponent needs the way through a double: 1.5e3 gives 1500.
    if (*end != 'e' && *end != 'E') return number.intValue();
    const double value = number.doubleValue();
    // The cast drops the fraction, so values less than 1 beyond either limit still fit. 1e10 is
    // too large and gives 0.
    return value > INT_MIN - 1.0 && value < INT_MAX + 1.0 ? static_cast<int>(value) : 0;
}

int JsonHandle::IntAt(int index) {
    MethodCall call(*this, "IntAt");
    StringBuffer text;
    return sbAt(index, text) ? intIn(text) : 0;
}

bool JsonHandle::BoolAt(int index) {
    MethodCall call(*this, "BoolAt");
    StringBuffer text;
    return sbAt(index, text) && text.equalsIgnoreCase("true");
}

bool JsonHandle::IsNullAt(int index) {
    MethodCall call(*this, "IsNullAt");
    StringBuffer text;
    return sbAt(index, text) && text.equalsIgnoreCase("null");
}

// ---- Replacing ----

bool JsonHandle::setAt(const char* method, int index, const char* text, bool isString) {
    MethodCall call(*this, method);
    const _zvJsonLock json(*this);
    const _zvJsonValue* const old = json.valueAt(index);
    // An object may be replaced as a member but not as an array element; that case is reported
    // like a missing index.
    const bool mayGo = old && (json.m_node->isObject() || old->kind() != _zvJsonValue::kObject);
    _zvJsonValue value;
    // Checked before makeText, so no new value is left over to release.
    if (!mayGo) return notFoundAt(m_log, "value", index);
    if (!json.m_doc->makeText(text, isString, value, m_log)) return false;
    json.m_doc->setValue(json.m_node, static_cast<unsigned int>(index), value);
    return true;
}

bool JsonHandle::SetStringAt(int index, const XString& value) {
    return setAt("SetStringAt", index, value.getUtf8(), true);
}

bool JsonHandle::SetNumberAt(int index, const XString& number) {
    return setAt("SetNumberAt", index, number.getUtf8(), false);
}

bool JsonHandle::SetIntAt(int index, int value) { return setAt("SetIntAt", index, Digits(value), false); }

bool JsonHandle::SetBoolAt(int index, bool value) { return setAt("SetBoolAt", index, value ? "true" : "false", false); }

bool JsonHandle::SetNullAt(int index) { return setAt("SetNullAt", index, "null", false); }

// ---- Dates ----

// The reader of dates takes an empty text for 0, and any number for seconds since 1970: in milliseconds, as JavaScript
// has them, it would be a time in thousands of years.
static bool mayBeDate(const StringBuffer& value) {
    const char* const text = value.getString();
    // Text with other characters, such as 2024-01-02, isn't held to the limit. strtoll stops at a
    // dot and gives its largest value for too many digits, so those are refused as well.
    const bool isNumber = strspn(text, "0123456789.") == value.getSize();
    return value.getSize() && !(isNumber && strtoll(text, nullptr, 10) > _zvDateParser::kLastSecond);
}

static constexpr char kNoDate[] = "The value is no date.";

bool JsonHandle::readDate(const StringBuffer& value, ClsDateTime& out) {
    return (mayBeDate(value) && out.loadAnyFormat(value)) || failWith(m_log, kNoDate);
}

bool JsonHandle::readDt(const StringBuffer& value, bool local, ClsDtObj& out) {
    ZelvaneSysTime time;
    // Fails before out is touched, so the caller's object keeps its old time.
    if (!mayBeDate(value) || !time.loadAnyFormat(value)) return failWith(m_log, kNoDate);
    ClsDateTime::sysTimeToDtObj(time, local, out);
    return true;
}

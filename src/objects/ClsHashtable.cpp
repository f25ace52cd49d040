#include "objects/ClsHashtable.h"

#include <algorithm>
#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/containers/_zvHashMap.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"
#include "core/text/CodePages.h"
#include "objects/ClsStringBuilder.h"
#include "objects/ClsStringTable.h"

ClsHashtable* ClsHashtable::createNewCls() { return new (std::nothrow) ClsHashtable; }

ClsHashtable::~ClsHashtable() { delete m_map; }

_zvHashMap* ClsHashtable::map() {
    if (!m_map) m_map = _zvHashMap::createNewObject(m_capacity);
    return m_map;
}

// ---- Adding ----

bool ClsHashtable::addStr(const char* key, const char* value) {
    CritSecExitor lock(this);
    return key && map() && m_map->hashInsertString(key, value);
}

bool ClsHashtable::AddStr(const XString& key, const XString& value) {
    MethodCall call(*this, "AddStr");
    return addStr(key.getUtf8(), value.getUtf8());
}

bool ClsHashtable::AddInt(const XString& key, int value) {
    MethodCall call(*this, "AddInt");
    char digits[12];
    zv_int_to_str(value, digits);
    return addStr(key.getUtf8(), digits);
}

bool ClsHashtable::AddQueryParams(const XString& query) {
    MethodCall call(*this, "AddQueryParams");
    ExtPtrArraySb params;
    params.m_ownsObjects = true;
    if (!query.getUtf8Sb().split(params, '&', true, true)) return failWith(m_log, "Failed to split query params.");
    for (int i = 0; i < params.getSize(); ++i) {
        StringBuffer key, value;
        if (!params.sbAt(i)->separate('=', key, value)) key.setString(*params.sbAt(i));
        for (StringBuffer* const text : {&key, &value}) {
            constexpr int kWestern = 1252;
            _zvUrlEncode::urlDecodeSb(*text);
            if (!text->isValidUtf8()) text->convertEncoding(kWestern, kUtf8, m_log);
        }
        if (addStr(key.getString(), value.getString())) continue;
        m_log.LogError(value.getSize() ? "Failed to insert key with non-empty value"
                                       : "Failed to insert key with empty value");
        m_log.LogDataSb("key", key);  // without the value, which may be a password
        return false;
    }
    return true;
}

// ---- XML ----

bool ClsHashtable::AddFromXmlSb(const ClsStringBuilder& xml) {
    MethodCall call(*this, "AddFromXmlSb");
    return map() && m_map->fromXmlSb(xml.m_str);
}

bool ClsHashtable::ToXmlSb(ClsStringBuilder& out) {
    MethodCall call(*this, "ToXmlSb");
    return map() && m_map->toXmlSb(out.m_str);
}

// ---- Reading ----

bool ClsHashtable::lookupStr(const char* key, StringBuffer& out) const {
    CritSecExitor lock(this);
    out.clear();
    return m_map && m_map->hashLookupString(key, out);
}

bool ClsHashtable::LookupStr(const XString& key, XString& out) {
    MethodCall call(*this, "LookupStr");
    StringBuffer value;
    const bool found = lookupStr(key.getUtf8(), value);
    return out.takeFromUtf8Sb(value) && found;
}

int ClsHashtable::LookupInt(const XString& key) {
    MethodCall call(*this, "LookupInt");
    StringBuffer value;
    return lookupStr(key.getUtf8(), value) ? value.intValue() : 0;
}

bool ClsHashtable::Contains(const XString& key) {
    MethodCall call(*this, "Contains");
    return m_map && m_map->hashContains(key.getUtf8());
}

bool ClsHashtable::ContainsIntKey(int key) {
    MethodCall call(*this, "ContainsIntKey");
    char digits[12];
    zv_int_to_str(key, digits);
    return m_map && m_map->hashContains(digits);
}

bool ClsHashtable::GetKeys(ClsStringTable& out) {
    MethodCall call(*this, "GetKeys");
    return m_map && out.appendHashMapKeys(*m_map, m_log);
}

// ---- Removing ----

bool ClsHashtable::Remove(const XString& key) {
    MethodCall call(*this, "Remove");
    return m_map && m_map->hashDelete(key.getUtf8());
}

void ClsHashtable::Clear() {
    MethodCall call(*this, "Clear");
    if (m_map) m_map->hashClear();
}

bool ClsHashtable::ClearWithNewCapacity(int capacity) {
    MethodCall call(*this, "ClearWithNewCapacity");
    // More buckets than that would only cost memory and time.
    constexpr int kDefault = 521, kSmallest = 101, kLargest = 1 << 24;
    m_capacity = capacity == 0 ? kDefault : std::clamp(capacity, kSmallest, kLargest);
    delete m_map;
    m_map = nullptr;
    return map() != nullptr;
}

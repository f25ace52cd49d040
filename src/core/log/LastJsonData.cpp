#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "json/ClsJsonObject.h"

// What is recorded here is silent: the JSON object reports to a log that keeps nothing.

ClsJsonObject* LogBase::getLastJsonData2() {
    if (!m_lastJsonData) m_lastJsonData = ClsJsonObject::createNewCls();
    return m_lastJsonData;
}

ClsJsonObject* LogBase::cloneLastJsonData() {
    ClsJsonObject* json = getLastJsonData2();
    return json ? json->Clone() : nullptr;
}

void LogBase::releaseLastJsonData() {
    m_lastJsonData->decRefCount();
    m_lastJsonData = nullptr;
}

void LogBase::setLastJsonI(int index) {
    if (ClsJsonObject* json = getLastJsonData2()) json->put_I(index);
}

void LogBase::setLastJsonJ(int index) {
    if (ClsJsonObject* json = getLastJsonData2()) json->put_J(index);
}

void LogBase::setLastJsonK(int index) {
    if (ClsJsonObject* json = getLastJsonData2()) json->put_K(index);
}

void LogBase::updateLastJsonData(const char* path, const char* value) {
    LogNull silent;
    if (ClsJsonObject* json = getLastJsonData2()) json->updateString(path, value, silent);
}

void LogBase::updateLastJsonInt(const char* path, int value) {
    LogNull silent;
    if (ClsJsonObject* json = getLastJsonData2()) json->updateInt(path, value, silent);
}

void LogBase::updateLastJsonBool(const char* path, bool value) {
    LogNull silent;
    if (ClsJsonObject* json = getLastJsonData2()) json->updateBool(path, value, silent);
}

void LogBase::updateLastJsonData(const StringBuffer& prefix, const char* name, const char* value) {
    StringBuffer path(prefix);
    path.append2(".", name);
    updateLastJsonData(path.getString(), value);
}

void LogBase::updateLastJsonInt(const StringBuffer& prefix, const char* name, int value) {
    StringBuffer path(prefix);
    path.append2(".", name);
    updateLastJsonInt(path.getString(), value);
}

bool LogBase::emitLastJsonData(StringBuffer& out) const {
    LogNull silent;
    if (m_lastJsonData) m_lastJsonData->emitToSb(out, silent);
    return true;
}

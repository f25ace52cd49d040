#include "core/log/LogBase.h"

// There is no JSON object to keep yet, which counts as an object that could not be created: nothing is recorded.
ClsJsonObject* LogBase::getLastJsonData2() { return nullptr; }
ClsJsonObject* LogBase::cloneLastJsonData() { return nullptr; }
void LogBase::clearLastJsonData() { m_lastJsonData = nullptr; }
void LogBase::setLastJsonI(int) {}
void LogBase::setLastJsonJ(int) {}
void LogBase::setLastJsonK(int) {}
void LogBase::updateLastJsonData(const char*, const char*) {}
void LogBase::updateLastJsonInt(const char*, int) {}
void LogBase::updateLastJsonBool(const char*, bool) {}
void LogBase::updateLastJsonData(const StringBuffer&, const char*, const char*) {}
void LogBase::updateLastJsonInt(const StringBuffer&, const char*, int) {}
bool LogBase::emitLastJsonData(StringBuffer&) const { return true; }

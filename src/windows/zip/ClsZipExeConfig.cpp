// The ZIP object's properties for self-extracting programs.
#include "archive/zip/ClsZip.h"
#include "windows/sfx/SfxConfig.h"

// Made on first use; the caller has the system's lock.
SfxConfig& ClsZip::sfxConfig() const {
    if (!m_sfxConfig) m_sfxConfig = std::make_shared<SfxConfig>();
    return *m_sfxConfig;
}

bool ClsZip::getExeText(const char* key, XString& out) const {
    CritSecExitor lock(m_system);
    return sfxConfig().getParam(key, out);
}

void ClsZip::setExeText(const char* key, const XString& text) {
    CritSecExitor lock(m_system);
    sfxConfig().setParam(key, text.getUtf8());
}

bool ClsZip::isExeSwitchOn(const char* key) const {
    CritSecExitor lock(m_system);
    return sfxConfig().isOn(key);
}

void ClsZip::setExeNumber(const char* key, int value) {
    CritSecExitor lock(m_system);
    sfxConfig().setNumber(key, value);
}

void ClsZip::get_ExeXmlConfig(XString& out) const {
    CritSecExitor lock(m_system);
    sfxConfig().getXml(out);
}

void ClsZip::put_ExeXmlConfig(const XString& xml) {
    CritSecExitor lock(m_system);
    sfxConfig().loadXml(xml);
}

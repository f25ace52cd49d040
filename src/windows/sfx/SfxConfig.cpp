#include "windows/sfx/SfxConfig.h"

#include <utility>

#include "core/strings/XString.h"
#include "xml/ClsXml.h"

SfxConfig::SfxConfig() : m_xml(ClsXml::createNewCls()) {
    static constexpr std::pair<const char*, int> kAtFirst[] = {
        {kAutoTemp, 0},     {kDeleteAfterSetup, 0}, {kShowFin, 0},    {kShowMain, 1},
        {kShowProgress, 1}, {kWaitForSetup, 1},     {kEncryption, 0}, {kKeyLength, 128}};
    if (!m_xml) return;
    m_xml->put_TagUtf8("SfxConfig");
    m_xml->put_EncodingUtf8("utf-8");
    for (const auto& [key, value] : kAtFirst) setNumber(key, value);
}

SfxConfig::~SfxConfig() {
    if (m_xml) m_xml->deleteSelf();
}

void SfxConfig::setParam(const char* key, const char* value) {
    if (m_xml) m_xml->updateChildContent(key, value);
}

void SfxConfig::setNumber(const char* key, int value) {
    if (m_xml) m_xml->updateChildContentInt(key, value);
}

bool SfxConfig::getParam(const char* key, XString& out) const {
    out.clear();
    return m_xml && m_xml->getChildContentUtf8(key, out.getUtf8Sb_rw(), false);
}

bool SfxConfig::isOn(const char* key) const { return m_xml && m_xml->getChildBoolValue(key); }

void SfxConfig::getXml(XString& out) const {
    out.clear();
    if (m_xml) m_xml->GetXml(out);
}

void SfxConfig::getXmlForLog(StringBuffer& out) const {
    if (m_xml) m_xml->getXml2(out);
}

bool SfxConfig::loadXml(const XString& textOrPath) {
    ClsXml* other = ClsXml::createNewCls();
    const bool ok = other && other->LoadXml2(textOrPath, true);
    if (ok) std::swap(m_xml, other);
    if (other) other->deleteSelf();
    return ok;
}

/*
 * Helpers shared by the XML tests: load parses text into an owned ClsXml, and the written
 * overloads turn an element back into compact text, so that tests can compare whole trees as
 * strings.
 */
#pragma once

#include <string>

#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "support/Owned.h"
#include "support/Texts.h"
#include "xml/ClsXml.h"

using X = XString;

using XmlHandle = Owned<ClsXml>;

inline XmlHandle load(const char* text) {
    XmlHandle xml(ClsXml::createNewCls());
    // The result is dropped, so a text that fails to load shows up only in what the caller
    // compares later.
    xml->loadXml(text, true);
    return xml;
}

// The element with all below it, compact and without the declaration.
inline std::string written(const ClsXml& xml) {
    StringBuffer out;
    if (!xml.getXml(true, out)) return "(failed)";
    if (out.beginsWith("<?xml ")) out.removeBefore("?>\r\n", true);
    return out.getString();
}
inline std::string written(const XmlHandle& xml) { return xml ? written(*xml) : "(none)"; }
inline std::string written(ClsXml* newHandle) { return written(XmlHandle(newHandle)); }

#pragma once

#include <vector>

#include "core/strings/StringBuffer.h"

class LogBase;
class XmlSigMap;

// One Reference of a SignedInfo.
struct DSigReference {
    struct Transform {
        StringBuffer algorithm;
        StringBuffer prefixList;
        bool hasXPath = false;
        StringBuffer xpath;
        StringBuffer firstFilter;  // of XPath Filter 2.0: the attribute of the first child, and the second's expression
        StringBuffer secondXPath;
    };

    void parseReference(const XmlSigMap& map, int reference, LogBase& log);
    void parseTransforms(const XmlSigMap& map, int transforms);
    int getHashAlg() const;
    bool isExternal() const { return m_uri.getSize() && m_uri.charAt(0) != '#'; }
    void logReference(LogBase& log) const;

    bool m_uriOmitted = false;
    StringBuffer m_uri;  // as written: "#" and an id, empty for the whole document, or a name outside it
    StringBuffer m_id;
    StringBuffer m_digestMethod;
    StringBuffer m_transformsXml;
    StringBuffer m_digestValue;  // without white space
    std::vector<Transform> m_transforms;
};

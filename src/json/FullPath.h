/*
 * Joins prefix and path as they stand, with no delimiter between, and converts to a plain C
 * string.
 */
#pragma once

#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "json/ClsJsonObject.h"

// A path with the object's PathPrefix in front.
class ClsJsonObject::FullPath {
  public:
    FullPath(const ClsJsonObject& object, const char* path) : m_path(path) {
        // Without a prefix m_path stays the caller's pointer, whose text must outlive this object.
        if (!object.m_pathPrefix) return;
        m_joined.append(*object.m_pathPrefix);
        m_joined.append(path);
        m_path = m_joined.getString();
    }
    FullPath(const ClsJsonObject& object, const XString& path) : FullPath(object, path.getUtf8()) {}

    operator const char*() const { return m_path; }

  private:
    const char* m_path;
    StringBuffer m_joined;
};

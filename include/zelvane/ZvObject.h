#pragma once

#include <cstdint>

#include "zelvane/ZvExport.h"

// The root of every class of the library.
//
// No member throws: failure is false, null or a negative number. One object is used by one thread at a time, unless its
// class says otherwise.
class ZV_API ZvObject {
  public:
    ZvObject() = default;
    ZvObject(const ZvObject&) {}
    ZvObject& operator=(const ZvObject&) { return *this; }
    virtual ~ZvObject();

    // For bindings to other languages: a text that lives as long as the object, made with new char[].
    const char* objcUtf8(const char* text) { return text; }
    void objcUtf8_free();
    char* m_objcBuf = nullptr;
};

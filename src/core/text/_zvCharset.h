#pragma once

#include "core/strings/StringBuffer.h"

// A charset as an object holds it: code page, canonical name, and whether text in it gets a byte-order mark.
class _zvCharset : public ZelvaneObject {
  public:
    // Not reset by a name without prefix.
    enum BomMode { kBomDefault = 0, kBomWanted = 1, kBomForbidden = 2 };
    int m_bomMode = kBomDefault;

    // A prefix "bom-" or "no-bom-" (a colon serves too) says whether a byte-order mark is wanted. Null, "" and "ansi"
    // are the process's ANSI code page, "oem" its OEM one, "default" and "x-user-defined" none. An unknown name is
    // false and leaves none.
    bool setByName(const char* name);
    void setByCodePage(int codePage);
    void clear();
    void copy(const _zvCharset& other);

    int getCodePage() const { return m_codePage; }  // 0 when there is none
    const char* getName() const { return m_name.getString(); }
    bool equals(const char* name) const { return m_name.equals(name); }
    bool isBinary() const { return false; }

  private:
    StringBuffer m_name;
    int m_codePage = 0;
};

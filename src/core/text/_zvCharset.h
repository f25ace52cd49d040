#pragma once

#include <cstring>

#include "core/strings/StringBuffer.h"

class LogBase;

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
    // Whether the name that was set last meant something; logs why not. Text isn't written in a charset that doesn't.
    bool isKnown(LogBase& log) const;
    // Of a name that an application gives to a call, in any spelling that one of them takes.
    static bool isKnown(const char* name, LogBase& log);
    // Goes on with a code page in place of a name that isn't known.
    void standIn(int codePage);
    // For what is verified: it may have been made under that name.
    void takeAsKnown() { m_unknownName[0] = 0; }
    void setByCodePage(int codePage);
    void clear();
    void copy(const _zvCharset& other);

    int getCodePage() const { return m_codePage; }  // 0 when there is none
    const char* getName() const;
    bool equals(const char* name) const { return !strcmp(getName(), name); }
    bool isBinary() const { return false; }

  private:
    int m_codePage = 0;
    char m_unknownName[32] = "";  // its beginning
};

#pragma once

#include <cstdint>

#include "core/base/ZelvaneObject.h"

class ClsBase;
class DataBuffer;
class XString;

// One argument or the result of a task: a number, or an object that it owns.
class _zvTaskArg : public ZelvaneObject {
  public:
    enum Kind { kVoid, kInt, kInt64, kULong, kBool, kString, kBytes, kObject };
    static const char* kindName(int kind);  // "void" to "object"

    ~_zvTaskArg() override { clear(); }
    static _zvTaskArg* createNewObject();

    void clear();
    void setNumber(int kind, int64_t value);
    // The object is owned from now on; null stands for a value that could not be made.
    void setOwned(int kind, ZelvaneObject* object);

    int getKind() const { return m_kind; }
    int64_t getNumber() const { return holdsObject() ? 0 : m_number; }
    // Null when the kind differs or nothing is stored.
    XString* getText() const;
    DataBuffer* getBytes() const;
    ClsBase* getObject() const;
    bool isTrue() const { return holdsObject() ? m_object != nullptr : m_number != 0; }

  private:
    bool holdsObject() const { return m_kind >= kString; }

    union {
        int64_t m_number = 0;
        ZelvaneObject* m_object;
    };
    int m_kind = kVoid;
};

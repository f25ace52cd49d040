#pragma once

#include "core/base/ZelvaneObject.h"

class ExtPtrArray;
class RefCountedObject;
class StringBuffer;

// A name and one reference to a shared object; a plain array of them serves as a small cache by name. Either may be
// absent.
class NamedRcObject : public ZelvaneObject {
  public:
    NamedRcObject() = default;
    NamedRcObject(const char* name, RefCountedObject* object);  // takes a reference of its own
    ~NamedRcObject() override;
    static NamedRcObject* createNewObject(const char* name, RefCountedObject* object);

    void replaceObject(RefCountedObject* object);  // takes a reference of its own
    RefCountedObject* getObject_noIncRc() const { return m_object; }
    RefCountedObject* extractObject();  // hands the reference over

    const char* getName_careful() const;  // never null
    StringBuffer* getNameSb_careful() const { return m_name; }

    // The first holder of that name, in exactly its case; null when there is none.
    static NamedRcObject* findNamedRcObject(const ExtPtrArray& list, const char* name);

  private:
    StringBuffer* m_name = nullptr;  // owned
    RefCountedObject* m_object = nullptr;
};

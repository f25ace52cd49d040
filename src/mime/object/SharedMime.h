#pragma once

#include "core/base/RefCountedObject.h"
#include "mime/entity/MimeMessage2.h"

// A tree of entities that several MIME objects look into. Its lock covers all of them, and the members below.
class SharedMime : public RefCountedObject {
  public:
    static SharedMime* newSharedMime();  // with a count of 0; null when memory is short

    MimeMessage2& root() { return m_root; }
    MimeMessage2* findPart_Careful(uint64_t id) { return m_root.findByZelvaneObjectId(id); }

    // A pointer to an entity is good for as long as this number stays the same.
    uint64_t generation() const { return m_generation; }
    void entitiesMayGo() { m_generation++; }

  private:
    SharedMime() = default;

    MimeMessage2 m_root;
    uint64_t m_generation = 0;
};

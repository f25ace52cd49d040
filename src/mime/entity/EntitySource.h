#pragma once

#include <memory>

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"
#include "mime/header/MimeText.h"

// The bytes of an entity as it came, kept where nobody could make them again of what was read: of what is signed or
// encrypted, and of text with characters that we lack. They are written in place of the entity until it changes.
class EntitySource {
  public:
    using Ptr = std::shared_ptr<const EntitySource>;  // copies of an entity share it

    static Ptr create(DataBuffer& entity);  // takes it over; null when memory is short
    // Of text whose transfer encoding is gone, in a charset of that name. Takes the bytes over.
    static Ptr createText(const StringBuffer& charset, DataBuffer& bytes);

    const DataBuffer& bytes() const { return m_bytes; }
    mimetext::Text header() const { return mimetext::textOf(m_bytes).substr(0, m_bodyStart); }  // with its empty line
    mimetext::Text body() const { return mimetext::textOf(m_bytes).substr(m_bodyStart); }
    // The body without its transfer encoding, and the charset that the header names. Replaces both.
    bool readText(DataBuffer& bytes, StringBuffer& charset) const;

  private:
    DataBuffer m_bytes;
    size_t m_bodyStart = 0;
};

// The base of a class of entities, `Entity`, which has getPart.
template <class Entity>
class HasSource {
  public:
    bool isAsItCame() const { return m_source && !hasChanged(); }

  protected:
    bool hasChanged() const {
        for (int i = 0; const Entity* part = static_cast<const Entity*>(this)->getPart(i); i++) {
            if (part->hasChanged()) return true;
        }
        return m_isChanged;
    }
    void forgetChanges() {  // here and below
        m_isChanged = false;
        for (int i = 0; Entity* part = static_cast<Entity*>(this)->getPart(i); i++) part->forgetChanges();
    }

    EntitySource::Ptr m_source;
    bool m_isChanged = false;  // since it came, its parts aside
};

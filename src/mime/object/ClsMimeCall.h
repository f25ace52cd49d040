#pragma once

#include "core/base/MethodCall.h"
#include "mime/object/ClsMime.h"
#include "mime/object/SharedMime.h"

// The object's entity, with its tree locked for the length of a scope; the object's lock is held already. The tree
// lasts that long, also when the object moves to another. False only when memory is short.
class ClsMime::Entity {
  public:
    explicit Entity(ClsMime& object) : Entity(object, object.m_log) {}
    Entity(ClsMime& object, LogBase& log);
    ~Entity() { release(); }
    Entity(const Entity&) = delete;
    Entity& operator=(const Entity&) = delete;

    explicit operator bool() const { return m_entity != nullptr; }
    MimeMessage2& operator*() const { return *m_entity; }
    MimeMessage2* operator->() const { return m_entity; }
    // For changes that may destroy entities below it.
    MimeMessage2& reshaped() const {
        m_tree->entitiesMayGo();
        return *m_entity;
    }

  private:
    bool find(ClsMime& object);
    void release();

    SharedMime* m_tree = nullptr;  // one reference, and its lock
    MimeMessage2* m_entity = nullptr;
};

// A whole public method, whose work is all on the entity.
template <typename Work>
bool ClsMime::withEntity(const char* method, Work work) {
    MethodCall call(*this, method);
    Entity entity(*this);
    return call.ends(entity && work(entity));
}

// The same, for work that changes what is written.
template <typename Work>
bool ClsMime::changeEntity(const char* method, Work work) {
    return withEntity(method, [&](Entity& entity) {
        entity->noteChange();
        return work(entity);
    });
}

#pragma once

class LogBase;
class _zvJsonDoc;
class _zvJsonPool;
struct _zvJsonAnchor;
struct _zvJsonNode;
struct _zvJsonValue;

// What JSON objects and JSON arrays have in common: they are handles on one node of a document that several handles may
// share. The document lives as long as a handle on any of its nodes does. A handle whose node was removed from the
// document keeps failing until it is loaded anew.
class _clsJsonMixin {
  public:
    _clsJsonMixin() = default;
    virtual ~_clsJsonMixin() { clearJson(); }

    _clsJsonMixin(const _clsJsonMixin&) = delete;
    _clsJsonMixin& operator=(const _clsJsonMixin&) = delete;

    // Lets go of the document. Other handles on it keep it.
    void clearJson();

    // A copy of the node that doesn't belong to a document yet; an empty one when the handle has none.
    bool copyNode(bool object, _zvJsonPool& pool, _zvJsonValue& out) const;

  protected:
    friend class _zvJsonLock;

    // Makes a new handle designate a node of a document whose lock is held. False when memory is short.
    bool attach(_zvJsonDoc* doc, _zvJsonNode* node) const;

    mutable _zvJsonDoc* m_doc = nullptr;      // one reference
    mutable _zvJsonAnchor* m_node = nullptr;  // counted in the document; its contents are under the document's lock
};

// Holds the lock of a handle's document for the length of a scope. The lock of the handle itself comes first.
class _zvJsonLock {
  public:
    // Whoever only follows names leaves the holes of removed members open, so that indexes aren't what callers see.
    enum Access { kAny, kByName };

    explicit _zvJsonLock(const _clsJsonMixin& handle, Access access = kAny);
    ~_zvJsonLock();

    _zvJsonLock(const _zvJsonLock&) = delete;
    _zvJsonLock& operator=(const _zvJsonLock&) = delete;

    _zvJsonValue* valueAt(int index) const;  // null when there is none

    _zvJsonDoc* m_doc;    // null when the handle has none
    _zvJsonNode* m_node;  // null, too, when the node was removed
};

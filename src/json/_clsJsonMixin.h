#pragma once

class _zvJsonDoc;
struct _zvJsonHandle;

// What JSON objects and JSON arrays have in common: they are handles on one node of a document that several handles may
// share. The document lives as long as a handle on any of its nodes does. A handle whose node was removed from the
// document keeps failing until it is loaded anew.
class _clsJsonMixin {
  public:
    _clsJsonMixin() = default;
    virtual ~_clsJsonMixin();

    _clsJsonMixin(const _clsJsonMixin&) = delete;
    _clsJsonMixin& operator=(const _clsJsonMixin&) = delete;

    // Lets go of the document. Other handles on it keep it.
    void clearJson();

  protected:
    mutable _zvJsonDoc* m_doc = nullptr;      // one reference
    mutable _zvJsonHandle* m_node = nullptr;  // one use of the node, counted in the document and guarded by its lock
};

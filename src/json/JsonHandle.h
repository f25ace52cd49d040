#pragma once

#include "core/base/ClsBase.h"
#include "json/_clsJsonMixin.h"

class ClsDateTime;
class ClsDtObj;

// What applications read alike from JSON objects and JSON arrays: the values by index, whatever their type.
class JsonHandle : public ClsBase, public _clsJsonMixin {
  public:
    int get_Size() const;
    bool get_EmitCompact() const { return m_emitCompact; }
    void put_EmitCompact(bool compact) { m_emitCompact = compact; }

    bool StringAt(int index, XString& out);  // the text of any value
    int IntAt(int index);
    bool BoolAt(int index);
    bool IsNullAt(int index);

  protected:
    static int intIn(const StringBuffer& number);   // 0 beyond an int, or for no number
    bool sbAt(int index, StringBuffer& out) const;  // takes the document's lock; the object's own is held

    // The log says it when a value is no date.
    bool readDate(const StringBuffer& value, ClsDateTime& out);
    bool readDt(const StringBuffer& value, bool local, ClsDtObj& out);

    // A new handle on a node of a document whose lock is held. Null without a node, or when memory is short.
    template <class Handle>
    static Handle* handleOn(_zvJsonDoc* doc, _zvJsonNode* node) {
        Handle* handle = node ? Handle::createNewCls() : nullptr;
        if (!handle || handle->attach(doc, node)) return handle;
        handle->deleteSelf();
        return nullptr;
    }

    bool m_emitCompact = true;
    bool m_emitCrLf = true;
};

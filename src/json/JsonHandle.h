#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/chars/CStrings.h"
#include "json/_clsJsonMixin.h"

class ClsDateTime;
class ClsDtObj;

// What applications do alike with JSON objects and JSON arrays: read and replace the values by index.
class JsonHandle : public ClsBase, public _clsJsonMixin {
  public:
    int get_Size() const;
    bool get_EmitCompact() const { return m_emitCompact; }
    void put_EmitCompact(bool compact) { m_emitCompact = compact; }

    bool StringAt(int index, XString& out);  // the text of any value
    int IntAt(int index);
    bool BoolAt(int index);
    bool IsNullAt(int index);
    // Replace a value. In an array an object stays.
    bool SetStringAt(int index, const XString& value);
    bool SetNumberAt(int index, const XString& number);
    bool SetIntAt(int index, int value);
    bool SetBoolAt(int index, bool value);
    bool SetNullAt(int index);

  protected:
    // An integer as it stands in JSON.
    struct Digits {
        explicit Digits(int value) { zv_int_to_str(value, text); }
        operator const char*() const { return text; }
        char text[12];
    };

    bool setAt(const char* method, int index, const char* text, bool isString);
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

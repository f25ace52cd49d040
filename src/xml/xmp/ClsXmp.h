#pragma once

#include "core/base/ClsBase.h"
#include "core/containers/AttributeSet.h"
#include "xml/xmp/XmpContainer.h"

class ClsStringArray;
class ClsXml;
class TreeNode;
class ZelvaneSysTime;

// The XMP metadata of a JPEG or TIFF image. An image may have several packets, mostly it has one; each is an XML
// document. What is changed in them is written by the next save.
//
// The members that take such a document read and write properties in it, wherever the handle points. A property, and a
// field of a structure, is named with its prefix: "dc:format". The usual prefixes are known.
class ClsXmp : public ClsBase {
  public:
    static ClsXmp* createNewCls();

    // ---- Images and their packets ----
    bool LoadAppFile(const XString& path);
    bool LoadFromBuffer(const DataBuffer& bytes, const XString& kind);  // "jpg" or "tif"
    bool SaveAppFile(const XString& path);                              // may be the file that was loaded
    bool SaveToBuffer(DataBuffer& out);                                 // replaces `out`
    int get_NumEmbedded() const;                                        // with those that were removed
    ClsXml* GetEmbedded(int index);
    ClsXml* NewXmp();          // an empty document, for Append
    bool Append(ClsXml& xml);  // a new packet
    bool RemoveEmbedded(int index);
    bool RemoveAllEmbedded();

    // ---- Namespaces of further prefixes ----
    void AddNsMapping(const XString& prefix, const XString& uri);
    void RemoveNsMapping(const XString& prefix);

    // ---- Simple properties ----
    // If the property is an array, the value is added to it.
    bool AddSimpleStr(ClsXml& xml, const XString& name, const XString& value);
    bool AddSimpleInt(ClsXml& xml, const XString& name, int value);
    bool AddSimpleDate(ClsXml& xml, const XString& name, const ZelvaneSysTime& value);
    bool GetSimpleStr(ClsXml& xml, const XString& name, XString& out);
    int GetSimpleInt(ClsXml& xml, const XString& name);                         // -1 when there is none
    bool GetSimpleDate(ClsXml& xml, const XString& name, ZelvaneSysTime& out);  // true also when it is no date
    bool RemoveSimple(ClsXml& xml, const XString& name) {
        return removeProperty("RemoveSimple", xml, name);
    }  // true also when there is none

    // ---- Arrays: "bag" has no order, "seq" has one, "alt" has alternatives ----
    bool AddArray(ClsXml& xml, const XString& arrayType, const XString& name, ClsStringArray& values);
    ClsStringArray* GetArray(ClsXml& xml, const XString& name);
    bool RemoveArray(ClsXml& xml, const XString& name) { return removeProperty("RemoveArray", xml, name); }

    // ---- Structures ----
    bool get_StructInnerDescrip() const { return m_structInnerDescrip; }
    void put_StructInnerDescrip(bool on) { m_structInnerDescrip = on; }  // new ones have an rdf:Description inside
    bool AddStructProp(ClsXml& xml, const XString& structName, const XString& field, const XString& value);
    bool GetStructValue(ClsXml& xml, const XString& structName, const XString& field, XString& out);
    ClsStringArray* GetStructPropNames(ClsXml& xml, const XString& structName);
    bool RemoveStructProp(ClsXml& xml, const XString& structName, const XString& field);
    bool RemoveStruct(ClsXml& xml, const XString& name) { return removeProperty("RemoveStruct", xml, name); }

    ClsXml* GetProperty(ClsXml& xml, const XString& name);  // the element of any property

    // ---- Dates as they stand in properties; both are always true ----
    bool DateToString(const ZelvaneSysTime& date, XString& out);
    bool StringToDate(const XString& text, ZelvaneSysTime& out);

  private:
    bool addSimple(const char* methodName, ClsXml& xml, const XString& name, const char* value,
                   const ZelvaneSysTime* date = nullptr);
    bool getSimple(const char* methodName, ClsXml& xml, const XString& name, StringBuffer& out,
                   ZelvaneSysTime* date = nullptr);
    bool removeProperty(const char* methodName, ClsXml& xml, const XString& name);

    // These work on elements of a document whose lock is held.
    // The one that has the property, whoever declares its prefix; else the first that does.
    TreeNode* findDescription(TreeNode& root, const char* name);
    TreeNode* obtainDescription(TreeNode& root, const char* name);  // likewise; makes it if need be
    // The element that holds a structure's fields. Logs the sentence that the caller gives for a missing one.
    TreeNode* findStructure(TreeNode& root, const char* name, const char* noStructure,
                            const char* noDescription = nullptr);
    void declareNamespace(TreeNode& node, const char* name);

    XmpContainer m_container;
    AttributeSet m_namespaces;  // of the prefixes that the application added
    bool m_structInnerDescrip = true;
};

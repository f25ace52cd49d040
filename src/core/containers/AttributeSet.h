#pragma once

#include "core/base/ZelvaneObject.h"

class ExtIntArray;
class StringBuffer;

// The attributes of one XML element, in the order in which they were added. A tree has tens of thousands of these, so
// all names and values share one string, and nothing is allocated before the first attribute.
//
// Names compare byte for byte. Getters replace what their output strings hold. Its owner serialises access.
class AttributeSet : public ZelvaneObject {
  public:
    AttributeSet() = default;
    ~AttributeSet() override { clear(); }

    static AttributeSet* createNewObject();  // null when memory is short

    // For attributes added from now on: a new one replaces those of its name; names become lower-case.
    void setPreventDuplicates(bool on) { m_preventDuplicates = on; }
    void setLowercaseNames(bool on) { m_lowercaseNames = on; }

    // Without a name they add nothing, which isn't a failure. False when memory is short.
    bool addAttribute2(const char* name, unsigned int nameLen, const char* value, unsigned int valueLen);
    bool addAttributeSb(StringBuffer& name, const char* value, unsigned int valueLen);  // may change name's case
    bool removeAttribute(const char* name);  // all of that name; false when there is none
    // Overwrites the value of attribute i, unless the new one is longer: then nothing changes, and the answer is true.
    bool replaceAttrSmallerValue(int i, const StringBuffer& value);
    void toLowercaseNames();
    void clear();

    int numAttributes() const;
    int getSize() const { return numAttributes(); }
    void getAttributeName(int i, StringBuffer& out) const;
    bool getAttributeValue(int i, StringBuffer& out) const;
    bool getAttribute(int i, StringBuffer& nameOut, StringBuffer& valueOut) const;
    bool getAttributeValue(const char* name, StringBuffer& out) const;  // of the first with that name
    bool hasAttribute(const char* name) const;
    bool hasAttrWithValue(const char* name, const char* value) const;
    // In the pattern "*" stands for any run of bytes, and case counts. A name "*:x" finds x with any prefix or none.
    bool hasMatchingAttribute(const char* name, bool caseSensitive, const char* valuePattern) const;

    // Each attribute as a space and name="value".
    void appendXml(StringBuffer& out) const;
    // The value as it must stand between double quotes; it ends at a zero byte.
    static void appendAttrValue(StringBuffer& out, const char* value, int len);

  private:
    struct Part;  // a name or a value: some bytes of the text

    Part name(int i) const;
    Part value(int i) const;
    Part part(int k) const;
    int find(const char* name) const;
    bool add(const Part& name, const Part& value);
    bool appendPart(const Part& part);
    bool remove(const Part& name);

    bool m_preventDuplicates = false;
    bool m_lowercaseNames = false;
    // Owned. The text has each name and its value in turn; the array has where each of them ends.
    StringBuffer* m_text = nullptr;
    ExtIntArray* m_ends = nullptr;
};

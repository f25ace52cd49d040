#pragma once

#include "core/base/NonRefCountedObj.h"

class ZelvaneQSorter;

// The general list: a growing array of object pointers, null allowed. It only stores pointers unless m_ownsObjects is
// set; removing an element hands it back undeleted in any case. Its owner serialises access.
// Objects that aren't alive are refused, and when memory is short an operation fails without changing anything.
class ExtPtrArray : public NonRefCountedObj {
  public:
    ExtPtrArray() = default;
    // Arguments that aren't positive count as 5.
    ExtPtrArray(int initialCapacity, int growBy);
    ~ExtPtrArray() override;

    static ExtPtrArray* createNewObject();

    int getSize() const { return m_count; }
    int getCapacity() const { return m_capacity + m_numInFront; }
    ZelvaneObject* elementAt(int i) const;  // null when there is none
    ZelvaneObject* lastElement() const { return elementAt(m_count - 1); }

    bool appendPtr(ZelvaneObject* object);
    bool appendObject(ZelvaneObject* object) { return appendPtr(object); }
    bool appendStringPair(const char* name, const char* value);
    // An index beyond either end means that end.
    bool insertAt(int i, ZelvaneObject* object);
    // Fills up with null slots when i lies beyond the end. The element replaced isn't deleted.
    bool setAt(int i, ZelvaneObject* object);
    void zeroAt(int i);

    // These hand the element to the caller.
    ZelvaneObject* removeAt(int i);
    ZelvaneObject* pop() { return removeAt(m_count - 1); }

    void discardFirstN(int n);  // deletes nothing
    bool swap(int i, int j);
    bool movePtr(int from, int to);  // a negative `to` means the last position
    void trimNulls();                // at the end only
    void removeAll() { m_count = 0; }
    // Deletes the elements even when the array doesn't own them; only m_noDelete prevents it.
    void removeAllObjects();

    // Moves all live elements of src to the end of this array, which also takes over src's m_noDelete.
    bool transferPtrs(ExtPtrArray& src);
    void copyTo(ZelvaneObject** dst) const;
    void sortExtArray(int how, ZelvaneQSorter& sorter);

  private:
    static constexpr int kDefaultStep = 5;

    bool reserve(int extra);

    ZelvaneObject** block() const { return m_slots ? m_slots - m_numInFront : nullptr; }
    void shiftStart(int n);

    int m_growBy = kDefaultStep;
    int m_capacity = 0;  // from the first element on

  protected:
    int m_count = 0;
    ZelvaneObject** m_slots = nullptr;  // those from m_count on may be stale

  public:
    bool m_ownsObjects = false;  // the destructor deletes the elements
    bool m_noDelete = false;     // nothing deletes them

  private:
    int m_numInFront = 0;  // slots that removed elements have left there
};

#pragma once

class StringBuffer;

// A growing array of integers. Reading outside it gives 0. When memory is short an operation answers false and leaves
// the values alone. No lock.
class ExtIntArray {
  public:
    ExtIntArray() = default;
    virtual ~ExtIntArray();

    ExtIntArray(const ExtIntArray&) = delete;
    ExtIntArray& operator=(const ExtIntArray&) = delete;

    static ExtIntArray* createNewObject();
    bool initAfterConstruct(int initialCapacity, int growBy);

    int getSize() const { return m_count; }
    int getExtendSize() const { return m_growBy; }
    void setExtendSize(int growBy) { m_growBy = growBy; }
    int* getMemoryPtr_careful() { return m_values; }  // until the next change of size
    const int* getMemoryPtr_careful() const { return m_values; }

    int elementAt(int i) const { return i >= 0 && i < m_count ? m_values[i] : 0; }
    int lastElement() const { return elementAt(m_count - 1); }
    int peek() const { return lastElement(); }
    int findNext(int value, int start) const;  // its index from `start` on, or -1
    int firstOccurance(int value) const { return findNext(value, 0); }
    int numGreaterThan(int value) const;

    bool append(int value) {
        if (m_count >= m_capacity && !enlarge()) return false;
        m_values[m_count++] = value;
        return true;
    }
    bool insertAt(int i, int value);  // an index beyond either end means that end
    // These two fill up with zeros when i lies beyond the end.
    bool setAt(int i, int value);
    bool addToValue(int i, int delta);
    void deleteAt(int i);
    int pop() { return m_count > 0 ? m_values[--m_count] : 0; }
    void clear() { m_count = 0; }
    void removeVal(int value);  // all of them

    void copyTo(int* dst) const;
    bool copyIntArray(const ExtIntArray& src);
    // Appends one value a field; a field that is no number gives 0.
    void loadDelimited(const char* text, char delimiter);
    void toDelimited(StringBuffer& out, char delimiter) const;

  private:
    bool enlarge();
    bool extendTo(int i);

    int m_growBy = 50;
    int m_capacity = 0;
    int m_count = 0;
    int* m_values = nullptr;
};

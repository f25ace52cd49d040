#pragma once

#include <cstdint>
#include <string_view>
#include <utility>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"

// The small types that all of the PDF engine uses.

// Bytes that somebody else keeps: mostly one value as it is written in a file, a token. An empty one means "none".
using PdfText = std::string_view;

inline PdfText textOf(const DataBuffer& bytes) {
    return PdfText(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize());
}
inline const unsigned char* bytesOf(PdfText text) { return reinterpret_cast<const unsigned char*>(text.data()); }
inline unsigned int sizeOf(PdfText text) { return static_cast<unsigned int>(text.size()); }
inline bool appendText(DataBuffer& out, PdfText text) { return out.append(text.data(), sizeOf(text)); }
inline bool beginsWith(PdfText text, PdfText start) { return text.substr(0, start.size()) == start; }

enum class PdfKind : uint8_t {
    kNothing = 0,
    kBoolean,
    kNumeric,
    kString,
    kName,
    kArray,
    kDictionary,
    kStream,
    kNull = 9,
    kReference
};

// What a reference says.
struct PdfId {
    static constexpr uint32_t kMaxObjNum = 8388607;

    uint32_t objNum = 0;
    uint32_t genNum = 0;

    void logNumbers(LogBase& log) const {
        log.LogDataUint32("objNum", objNum);
        log.LogDataUint32("genNum", genNum);
    }
};

// In page coordinates, with left <= right and bottom <= top.
struct PdfRect {
    double left = 0, bottom = 0, right = 0, top = 0;

    double width() const { return right - left; }
    double height() const { return top - bottom; }
};

// The answer of a failure, to be returned as it is: false, or an empty result. The code tells in a log which place in
// the source refused the document; it is looked up by a search, and otherwise means nothing.
inline bool pdfParseError(int code, LogBase& log) {
    log.LogDataLong("pdfParseError", code);
    return false;
}
template <class Result>
Result pdfNoResult(int code, LogBase& log) {
    pdfParseError(code, log);
    return Result();
}

// One counted reference, or none.
template <class Counted>
class PdfRef {
  public:
    PdfRef(Counted* object = nullptr) : m_object(object) {
        if (m_object) m_object->incRefCount();
    }
    PdfRef(const PdfRef& other) : PdfRef(other.m_object) {}
    template <class Derived>
    PdfRef(const PdfRef<Derived>& other) : PdfRef(other.get()) {}
    ~PdfRef() {
        if (m_object) m_object->decRefCount();
    }
    PdfRef& operator=(PdfRef other) {
        std::swap(m_object, other.m_object);
        return *this;
    }

    Counted* get() const { return m_object; }
    Counted* operator->() const { return m_object; }
    Counted& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object; }

  private:
    Counted* m_object;
};

// A growing list of plain records. What makes it longer is false when memory is short.
template <class Record>
class PdfList {
  public:
    uint32_t size() const { return m_bytes.getSize() / sizeof(Record); }
    bool empty() const { return m_bytes.empty(); }
    Record* begin() { return reinterpret_cast<Record*>(m_bytes.getData2()); }
    Record* end() { return begin() + size(); }
    const Record* begin() const { return reinterpret_cast<const Record*>(m_bytes.getData2()); }
    const Record* end() const { return begin() + size(); }
    Record& operator[](uint32_t i) { return begin()[i]; }
    const Record& operator[](uint32_t i) const { return begin()[i]; }
    Record& last() { return end()[-1]; }

    bool append(const Record& record) { return reserve(size() + 1) && m_bytes.append(&record, sizeof record); }
    // New records are all zeros.
    bool resize(uint32_t count) { return reserve(count) && m_bytes.resize(count * sizeof(Record)); }
    void remove(uint32_t i) { m_bytes.removeChunk(int64_t{i} * sizeof(Record), sizeof(Record)); }
    Record pop() {
        const Record record = last();
        m_bytes.shorten(sizeof record);
        return record;
    }
    void clear() { m_bytes.clearWithDeallocate(); }

  private:
    bool reserve(uint32_t count) {
        const uint64_t needed = uint64_t{count} * sizeof(Record);
        if (needed <= m_bytes.getBufSize()) return true;
        const uint64_t roomy = needed + m_bytes.getSize() / 2 + 7 * sizeof(Record);
        return roomy <= INT32_MAX && m_bytes.reallocate(static_cast<unsigned int>(roomy));
    }

    DataBuffer m_bytes;
};

// A byte for each object number, 0 at first: for walks that must meet nothing twice.
class PdfMarks {
  public:
    uint8_t get(uint32_t objNum) const { return objNum < m_marks.size() ? m_marks[objNum] : 0; }
    bool set(uint32_t objNum, uint8_t mark) {
        if (objNum > PdfId::kMaxObjNum || (objNum >= m_marks.size() && !m_marks.resize(objNum + 1))) return false;
        m_marks[objNum] = mark;
        return true;
    }
    bool isFirstVisit(uint32_t objNum) { return !get(objNum) && set(objNum, 1); }
    void clear() { m_marks.clear(); }

  private:
    PdfList<uint8_t> m_marks;
};

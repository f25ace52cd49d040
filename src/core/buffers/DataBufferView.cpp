#include "core/buffers/DataBufferView.h"

#include <algorithm>

#include "core/base/CritSecExitor.h"

DataBufferView::~DataBufferView() { CritSecExitor waitForOthers(this); }

const unsigned char* DataBufferView::getViewData() const {
    CritSecExitor lock(this);
    return m_bytes.getDataAt2(m_index);
}

unsigned int DataBufferView::getViewSize() const {
    CritSecExitor lock(this);
    return unread();
}

bool DataBufferView::append(const void* p, unsigned int n) {
    CritSecExitor lock(this);
    return m_bytes.append(p, n);
}

bool DataBufferView::append(const DataBuffer& data) {
    CritSecExitor lock(this);
    return m_bytes.append(data);
}

bool DataBufferView::appendTaking(DataBuffer& data) {
    CritSecExitor lock(this);
    if (m_bytes.empty() && !data.isBorrowed()) {
        m_bytes.takeData_kb(data);
    } else if (!m_bytes.append(data)) {
        return false;
    }
    data.clear();
    return true;
}

void DataBufferView::lendBlock(DataBuffer& data) {
    CritSecExitor lock(this);
    if (m_bytes.empty() && data.empty()) m_bytes.swapData(data);
}

bool DataBufferView::takeNBytes(unsigned int n, DataBuffer& out) {
    CritSecExitor lock(this);
    if (n > unread() || !out.append(m_bytes.getDataAt2(m_index), n)) return false;
    return addToViewIdx(n);
}

bool DataBufferView::takeNBytesP(unsigned int n, void* dst) {
    CritSecExitor lock(this);
    if (!dst || n > unread()) return false;
    if (n) memcpy(dst, m_bytes.getDataAt2(m_index), n);
    return addToViewIdx(n);
}

bool DataBufferView::addToViewIdx(unsigned int n) {
    CritSecExitor lock(this);
    if (n >= unread()) {
        clear();
        return true;
    }
    m_index += n;
    return optimizeView();
}

// Moves the unread bytes to the front. Each byte read pays for moving at most one other, however much is waiting.
bool DataBufferView::optimizeView() {
    CritSecExitor lock(this);
    const unsigned int size = m_bytes.getSize();
    if (m_index >= size) {
        clear();
        return true;
    }
    const unsigned int enough = size > 2000000 ? 1990000 : size > 200000 ? 199000 : size > 20000 ? 19900 : UINT32_MAX;
    if (m_index > enough && m_index >= size / 2) {
        m_bytes.slideTailToFront(size - m_index);
        m_index = 0;
    }
    return true;
}

void DataBufferView::clear() {
    CritSecExitor lock(this);
    m_bytes.clear();
    m_index = 0;
}

void DataBufferView::takeView(DataBufferView& other) {
    if (&other == this) return;
    CritSecExitor lock(this);
    m_bytes.takeData(other.m_bytes);
    m_index = other.m_index;
    other.m_bytes.clear();
    other.m_index = 0;
}

void DataBufferView::replaceChar(unsigned char from, unsigned char to) {
    CritSecExitor lock(this);
    unsigned char* first = m_bytes.getDataAt2(m_index);
    if (first) std::replace(first, first + unread(), from, to);
}

unsigned int DataBufferView::heapUsage() const {
    CritSecExitor lock(this);
    return m_bytes.memoryUsage() - static_cast<unsigned int>(sizeof m_bytes);
}

bool DataBuffer::appendView(DataBufferView& view) {
    CritSecExitor lock(&view);
    return append(view.getViewData(), view.getViewSize());
}

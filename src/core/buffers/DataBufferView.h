#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/buffers/DataBuffer.h"

// A byte queue with a lock of its own: one thread may append while another takes bytes from the front. Taking moves
// nothing until enough has gathered in front.
class DataBufferView : public ZelvaneCritSec {
  public:
    DataBufferView() = default;
    ~DataBufferView() override;

    // The unread bytes; null when there are none. The next append may free them: who reads them while another thread
    // appends holds this object's lock until addToViewIdx, or calls takeNBytes instead.
    const unsigned char* getViewData() const;
    unsigned int getViewSize() const;

    bool append(const void* p, unsigned int n);
    bool append(const DataBuffer& data);
    bool appendTaking(DataBuffer& data);  // without a copy when there are no unread bytes; leaves `data` empty
    // While there are no unread bytes, gives the empty `data` this queue's memory, to be filled for appendTaking.
    void lendBlock(DataBuffer& data);
    // All n bytes or none. They are appended to `out`.
    bool takeNBytes(unsigned int n, DataBuffer& out);
    bool takeNBytesP(unsigned int n, void* dst);
    // Counts n bytes as read.
    bool addToViewIdx(unsigned int n);
    bool optimizeView();
    void clear();
    // Nobody else may use the other view meanwhile.
    void takeView(DataBufferView& other);
    void replaceChar(unsigned char from, unsigned char to);
    unsigned int heapUsage() const;

  private:
    unsigned int unread() const { return m_index < m_bytes.getSize() ? m_bytes.getSize() - m_index : 0; }

    DataBuffer m_bytes;
    unsigned int m_index = 0;  // the first unread byte
};

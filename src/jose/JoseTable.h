#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "jose/JoseText.h"

class _zvPublicKey;
class ClsPrivateKey;
class ClsPublicKey;
class XString;

namespace jose {

constexpr int kMaxIndex = 1000;
bool checkIndex(int index, LogBase& log);

// What each signature or recipient has, by its index. A slot is an owning pointer, and may be empty.
template <class Slot>
class Table {
  public:
    auto* at(int index) const { return index >= 0 && index < size() ? m_slots[index].get() : nullptr; }
    int size() const { return static_cast<int>(m_slots.size()); }  // up to the last slot that was set
    void clear() { m_slots.clear(); }

    // False, and nothing done, for an empty one.
    bool set(int index, Slot slot) {
        if (!slot || index < 0 || index > kMaxIndex) return false;
        if (index >= size()) m_slots.resize(index + 1);
        m_slots[index] = std::move(slot);
        return true;
    }

  private:
    std::vector<Slot> m_slots;
};

using Secret = std::unique_ptr<DataBuffer>;
using Key = std::unique_ptr<_zvPublicKey>;

// Copies for the tables; null after a failure.
Secret copyOfSecret(const void* bytes, unsigned int n);
Secret decodeSecret(const XString& text, const XString& encoding, LogBase& log);
Key copyOfKey(const ClsPrivateKey& key, LogBase& log);
Key copyOfKey(const ClsPublicKey& key, LogBase& log);

}  // namespace jose

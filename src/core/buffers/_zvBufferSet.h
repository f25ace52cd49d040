#pragma once

// Byte ranges that a hash digests as if they were one input. Its user fills in the fields, with kMaxRanges at most; a
// range that is null or empty is skipped. An HMAC puts its key block into range 0, so its data starts at range 1.
class _zvBufferSet {
  public:
    static constexpr unsigned int kMaxRanges = 256;

    virtual ~_zvBufferSet() = default;

    const unsigned char* m_data[kMaxRanges] = {};
    unsigned int m_length[kMaxRanges] = {};
    unsigned int m_count = 0;
};

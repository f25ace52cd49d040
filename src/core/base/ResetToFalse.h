#pragma once

// Keeps a flag true for the length of a scope, to mark an operation as running.
class ResetToFalse {
  public:
    ResetToFalse() = default;
    explicit ResetToFalse(bool& flag) : m_flag(&flag) { flag = true; }
    virtual ~ResetToFalse() {
        if (m_flag) *m_flag = false;
    }

    ResetToFalse(const ResetToFalse&) = delete;
    ResetToFalse& operator=(const ResetToFalse&) = delete;

    bool* m_flag = nullptr;
};

#pragma once

// The version of the system, as it tells it to this program: without a manifest that is never more than 6.2.
class WindowsVersion {
  public:
    WindowsVersion();

    bool isBeforeWindows8() const { return m_major < 6 || (m_major == 6 && m_minor < 2); }

  private:
    unsigned int m_major = 0;
    unsigned int m_minor = 0;
};

#pragma once

#include <cstdlib>
#include <ctime>
#include <optional>
#include <string>

#include "core/time/LocalZone.h"
#include "support/PosixCalls.h"

// The process's time zone for the length of a scope. Tests that name none hold in every one.
class Zone {
  public:
    explicit Zone(const char* name) {
        if (const char* before = getenv("TZ")) m_before = before;
        zv_tzset();  // so that the library doesn't read it again
        set(name);
    }
    ~Zone() { set(m_before ? m_before->c_str() : nullptr); }

  private:
    static void set(const char* name) {
        name ? setenv("TZ", name, 1) : unsetenv("TZ");
        tzset();
    }
    std::optional<std::string> m_before;
};

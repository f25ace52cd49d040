#pragma once

#include "core/platform/Psdk.h"

// The process's ANSI code page for the length of a test; otherwise it follows the environment.
class AnsiCodePage {
  public:
    explicit AnsiCodePage(int codePage) : m_before(Psdk::getAnsiCodePage()) { set(codePage); }
    ~AnsiCodePage() { set(m_before); }

  private:
    static void set(int codePage);

    int m_before;
};

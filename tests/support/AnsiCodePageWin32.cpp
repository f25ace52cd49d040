#include "core/platform/SharedLibrary.h"
#include "core/strings/StringBuffer.h"
#include "support/AnsiCodePage.h"

static unsigned int chosen = 0;

static unsigned int systemCodePage() {
    SharedLibrary kernel;
    StringBuffer reason;
    unsigned int (*get)() = nullptr;
    return kernel.loadFromSystem("kernel32.dll", reason) && kernel.bind("GetACP", get) ? get() : 0;
}

// The code page is the system's and can't be set, so a program that links this imports GetACP from here.
extern "C" {
unsigned int (*__imp_GetACP)() = [] {
    static const unsigned int system = systemCodePage();
    return chosen ? chosen : system;
};
}

void AnsiCodePage::set(int codePage) { chosen = codePage; }

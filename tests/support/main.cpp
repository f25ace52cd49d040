#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

#include "zelvane/ZvSettings.h"

int main(int argc, char** argv) {
    // What the machine has in its stores concerns only the tests that ask for it.
    ZvSettings::m_autoSearchWinCertStores = false;
#ifndef _WIN32
    // Neither do its language and charset.
    for (const char* name : {"LANG", "LC_ALL"}) setenv(name, "C.UTF-8", 1);
    unsetenv("LANGUAGE");
    // Commands and servers' settings name temporary folders without quotes.
    if (const char* folder = getenv("TMPDIR"); folder && strchr(folder, ' ')) unsetenv("TMPDIR");
    setenv("GNUTLS_SYSTEM_PRIORITY_FILE", "/dev/null", 1);  // some systems forbid old versions
#endif
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}

#include <gtest/gtest.h>

#include "zelvane/ZvSettings.h"

int main(int argc, char** argv) {
    // What the machine has in its stores concerns only the tests that ask for it.
    ZvSettings::m_autoSearchWinCertStores = false;
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}

#include "support/Skip.h"

#include <gtest/gtest.h>

void skipTest(const char* reason) {
    [reason] { GTEST_SKIP() << reason; }();
    // GoogleTest takes this exception for "reported already".
    throw testing::AssertionException(
        testing::TestPartResult(testing::TestPartResult::kSkip, __FILE__, __LINE__, reason));
}

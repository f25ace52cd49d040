#include "support/OwnStack.h"
#include "support/Skip.h"

static constexpr const char* kReason = "A thread can't be given its stack.";

void runOnOwnStack(const std::function<void()>&) { skipTest(kReason); }
bool isOnOwnStack(const void*, size_t) { skipTest(kReason); }

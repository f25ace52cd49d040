#include "support/Command.h"
#include "support/Skip.h"

int runCommand(const std::string&, std::string*) { skipTest("Needs a program of Linux."); }

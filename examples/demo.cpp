/*
 * Creates a lock and its scope guard, then prints one line.
 */
#include <cstdio>

#include "core/base/CritSecExitor.h"

int main() {
    ZelvaneCritSec lock;
    CritSecExitor guard(&lock);
    std::printf("Zelvane 9.5.0.0 works here.\n");
}

/*
 * Gives the three reporting hooks empty bodies, so calling them changes nothing.
 */
#include "core/platform/Psdk.h"

void Psdk::badObjectFound(const char*) {}
void Psdk::corruptObjectFound(const char*) {}
void Psdk::assertInRange(int, int, int) {}

/*
 * Pins the library when a hold is taken; release leaves it pinned.
 */
#include "core/platform/LibraryHold.h"
#include "core/platform/Win32.h"

void LibraryHold::take() { Win32::pinLibrary(); }
void LibraryHold::release() {}

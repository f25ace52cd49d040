/*
 * Creates integer objects with the form of new that doesn't throw.
 */
#include "core/base/ZelvaneInt.h"

#include <new>

ZelvaneInt* ZelvaneInt::createNewObject2(int value) { return new (std::nothrow) ZelvaneInt(value); }

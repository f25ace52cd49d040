/*
 * Follows the reference count of an object through a named holder, and looks up holders by name in
 * a list.
 */
#include <gtest/gtest.h>

#include "core/base/NamedRcObject.h"
#include "core/base/RefCountedObject.h"
#include "core/containers/ExtPtrArray.h"

namespace {

TEST(NamedRcObject, CountsItsReference) {
    auto* object = new RefCountedObject;
    object->incRefCount();
    {
        NamedRcObject holder("font", object);
        // Replacing an object by itself must leave the count as it was: one reference for the test
        // and one for the holder.
        holder.replaceObject(object);
        EXPECT_EQ(object->getRefCount(), 2);
        EXPECT_EQ(holder.extractObject(), object);
    }
    // The extracted reference now belongs to the test, so the end of the holder takes nothing away
    // and both are released together below.
    EXPECT_EQ(object->getRefCount(), 2);
    object->decRefCount2();
}

TEST(NamedRcObject, IsFoundByItsExactName) {
    NamedRcObject unnamed, upper("A", nullptr), lower("a", nullptr), second("a", nullptr);
    ExtPtrArray list;
    // The search has to step over an empty slot and an unnamed holder, which even an empty name
    // does not find.
    list.appendPtr(nullptr);
    for (NamedRcObject* holder : {&unnamed, &upper, &lower, &second}) list.appendPtr(holder);
    EXPECT_EQ(NamedRcObject::findNamedRcObject(list, "a"), &lower);
    EXPECT_EQ(NamedRcObject::findNamedRcObject(list, ""), nullptr);
}

}  // namespace

#pragma once

#include <cstring>

#include "core/containers/FirstItems.h"
#include "core/strings/StringBuffer.h"
#include "json/_zvJsonValue.h"

// The first record with each text at a certain path, as far as searches have come in a long array. The document keeps
// it until something changes that the path may lead to.
struct _zvJsonRecords {
    bool isFor(const _zvJsonNode* wantedArray, const char* wantedPath, char wantedDelimiter, bool withCase) const {
        return array == wantedArray && path.equals(wantedPath) && delimiter == wantedDelimiter &&
               caseSensitive == withCase;
    }
    // Whether it stays right when a member of that name changes.
    bool isFreeOf(const _zvJsonText& name) const {
        const bool isOneName =
            !hasNested && !strchr(path.getString(), delimiter) && !strpbrk(path.getString(), " \t\r\n\"\\");
        return isOneName && !(name.n == path.getSize() && !memcmp(name.p, path.getString(), name.n));
    }

    const _zvJsonNode* array = nullptr;
    StringBuffer path;
    char delimiter = '.';
    bool caseSensitive = true;
    bool hasNested = false;  // the text of an array, which changes with all that is in it
    FirstItems<_zvJsonValue> first;
    uint32_t numPassed = 0;
};

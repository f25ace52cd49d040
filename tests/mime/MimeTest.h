#pragma once

#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "support/Mutations.h"
#include "support/Texts.h"

using namespace std::string_literals;

// Lines are written with "|" between them.
inline std::string lines(const std::string& text, const std::string& lineEnd = "\r\n") {
    return replacedAll(text, "|", lineEnd);
}

// Every damaged copy of a text, with what means something in messages
template <typename Work>
void forMutationsOf(const std::string& text, Work work, int usualCount = 2000) {
    Mutations damaged(usualCount, "\r\n\r\n-=?\"\\;<>@(),:* \0\xC3"s);
    damaged.m_most = 6;
    damaged.of({text}, work);
}

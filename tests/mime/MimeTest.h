#pragma once

#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "support/Mutations.h"

using namespace std::string_literals;

inline std::string bytesOf(const DataBuffer& bytes) {
    return bytes.empty() ? "" : std::string(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize());
}

inline std::string replaced(std::string text, const std::string& from, const std::string& to) {
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size())
        text.replace(at, from.size(), to);
    return text;
}

// Lines are written with "|" between them.
inline std::string lines(const std::string& text, const std::string& lineEnd = "\r\n") {
    return replaced(text, "|", lineEnd);
}

// Every damaged copy of a text, with what means something in messages
template <typename Work>
void forMutationsOf(const std::string& text, Work work, int usualCount = 2000) {
    Mutations damaged(usualCount, "\r\n\r\n-=?\"\\;<>@(),:* \0\xC3"s);
    damaged.m_most = 6;
    damaged.of({text}, work);
}

/*
 * Gives the compression tests a common fixture with sample data and conversions between DataBuffer
 * and std::string. The generators have fixed seeds, so the data is the same in each run and a
 * failure can be repeated. Log, parameters and a temporary directory are made anew for each test.
 */
#pragma once

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvIoParams.h"
#include "support/Mutations.h"
#include "support/TempDir.h"

// What the tests of every compression format share.
class CodecTest : public testing::Test {
  public:
    static std::string textOf(const DataBuffer& db) {
        return std::string(reinterpret_cast<const char*>(db.getData2()), db.getSize());
    }
    // Replaces the content, so one buffer can be used for piece after piece.
    static void fill(DataBuffer& db, const std::string& bytes) {
        db.clear();
        db.append(bytes.data(), static_cast<unsigned int>(bytes.size()));
    }

    static std::string noise(size_t n, unsigned int seed = 1) {
        std::mt19937 random(seed);
        std::string s(n, 0);
        for (char& c : s) c = static_cast<char>(random());
        return s;
    }
    // Words, often repeated and slowly changing.
    static std::string words(size_t n) {
        std::mt19937 random(2);
        std::vector<std::string> known;
        std::string s;
        while (s.size() < n) {
            if (known.size() < 500 || random() % 50 == 0) known.push_back(std::to_string(random() % 100000) + "abcde");
            // Picks from the newest 400 words at most. Past 500 known words a new one joins about
            // once in 50 rounds, so old words slowly drop out of reach.
            s += known[known.size() - 1 - random() % std::min<size_t>(known.size(), 400)] + ' ';
        }
        // The last word may run past the end, and callers count on exactly n bytes.
        s.resize(n);
        return s;
    }
    static std::vector<std::string> samples() {
        std::string everyByte;
        // Counting to 1024 gives each of the 256 byte values four times, in order.
        for (int i = 0; i < 1024; ++i) everyByte += static_cast<char>(i);
        return {"",          "a",           "ab",          std::string(300000, '\0'),
                everyByte,   noise(100000), words(400000), noise(70000, 3) + words(300000) + std::string(5000, 'x'),
                words(20000)};
    }

  protected:
    LogNull log;
    _zvIoParams params;
    TempDir temp;
};

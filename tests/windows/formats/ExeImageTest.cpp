#include <gtest/gtest.h>

#include <map>

#include "core/streams/OutputDataBuffer.h"
#include "crypto/ByteOrder.h"
#include "net/NetTest.h"
#include "support/Mutations.h"
#include "support/TempDir.h"
#include "support/Texts.h"
#include "windows/formats/ExeImage.h"
#include "windows/formats/SampleIcon.h"

namespace {

constexpr uint32_t kTable = 0x80000000, kResourcesAddress = 0x2000;
constexpr size_t kResourcesAt = 0x400;

std::string le32(uint64_t value) { return littleEndian(value, 4); }
uint32_t at32(const std::string& bytes, size_t at) { return loadLe32(&bytes.at(at + 3) - 3); }
void set32(std::string& bytes, size_t at, uint32_t value) { bytes.replace(at, 4, le32(value)); }

std::string groupOf(const std::vector<int>& ids) {
    std::string group = le32(0x10000) + littleEndian(ids.size(), 2);
    for (const int id : ids) group += std::string(12, 0) + littleEndian(id, 2);
    return group;
}

// Two groups, which share the icon 2, and the dialog "D".
std::string sampleResources() {
    struct Leaf {
        uint32_t name;
        std::string data;
    };
    const std::map<int, std::vector<Leaf>> types = {{3, {{1, "one"}, {2, "two"}, {9, "unused"}}},
                                                    {5, {{kTable | 0x1F8, "dialog"}}},
                                                    {14, {{7, groupOf({1, 2})}, {8, groupOf({2})}}}};
    std::string bytes;
    const auto table = [&](size_t named, size_t numbered) {
        bytes += std::string(12, 0) + littleEndian(named, 2) + littleEndian(numbered, 2);
        bytes.append(8 * (named + numbered), 0);
        return bytes.size() - 8 * (named + numbered);
    };
    const auto enter = [&](size_t& entry, uint32_t name, uint32_t flag) {
        bytes.replace(entry, 8, le32(name) + le32(bytes.size() | flag));
        entry += 8;
    };
    size_t typeEntry = table(0, types.size());
    for (const auto& [type, leaves] : types) {
        enter(typeEntry, type, kTable);
        size_t nameEntry = type == 5 ? table(1, 0) : table(0, leaves.size());
        for (const Leaf& leaf : leaves) {
            enter(nameEntry, leaf.name, kTable);
            size_t languageEntry = table(0, 1);
            enter(languageEntry, 1033, 0);
            bytes +=
                le32(kResourcesAddress + bytes.size() + 16) + le32(leaf.data.size()) + le32(1252) + le32(0) + leaf.data;
        }
    }
    bytes.resize(0x1F8);
    return bytes + littleEndian(0x440001, 8);
}

// Code, resources, one more section, an overlay and a signature.
struct Sample {
    explicit Sample(bool is64 = true, const std::string& lastName = ".reloc")
        : directories(is64 ? 0xC8 : 0xB8), sections(directories + 16 * 8) {
        bytes = "MZ" + std::string(0x3A, 0) + le32(0x40) + "PE";
        bytes.resize(0x200);
        for (const auto& [at, value] :
             std::map<size_t, uint32_t>{{0x44, 3 << 16},
                                        {0x54, sections - 0x58},
                                        {0x58, is64 ? 0x20B : 0x10B},
                                        {0x68, 0x1000},
                                        {0x78, 0x1000},
                                        {0x7C, 0x200},
                                        {0x94, 0x200},
                                        {0x98, 0x1234},
                                        {directories - 4, 16},
                                        {directories + 2 * 8, kResourcesAddress},
                                        {directories + 4 * 8, 0x807},
                                        {directories + 4 * 8 + 4, 9},
                                        {directories + 5 * 8, lastName == ".reloc" ? 0x3000 : 0}})
            set32(bytes, at, value);
        uint32_t i = 0;
        for (std::string name : {std::string(".text"), std::string("own"), lastName}) {
            name.resize(8);
            bytes.replace(sections + 40 * i, 24,
                          name + le32(0x200) + le32(0x1000 * (i + 1)) + le32(0x200) + le32(0x200 * (i + 1)));
            ++i;
        }
        bytes += std::string(0x200, 'c') + sampleResources() + std::string(0x200, 'r') + "overlay" + "signature";
    }
    const size_t directories, sections;
    std::string bytes;
};

// "type/name/language=data" for every leaf, in the order of the file.
std::string listResources(const std::string& exe, size_t table = 0, const std::string& path = "") {
    const std::string section = exe.substr(kResourcesAt);
    std::string list;
    for (size_t i = 0, n = loadLe16(&section[table + 12]) + loadLe16(&section[table + 14]); i < n; ++i) {
        const uint32_t name = at32(section, table + 16 + 8 * i), target = at32(section, table + 20 + 8 * i);
        std::string label = name & kTable ? "" : std::to_string(name);
        for (size_t k = 1; name & kTable && k <= loadLe16(&section[name ^ kTable]); ++k)
            label += section[(name ^ kTable) + 2 * k];
        if (target & kTable) {
            list += listResources(exe, target ^ kTable, path + label + "/");
            continue;
        }
        std::string data = section.substr(at32(section, target) - kResourcesAddress, at32(section, target + 4));
        if (path.rfind("14/", 0) == 0) {
            const std::string group = std::exchange(data, "");
            for (size_t at = 18; at < group.size(); at += 14) data += std::to_string(loadLe16(&group[at]));
        }
        list += path + label + "=" + data.substr(0, 8) + " ";
    }
    return list;
}

class Exe : public testing::Test {
  protected:
    std::unique_ptr<ExeImage> load(const std::string& bytes) {
        DataBuffer buffer;
        buffer.borrowData(bytes.data(), bytes.size());
        return ExeImage::loadExe(buffer, log);
    }
    std::string write(ExeImage& image) {
        DataBuffer out;
        OutputDataBuffer output(&out);
        return image.writeExe(output, log) ? text(out) : "failed";
    }
    bool logged(const char* what) const { return has(logText(log), what); }

    const TempDir dir;
    _zvLogger log;
};

TEST_F(Exe, GrowingResourcesMoveTheRelocationsAndDropTheSignature) {
    const std::string large(0x1100, 'z');
    for (const bool is64 : {true, false}) {
        const Sample sample(is64);
        const auto image = load(sample.bytes);
        ASSERT_TRUE(image);
        image->addNamedResource("Z", dir.write("large", large).c_str());
        const std::string exe = write(*image);
        EXPECT_EQ(exe.substr(0x200, 0x200), std::string(0x200, 'c'));
        EXPECT_EQ(exe.substr(0x2400 - 1), "X" + std::string(0x200, 'r') + "overlay");
        const size_t last = sample.sections + 80;
        for (const auto& [at, value] :
             std::map<size_t, uint32_t>{{0x90, 0x5000},
                                        {0x98, 0},
                                        {sample.directories + 2 * 8 + 4, at32(exe, last - 32)},
                                        {sample.directories + 4 * 8, 0},
                                        {sample.directories + 5 * 8, 0x4000},
                                        {last + 12, 0x4000},
                                        {last + 20, 0x2400}})
            EXPECT_EQ(at32(exe, at), value) << at;
        std::string_view found;
        const auto again = load(exe);
        ASSERT_TRUE(again);
        EXPECT_TRUE(again->getNamedResource("Z", found));
        EXPECT_TRUE(found == large);
    }
}

TEST_F(Exe, OtherSectionsStayWhereTheyAre) {
    const Sample sample(true, ".data");
    const std::string large(0x1000, 'b');
    const auto image = load(sample.bytes);
    image->addNamedResource("A", dir.write("small", "a").c_str());
    EXPECT_EQ(at32(write(*image), sample.sections + 80 + 12), 0x3000u);

    // These resources need a section behind all others.
    image->addNamedResource("B", dir.write("large", large).c_str());
    const std::string exe = write(*image);
    const size_t header = sample.sections + 3 * 40;
    for (const auto& [at, value] : std::map<size_t, uint32_t>{{0x44, 4 << 16},
                                                              {0x90, 0x6000},
                                                              {sample.directories + 2 * 8, 0x4000},
                                                              {sample.sections + 80 + 12, 0x3000},
                                                              {header + 12, 0x4000},
                                                              {header + 20, 0x800},
                                                              {header + 36, 0x40000040}})
        EXPECT_EQ(at32(exe, at), value) << at;
    EXPECT_EQ(exe.substr(0x200, 0x600), std::string(0x200, 'c') + std::string(0x200, 0) + std::string(0x200, 'r'));
    EXPECT_EQ(exe.substr(0x2800), "overlay");
    EXPECT_EQ(exe.substr(header, 5) + exe.substr(sample.sections + 40, 7), ".rsrc.unused");
    const auto again = load(exe);
    std::string_view found;
    ASSERT_TRUE(again);
    ASSERT_TRUE(again->getNamedResource("B", found));
    ASSERT_TRUE(found == large);
    again->addNamedResource("C", dir.path("large").c_str());
    EXPECT_EQ(loadLe16(&write(*again)[0x46]), 4);

    std::string full = sample.bytes;
    full[header + 39] = 'x';
    const auto other = load(full);
    other->addNamedResource("B", dir.path("large").c_str());
    EXPECT_EQ(write(*other), "failed");
}

TEST_F(Exe, NamesAreSortedAndOnlyRawDataAreRemoved) {
    const auto image = load(Sample().bytes);
    std::string_view found;
    EXPECT_TRUE(image->getNamedResource("D", found));
    EXPECT_EQ(found, "dialog");
    int n = 0;
    for (const char* name : {"b", "D", "C_", "CA", "D", "gone"})
        ++n, image->addNamedResource(name, dir.write(std::to_string(n), std::to_string(n)).c_str());
    image->removeNamedResource("gone");
    const std::string exe = write(*image), before = "3/1/1033=one 3/2/1033=two 3/9/1033=unused 5/D/1033=dialog ";
    EXPECT_EQ(listResources(exe), before + "10/CA/1=4 10/C_/1=3 10/D/1=2 10/D/1=5 10/b/1=1 14/7/1033=12 14/8/1033=2 ");

    const auto again = load(exe);
    EXPECT_TRUE(again->getNamedResource("D", found));
    EXPECT_EQ(found, "2");
    EXPECT_FALSE(again->getNamedResource("d", found));
    again->removeNamedResource("D");
    EXPECT_EQ(listResources(write(*again)), before + "10/CA/1=4 10/C_/1=3 10/b/1=1 14/7/1033=12 14/8/1033=2 ");
    again->addNamedResource("E", dir.path("missing").c_str());
    EXPECT_EQ(write(*again), "failed");
}

TEST_F(Exe, ANewIconKeepsWhatOtherGroupsUse) {
    const auto image = load(Sample().bytes);
    const std::string icon = iconFileOf({"a", "b"}), unchanged = write(*image);
    EXPECT_FALSE(image->replaceIcon(dir.write("cut", icon.substr(0, icon.size() - 1)).c_str(), 0, log));
    EXPECT_FALSE(image->replaceIcon(dir.write("ico", icon).c_str(), 2, log));
    EXPECT_EQ(write(*image), unchanged);
    EXPECT_TRUE(image->replaceIcon(dir.path("ico").c_str(), 0, log));
    EXPECT_EQ(listResources(write(*image)),
              "3/1/1033=a 3/2/1033=two 3/3/1033=b 5/D/1033=dialog 14/201/1033=13 14/202/1033=2 ");
}

TEST_F(Exe, WhatCannotBeRewrittenSoundlyIsRefused) {
    const Sample sample;
    const struct {
        size_t at;
        uint32_t value;
        const char* message;
    } cases[] = {
        {0, 0, "Failed to find DOS signature"},
        {0x3C, 0xFFFFFFF0, "Failed to find NT header"},
        {0x40, 'N', "Failed to find NT header"},
        {sample.directories + 2 * 8, 0, "rva is NULL"},
        {sample.directories + 2 * 8, 0x9000, "prd is NULL"},
        {kResourcesAt + 20, kTable, "Failed to build resource tree.."},  // a directory that holds itself
        {sample.sections + 16, 0x10000, "A section lies outside the file."},
        {0x7C, 0x300, "Invalid alignment."},
        {sample.directories + 8, kResourcesAddress + 0x100, "no section of their own"},  // the imports
    };
    for (const auto& c : cases) {
        std::string bytes = sample.bytes;
        set32(bytes, c.at, c.value);
        log.ClearLog();
        const auto image = load(bytes);
        EXPECT_TRUE(!image || write(*image) == "failed") << c.message;
        EXPECT_TRUE(logged(c.message)) << c.message;
    }
}

TEST_F(Exe, MutatedProgramsAreRefusedOrCanBeReadAgain) {
    const std::string icon = dir.write("ico", iconFileOf({"a", "b"})),
                      large = dir.write("large", std::string(9000, 'l'));
    std::mt19937 random(3);
    // Most changes that move bytes are refused at once, so words of the headers and tables are changed in place, too.
    Mutations(1500).of({Sample().bytes}, [&](const std::string& mutated) {
        std::string bytes = random() % 4 ? Sample(random() % 2, random() % 2 ? ".reloc" : ".data").bytes : mutated;
        for (int i = 0; i < 2 && bytes.size() > 0x600; ++i)
            set32(bytes, (random() % 2 ? 0 : kResourcesAt) + random() % 0x80 * 4, random() >> random() % 32);
        log.ClearLog();
        const auto image = load(bytes);
        if (!image) return;
        if (random() % 8 == 0) image->replaceIcon(icon.c_str(), 0, log);
        if (random() % 8 == 0) image->addNamedResource("L", large.c_str());
        const std::string exe = write(*image);
        ASSERT_TRUE(exe == "failed" || load(exe));
    });
}

}  // namespace

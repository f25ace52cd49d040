/*
 * Gives the tar tests a scratch folder, one tar object that unpacks into the subfolder "out", and
 * helpers that build raw archive bytes by hand. A test can join the results of entry() and end(),
 * pass them to untar(), and compare unpacked() with the names and contents it expects. Since
 * unpacked() also removes the folder, the next round starts empty.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <set>
#include <string>

#include "archive/tar/ClsTar.h"
#include "core/log/LogNull.h"
#include "support/Command.h"
#include "support/TempDir.h"
#include "support/Texts.h"

class TarTest : public testing::Test {
  protected:
    TarTest() { tar->put_UntarFromDir(x(out)); }
    ~TarTest() override { tar->deleteSelf(); }

    // Runs a shell command in the test's folder.
    std::string shell(const std::string& command) {
        std::string printed;
        EXPECT_EQ(runCommand("cd " + temp.dir() + " && " + command, &printed), 0) << command << '\n' << printed;
        return printed;
    }
    // An archive without its end: a header and its data.
    static std::string entry(const std::string& name, const std::string& data = "", char type = '0',
                             const std::string& link = "") {
        TarBlock block{};
        memcpy(block.name, name.data(), std::min(name.size(), sizeof block.name));
        memcpy(block.linkname, link.data(), link.size());
        TarBlock::putNumber(block.mode, sizeof block.mode, 0644);
        TarBlock::putNumber(block.size, sizeof block.size, data.size());
        TarBlock::putNumber(block.mtime, sizeof block.mtime, 1000000000);
        block.typeflag = type;
        // Has to come last, because the checksum covers the fields set above.
        block.setChecksum();
        // The name is the first field, so this takes the whole header. Zero bytes then fill the
        // data up to blocks of 512: 5 bytes of data get 507 more.
        return std::string(block.name, sizeof block) + data + std::string(tarPadding(data.size()), '\0');
    }
    static std::string end() { return std::string(1024, '\0'); }

    int untar(const std::string& archive) {
        DataBuffer data;
        data.append(archive.data(), static_cast<unsigned int>(archive.size()));
        return tar->UntarFromMemory(data, nullptr);
    }
    // All that was unpacked, names with what stands in the files; it is removed.
    std::string unpacked() {
        std::set<std::string> all;
        if (std::filesystem::exists(out)) {
            for (const auto& found : std::filesystem::recursive_directory_iterator(out)) {
                // Cuts off the folder and the slash behind it; a directory "d" with a file "f"
                // holding "x" gives "d/ d/f=x ".
                const std::string path = found.path().generic_string(), name = path.substr(out.size() + 1);
                all.insert(found.is_directory() ? name + "/ " : name + "=" + TempDir::read(path) + " ");
            }
            std::filesystem::remove_all(out);
        }
        std::string text;
        for (const std::string& name : all) text += name;
        return text;
    }
    std::string lastError() { return lastErrorText(*tar); }

    const TempDir temp;
    // Needs temp, and the constructor needs both, so the order of these members matters.
    const std::string out = temp.path("out");
    ClsTar* const tar = ClsTar::createNewCls();
    LogNull log;
};

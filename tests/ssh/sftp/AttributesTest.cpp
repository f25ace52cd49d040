/*
 * Checks the SFTP attribute block of versions 3 to 6, name listings made of such blocks, the
 * sorting of a directory and the read limits chosen by server name. kBlocks holds one block for
 * each version, which the tests unpack, pack again, cut short and damage. No server takes part.
 */
#include "core/log/LogNull.h"
#include "ssh/sftp/entries/ClsSFtpDir.h"
#include "ssh/sftp/entries/ClsSFtpFile.h"
#include "ssh/sftp/SFtpServerTraits.h"
#include "ssh/SshTesting.h"
#include "support/Mutations.h"

namespace {

std::string unhex(const std::string& hex) {
    Bytes bytes;
    bytes.appendEncoded(hex.c_str(), "hex");
    return bytes.str();
}

// Bytes left over count as a failure, so a field that the unpacking passes over can't go
// unnoticed.
bool unpack(int version, const std::string& block, SFtpFileAttr& attrs) {
    const Bytes bytes(block);
    SshMessage::Reader fields(bytes);
    LogNull log;
    return attrs.unpackFileAttr(version, fields, log) && fields.atEnd();
}

// Each is a directory of 5 bytes that was last changed at second 9, and has all else that its version has.
const std::string kTimes =
    "0000000000000007"
    "00000001"
    "0000000000000008"
    "00000002"
    "0000000000000009"
    "00000003";
// A string is its length in four bytes and then its characters; the group "g" and the mode 0755
// that the test expects come from kOwned.
const std::string kOwned =
                      "0000000175"
                      "0000000167"
                      "000001ED",
                  kExtension =
                      "00000001"
                      "0000000161"
                      "0000000162";
// Each block begins with the flags that tell which fields follow. Version 3 has no type byte, so
// that the entry is a directory shows only in its permission bits.
const struct {
    int version;
    std::string block;
} kBlocks[] = {
    {3, unhex("8000000F"
              "0000000000000005"
              "00000001"
              "00000002"
              "000041ED"
              "00000007"
              "00000009" +
              kExtension)},
    {4, unhex("800001FD"
              "02"
              "0000000000000005" +
              kOwned + kTimes + "0000000141" + kExtension)},
    {5, unhex("800003FD"
              "02"
              "0000000000000005" +
              kOwned + kTimes +
              "0000000141"
              "00000005" +
              kExtension)},
    {6, unhex("8000FFFD"
              "02"
              "0000000000000005"
              "0000000000001000" +
              kOwned + kTimes +
              "000000000000000A"
              "00000004"
              "0000000141"
              "00000005"
              "00000075"
              "01"
              "000000016D"
              "00000002"
              "000000016E" +
              kExtension)},
};

TEST(SFtpFileAttr, LayoutOfEachVersion) {
    for (const auto& c : kBlocks) {
        _zvSFtpFile entry;
        SFtpFileAttr& attrs = entry.m_attrs;
        ASSERT_TRUE(unpack(c.version, c.block, attrs)) << c.version;
        const auto file = make<ClsSFtpFile>();
        file->loadSFtpFile(entry);
        EXPECT_TRUE(file->get_IsDirectory());
        EXPECT_EQ(file->get_Size32(), 5);
        EXPECT_EQ(file->get_Permissions() & 0777, 0755);
        EXPECT_EQ(attrs.m_mtime.seconds, 9);
        // Version 3 has no creation time and gives the change time, 9, in its place; the other
        // blocks carry an 8 of their own.
        EXPECT_EQ(attrs.m_createTime.seconds, c.version == 3 ? 9 : 8);
        // Version 3 names owner and group by number only, so there is no group name to show.
        EXPECT_EQ(textOf(file, &ClsSFtpFile::get_Group), c.version == 3 ? "" : "g");
        // The attribute bits come with version 5. The value 5 is 1 for read-only plus 4 for
        // hidden, without the 2 for system.
        EXPECT_EQ(file->get_IsHidden() && file->get_IsReadOnly() && !file->get_IsSystem(), c.version >= 5);
        Bytes again;
        attrs.packFileAttr(c.version, again);
        // Equal bytes also cover the fields that no getter above has looked at.
        EXPECT_EQ(again.str(), c.block);
        // Wherever a block is cut, unpacking must fail instead of filling up the rest with
        // defaults.
        for (size_t n = 0; n < c.block.size(); ++n) EXPECT_FALSE(unpack(c.version, c.block.substr(0, n), attrs));
    }
}

TEST(SFtpFileAttr, DamagedListings) {
    LogNull log;
    for (const auto& c : kBlocks) {
        // In version 3 a second string, the long name, stands between the name and the attributes;
        // here it is empty. E9 is "é" in the iso-8859-1 that the reader is told to use.
        const std::string entry = unhex(c.version == 3 ? "00000001E9"
                                                         "00000000"
                                                       : "00000001E9") +
                                  c.block;
        const std::string reply = unhex("00000002") + entry + entry;
        const SFtpNameReader reader(c.version, "iso-8859-1");
        std::vector<_zvSFtpFile> entries;
        unsigned int count = 0;
        ASSERT_TRUE(reader.loadSshFxpName(Bytes(reply), entries, count, log));
        EXPECT_EQ(entries.at(1).m_name, "é");
        Mutations(3000).of({reply}, [&](const std::string& changed) {
            // Cleared so that the size compared with count belongs to this reply alone.
            entries.clear();
            // A damaged reply may still be readable, but then count and entries have to agree.
            ASSERT_TRUE(!reader.loadSshFxpName(Bytes(changed), entries, count, log) || entries.size() == count);
        });
    }
}

TEST(SFtpDir, Sorting) {
    const auto dir = make<ClsSFtpDir>();
    for (const auto& [name, size, modified] : {std::tuple{"ä", 5000000000, 1}, {"Ö", 1, 0}, {"ü", 2, 7}}) {
        _zvSFtpFile& entry = dir->m_entries.emplace_back();
        entry.m_name = name;
        entry.m_attrs.m_size = size;
        entry.m_attrs.m_mtime.seconds = modified;
    }
    // Ö (U+00D6) stands before ä (U+00E4) by its code, but behind it once case is ignored, as ö is
    // U+00F6. That gives "Öäü" by name and, descending, "üÖä" with NoCase.
    for (const auto& [field, ascending, order] : {std::tuple{"name", true, "Öäü"},
                                                  {"NoCase", false, "üÖä"},
                                                  {"size", true, "Öüä"},
                                                  {"size,lastModified", true, "äüÖ"}}) {
        dir->Sort(Text(field), ascending);
        std::string names;
        for (const _zvSFtpFile& entry : dir->m_entries) names += entry.m_name;
        EXPECT_EQ(names, order) << field;
    }
    // The last order puts ä first, whose 5000000000 bytes don't fit into 32 bits; -1 says so
    // instead of a number that was cut off.
    EXPECT_EQ(ClsRef<ClsSFtpFile>(dir->GetFileObject(0))->get_Size32(), -1);
    // One past the end and a negative index both give null.
    EXPECT_FALSE(dir->GetFileObject(3) || dir->GetFileObject(-1));
}

TEST(SFtpServerTraits, OnlyKnownServersGetManyReads) {
    // A server known to cope gets 64 reads of 32755 bytes, 2096320 in all. An unknown one gets 12
    // of 16371, and treadlightly brings even OpenSSH down to 3.
    const struct {
        const char *server, *options;
        unsigned int readSize, mostReads;
    } cases[] = {
        {"SSH-2.0-OpenSSH_10.0", "", 32755, 64},           {"SSH-2.0-dropbear_2022.83", "", 32755, 64},
        {"SSH-2.0-OpenSSH_9.2", "treadlightly", 16371, 3}, {"SSH-2.0-OpenSSH_5.3", "", 7279, 12},
        {"SSH-2.0-WS_FTP-SSH_8.1", "", 7279, 3},           {"SSH-2.0-other", "", 16371, 12},
    };
    for (const auto& c : cases) {
        LogNull log;
        log.setUncommonOptions(c.options);
        const SFtpServerTraits traits(c.server, false, log);
        EXPECT_TRUE(traits.readSize == c.readSize && traits.mostReads == c.mostReads) << c.server;
    }
}

}  // namespace

#pragma once

#include <set>
#include <string>
#include <vector>

#include "archive/zip/format/ZipRecords.h"
#include "core/platform/Psdk.h"
#include "core/strings/XString.h"

// The properties of an archive that its entries see too.
struct ZipSettings {
    static constexpr int kDefaultLevel = 6;
    static std::string extensionKey(const char* extension);
    bool isNoCompressExtension(const char* extension) const {
        return noCompressExtensions.count(extensionKey(extension));
    }

    // The bytes of the password: UTF-8 where the usual charset would lose characters.
    void getPasswordForWriting(int encryption, DataBuffer& out) const;
    // All the bytes that a writer may have made of the password, the likeliest first.
    std::vector<DataBuffer> getPasswordsForReading(bool aes) const;

    bool ignoreAccessDenied = true, overwriteExisting = true;
    bool caseSensitive = false, clearArchiveAttribute = false, clearReadOnlyAttr = false, discardPaths = false;
    bool zipx = false, textFlag = false, isPwdProtCharsetSet = false, isOemCodePageSet = false;
    int encryption = Zip::kNoEncryption;
    bool isEncryptionChosen = false;  // by the application, since the archive was opened
    int keyLength = 128;
    int oemCodePage = Psdk::getOemCodePage();
    int level = kDefaultLevel;
    int zipxMethod = Zip::kDeflated;
    XString pwdProtCharset{"ansi"}, tempDir{"."}, pathPrefix, zipxDefaultAlg{"deflate"};
    XBurnAfterUsing decryptPassword, encryptPassword;
    std::set<std::string> noCompressExtensions{"zip", "gif", "jpg", "gz",  "rar", "jar",
                                               "tgz", "bz2", "z",   "rpm", "msi", "png"};
};

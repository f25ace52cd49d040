/*
 * Brings extensions and passwords into the form in which they are compared or used. A password has
 * different bytes in different charsets: writing settles on one form, while reading gets a list to
 * try in order. Both rely on toBytes(), whose result leads to UTF-8 when writing and sorts the
 * list when reading.
 */
#include "archive/zip/ZipSettings.h"

#include <algorithm>

#include "core/text/_zvCharset.h"

// " .JPG" becomes "jpg". Inner dots go too: "tar.gz" becomes "targz".
std::string ZipSettings::extensionKey(const char* extension) {
    StringBuffer key(extension);
    key.trim2();
    key.removeCharOccurances('.');
    key.toLowerCase();
    return key.getString();
}

// False when characters are lost.
static bool toBytes(const XString& password, const char* charset, DataBuffer& out) {
    out.m_secure = true;
    out.clear();
    _zvCharset named;
    named.setByName(charset);
    return password.getConverted(named, out);
}

static std::string charsetOf(int codePage) {
    _zvCharset charset;
    charset.setByCodePage(codePage);
    return charset.getName();
}

void ZipSettings::getPasswordForWriting(int encryption, DataBuffer& out) const {
    std::string charset = isPwdProtCharsetSet ? pwdProtCharset.getUtf8() : charsetOf(oemCodePage);
    // For AES the charset settings don't count.
    if (encryption == Zip::kAes) charset = "ansi";
    // toBytes() clears the buffer first, so nothing of the lossy attempt stays ahead of the UTF-8
    // bytes.
    if (!toBytes(encryptPassword, charset.c_str(), out)) toBytes(encryptPassword, "utf-8", out);
}

std::vector<DataBuffer> ZipSettings::getPasswordsForReading(bool aes) const {
    std::vector<std::string> charsets{aes ? "ansi" : pwdProtCharset.getUtf8(), "utf-8"};
    // The order is the set charset, the OEM one, then UTF-8; AES skips the middle one.
    if (!aes) charsets.insert(charsets.begin() + 1, charsetOf(oemCodePage));
    std::vector<DataBuffer> passwords;
    // A charset is either exact or not, so it adds at most one form over both rounds, and the
    // reserved room is enough.
    passwords.reserve(charsets.size());
    // Forms with a loss come last, but archives have been written with them.
    for (const bool exact : {true, false}) {
        for (const std::string& charset : charsets) {
            DataBuffer bytes;
            const auto isSame = [&](const DataBuffer& other) { return other.equals(bytes); };
            // Charsets often agree, as ASCII-based ones do on "abc"; such a form is listed once.
            if (toBytes(decryptPassword, charset.c_str(), bytes) != exact ||
                std::any_of(passwords.begin(), passwords.end(), isSame))
                continue;
            passwords.emplace_back().m_secure = true;
            passwords.back().append(bytes);
        }
    }
    return passwords;
}

// Encrypts a file by AES-256-GCM with a key that is made from PASSWORD in the environment, and decrypts it again with
// -d. The encrypted file begins with the salt, the initialisation vector and the tag that shows that nothing was
// altered.
//
//     c++ encrypt.cpp -o encrypt $(pkg-config --cflags --libs zelvane)
#include <zelvane/ZvBinDataU.h>
#include <zelvane/ZvCrypt2U.h>
#include <zelvane/ZvString.h>
#include <zelvane/ZvText.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

static int fail(const ZvHandle& object) {
    ZvString log;
    object.LastErrorText(log);
    std::fputs(log.getUtf8(), stderr);
    return 1;
}

int main(int argc, char** argv) {
    const ZvString password(std::getenv("PASSWORD"), true);
    const bool decrypts = argc == 4 && !std::strcmp(argv[1], "-d");
    if ((argc != 3 && !decrypts) || password.isEmpty()) {
        std::fputs("PASSWORD=... encrypt [-d] FILE NEW_FILE\n", stderr);
        return 2;
    }
    const ZvString path(argv[argc - 2], true), newPath(argv[argc - 1], true);
    const uint16_t* const hex = zvText(u"hex");

    ZvBinDataU data, result;
    if (!data.LoadFile(path.getUtf16())) return fail(data);
    ZvCrypt2U crypt;
    crypt.put_EncodingMode(hex);
    crypt.put_CipherMode(zvText(u"gcm"));

    // Nobody may know the key, but the salt and the vector only have to be new for each file.
    ZvString salt, iv, tag, key;
    if (decrypts) {
        if (!data.GetEncodedChunk(0, 16, hex, salt) || !data.GetEncodedChunk(16, 12, hex, iv) ||
            !data.GetEncodedChunk(28, 16, hex, tag) || !data.RemoveChunk(0, 44))
            return fail(data);
    } else if (!crypt.GenRandomBytesENC(16, salt) || !crypt.GenRandomBytesENC(12, iv)) {
        return fail(crypt);
    }
    if (!crypt.Pbkdf2(password.getUtf16(), zvText(u"utf-8"), zvText(u"sha256"), salt.getUtf16(), 600000, 256, hex, key))
        return fail(crypt);
    crypt.SetEncodedKey(key.getUtf16(), hex);
    crypt.SetEncodedIV(iv.getUtf16(), hex);

    if (decrypts) {
        if (!crypt.SetEncodedAuthTag(tag.getUtf16(), hex) || !crypt.DecryptBd(data)) return fail(crypt);
    } else {
        if (!crypt.EncryptBd(data) || !crypt.GetEncodedAuthTag(hex, tag)) return fail(crypt);
        salt.append(iv);
        salt.append(tag);
        result.AppendEncoded(salt.getUtf16(), hex);
    }
    return result.AppendBd(data) && result.WriteFile(newPath.getUtf16()) ? 0 : fail(result);
}

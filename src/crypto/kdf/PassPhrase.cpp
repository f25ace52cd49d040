#include "crypto/kdf/PassPhrase.h"

#include <cstring>

#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"
#include "core/text/CodePages.h"
#include "crypto/hash/_zvMd5.h"

static void makeKey(const void* bytes, size_t n, DataBuffer& out) {
    unsigned char key[32];
    StringBuffer base64;
    base64.setSecureBuf(true);
    ContentCoding::encodeBase64_noCrLf(bytes, static_cast<unsigned int>(n), base64);
    digestOf(kMd5, bytes, n, key);
    digestOf(kMd5, base64, key + 16);
    out.m_secure = true;
    out.secureClear();
    out.append(key, sizeof key);
    wipeMemory(key, sizeof key);
    wipeStack();
}

void PassPhrase::str2Key(const char* text, DataBuffer& out) { makeKey(text, text ? strlen(text) : 0, out); }

void PassPhrase::db2Key(const DataBuffer& bytes, DataBuffer& out) { makeKey(bytes.getData2(), bytes.getSize(), out); }

void PassPhrase::x2Key(const XString& text, const char* charset, DataBuffer& out) {
    DataBuffer bytes;
    bytes.m_secure = true;
    _zvCharset named;
    const bool isKnown = named.setByName(charset) && named.getCodePage();
    text.getConverted_cp(isKnown ? named.getCodePage() : kUtf8, bytes);
    db2Key(bytes, out);
}

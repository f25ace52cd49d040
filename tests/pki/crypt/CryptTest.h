#pragma once

#include "objects/stream/ClsStream.h"
#include "pki/cms/CmsTest.h"
#include "pki/crypt/ClsCrypt2.h"
#include "support/AnsiCodePage.h"
#include "support/Texts.h"

using cms::openssl;
using cms::str;
using std::string;

inline Text operator""_x(const char* s, size_t) { return Text(s); }

// A new implementation object, released at the end of the scope.
template <typename Object>
struct Held {
    Held(Object* adopted = Object::createNewCls()) : object(adopted) {}
    Held(const Held&) = delete;
    ~Held() {
        if (object) object->deleteSelf();
    }
    Object* operator->() const { return object; }
    Object& operator*() const { return *object; }
    bool logged(const string& part) const { return has(lastErrorText(*object), part); }

    Object* object;
};

struct Crypt : Held<ClsCrypt2> {
    Crypt() {
        object->put_Charset("utf-8"_x);
        object->put_EncodingMode("hexlower");
    }
    string encrypt(const string& in) const {
        DataBuffer out;
        return object->EncryptBytes(Bytes(in), out) ? str(out) : "failed" + str(out);
    }
    string decrypt(const string& in) const {
        DataBuffer out;
        return object->DecryptBytes(Bytes(in), out) ? str(out) : "failed" + str(out);
    }
};

inline string asFile(const Crypt& crypt, bool encrypt, const string& in) {
    const TempDir dir;
    const Text from(dir.write("in", in)), to(dir.path("out"));
    const bool ok = encrypt ? crypt->ZvEncryptFile(from, to, nullptr) : crypt->ZvDecryptFile(from, to, nullptr);
    DataBuffer out;
    const bool exists = out.loadFileUtf8(to.getUtf8(), nullptr);
    return ok ? str(out) : exists ? "failed, and left a file" : "failed";
}

inline string asStream(const Crypt& crypt, bool encrypt, const string& in, int chunkSize) {
    const TempDir dir;
    Held<ClsStream> stream;
    stream->put_DefaultChunkSize(chunkSize);
    stream->put_SourceFile(Text(dir.write("in", in)));
    stream->put_SinkFile(Text(dir.path("out")));
    const bool ok = encrypt ? crypt->EncryptStream(*stream, nullptr) : crypt->DecryptStream(*stream, nullptr);
    return ok ? TempDir::read(dir.path("out")) : "failed";
}

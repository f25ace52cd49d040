#include "core/base/MethodCall.h"
#include "pki/keys/ClsPrivateKey.h"
#include "windows/formats/KeyBlob.h"

bool ClsPrivateKey::LoadPvk(const DataBuffer& data, const XString& password) {
    return loadBytes("LoadPvk", data, password, kPvk);
}

bool ClsPrivateKey::LoadPvkFile(const XString& path, const XString& password) {
    return loadFile("LoadPvkFile", path, password, kPvk);
}

bool ClsPrivateKey::loadPvk(const DataBuffer& bytes, const XString& password, LogBase& log) {
    SecretBytes der;
    return KeyBlob::pvkToDer(bytes, password, der, log) && m_key.loadAnyDer(der, log);
}

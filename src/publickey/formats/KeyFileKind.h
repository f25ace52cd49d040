#pragma once

class DataBuffer;
class LogBase;
class XString;

// What a file of keys or certificates holds, as its shape tells.
enum class KeyFileKind {
    kUnknown,
    kCertificate,
    kRequest,
    kRevocationList,
    kPrivateKey,
    kPublicKey,
    kPfx,
    kMessage,  // PKCS #7
    kJavaKeyStore,
    kPgp,
    kPem,  // any of them as text
};

// Always false. For data that a loader has refused: logs as the cause what they are instead of what was wanted, or that
// they are cut off. Of the right kind and whole, they leave it to the loader to tell what is wrong.
bool failAsOtherKeyFile(KeyFileKind wanted, const void* data, unsigned int n, LogBase& log);
bool failAsOtherKeyFile(KeyFileKind wanted, const DataBuffer& data, LogBase& log);
bool failAsOtherKeyFile(KeyFileKind wanted, const XString& text, LogBase& log);

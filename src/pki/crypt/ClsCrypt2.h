/*
 * Declares one object that keeps settings and applies them to data given later, so whatever an
 * operation depends on has to be set before it. Encoded settings pass through readSetting() or
 * setEncoded(), and a text that doesn't fit its encoding leaves a bit in m_settingsInNoEncoding
 * until that setting is replaced. Some operations spread over several calls: messages in pieces go
 * on in m_chunkCtx, digests in m_digests. Plain numbers and flags are atomics that are used
 * without the lock, while setters of keys, names and buffers take it.
 */
#pragma once

#include <atomic>

#include "core/base/ClsBase.h"
#include "core/buffers/zvSecureString.h"
#include "core/codings/_clsEncode.h"
#include "core/text/_zvCharset.h"
#include "crypto/cipher/_zvCryptContext.h"
#include "crypto/cipher/_zvSymSettings.h"
#include "pki/cms/_clsCades.h"
#include "pki/cms/_clsLastSignerCerts.h"
#include "pki/crypt/RunningDigests.h"
#include "pki/store/SystemCertsHolder.h"

// Pointers and references to these are all that is needed here. A source file that uses their
// members has to include their headers itself.
class _zvDataSource;
class _zvIoParams;
class _zvOutput;
class ClsBinData;
class ClsPrivateKey;
class ClsSecureString;
class ClsStream;
class ClsXmlCertVault;
class ProgressMonitor;
class ReplacingOutput;

// The crypto object: ciphers, keys from passwords, digests and MACs, CMS signatures and envelopes, and encodings.
//
// Most members are one operation from bytes to bytes, and differ in the form of their two ends: bytes, a text in
// Charset, or bytes encoded by EncodingMode (ENC). An output may be the input. After a failure it is empty, unless it
// is appended to or changed in place: then it is as it was. Members that return an object give the caller a reference.
class ClsCrypt2 : public ClsBase,
                  public _clsEncode,
                  public _clsCades,
                  public _clsLastSignerCerts,
                  public SystemCertsHolder {
  public:
    // The values of CryptAlgorithm beyond the ciphers of _zvCrypt.
    enum { kPki = 1, kPbes1 = 10, kPbes2 = 11, kRetiredBlowfish = 13 };

    ClsCrypt2();
    ~ClsCrypt2() override;
    static ClsCrypt2* createNewCls();

    // ---- Settings of ciphers ----
    void get_CryptAlgorithm(XString& out) const;
    // Encrypting fails under a name that means nothing here. Decrypting goes on with what earlier versions took it for.
    void put_CryptAlgorithm(const XString& name);
    // True for AES with 16, false for ARC4 with 1 and for "pki" with 0.
    bool isBlockEncryptionAlgorithm() const { return get_BlockSize() > 1; }
    int get_BlockSize() const;
    void get_LastAlgorithm(XString& out) const { out.setFromUtf8(m_lastAlgorithm); }
    void get_CipherMode(XString& out) const;
    void put_CipherMode(const XString& name);
    int get_PaddingScheme() const { return m_symSettings.m_paddingScheme; }
    void put_PaddingScheme(int scheme) { m_symSettings.m_paddingScheme = scheme; }
    int get_KeyLength() const { return m_symSettings.m_keyLength; }
    // In bits. SetEncodedKey() overwrites it with eight times the number of key bytes, while
    // put_SecretKey() leaves it alone, so with raw bytes the caller sets both.
    void put_KeyLength(int bits) { m_symSettings.m_keyLength = bits; }
    int get_Rc2EffectiveKeyLength() const { return static_cast<int>(m_symSettings.m_rc2EffectiveKeyLength); }
    void put_Rc2EffectiveKeyLength(int bits) {
        m_symSettings.m_rc2EffectiveKeyLength = static_cast<unsigned int>(bits);
    }
    int get_InitialCount() const { return m_symSettings.m_initialCounter; }
    void put_InitialCount(int count) { m_symSettings.m_initialCounter = count; }
    bool get_FirstChunk() const { return m_firstChunk; }
    // A message in three pieces goes with first and last as true and false, then false and false,
    // then false and true. Both true, as in a new object, means a whole message in one call.
    void put_FirstChunk(bool first) { m_firstChunk = first; }
    bool get_LastChunk() const { return m_lastChunk; }
    void put_LastChunk(bool last) { m_lastChunk = last; }
    bool get_ByteSwapOnDecrypt() const { return m_byteSwapOnDecrypt; }  // has no effect
    void put_ByteSwapOnDecrypt(bool on) { m_byteSwapOnDecrypt = on; }
    void get_Charset(XString& out) const;
    void put_Charset(const XString& name);  // an unknown name is the ANSI code page

    // ---- Key, IV, salt, additional data and tag ----
    void get_SecretKey(DataBuffer& out) const;
    // Also ends what SetSecretKeyViaPassword() began, as the password kept from it is cleared.
    void put_SecretKey(const DataBuffer& key);
    void put_SecretKey2(const void* key, unsigned int n);
    void SetSecretKey(const DataBuffer& key);
    bool SetEncodedKey(const XString& encoded, const XString& encoding);  // sets KeyLength too
    bool GetEncodedKey(const XString& encoding, XString& out);
    void RandomizeKey();
    void get_IV(DataBuffer& out) const;
    // Replaces the IV as a whole and keeps 16 bytes at most.
    void put_IV(const DataBuffer& iv);
    void SetIV(const DataBuffer& iv);
    bool SetEncodedIV(const XString& encoded, const XString& encoding);
    bool GetEncodedIV(const XString& encoding, XString& out);
    // Takes its size from the cipher, so CryptAlgorithm has to be set before it.
    void RandomizeIV();
    void get_Salt(DataBuffer& out) const;
    void put_Salt(const DataBuffer& salt);
    bool SetEncodedSalt(const XString& encoded, const XString& encoding);
    bool GetEncodedSalt(const XString& encoding, XString& out);
    // Additional data is authenticated but not encrypted, so the side that decrypts has to set the
    // same bytes.
    bool SetEncodedAad(const XString& encoded, const XString& encoding);
    bool GetEncodedAad(const XString& encoding, XString& out);
    // One field serves both directions: the tag is read after encrypting, and has to be set here
    // before the same data is decrypted.
    bool SetEncodedAuthTag(const XString& encoded, const XString& encoding);
    bool GetEncodedAuthTag(const XString& encoding, XString& out);

    // ---- Encrypting and decrypting: a whole message, or a piece of one as FirstChunk and LastChunk say ----
    bool EncryptBytes(const DataBuffer& data, DataBuffer& out);
    bool EncryptBytes2(const DataBuffer& data, DataBuffer& out);
    bool EncryptBytesENC(const DataBuffer& data, XString& out);
    bool EncryptString(const XString& text, DataBuffer& out);
    bool EncryptStringENC(const XString& text, XString& out);
    bool EncryptSecureENC(const ClsSecureString& text, XString& out);
    bool EncryptEncoded(const XString& encoded, XString& out);
    bool EncryptBd(ClsBinData& data);
    bool EncryptSb(const ClsStringBuilder& text, ClsBinData& out);
    bool DecryptBytes(const DataBuffer& data, DataBuffer& out);
    bool DecryptBytes2(const DataBuffer& data, DataBuffer& out);
    bool DecryptBytesENC(const XString& encoded, DataBuffer& out);
    bool DecryptString(const DataBuffer& data, XString& out);
    bool DecryptStringENC(const XString& encoded, XString& out);
    bool DecryptSecureENC(const XString& encoded, ClsSecureString& out);  // appends
    bool DecryptEncoded(const XString& encoded, XString& out);
    bool DecryptBd(ClsBinData& data);
    bool DecryptSb(const ClsBinData& data, ClsStringBuilder& out);  // appends
    // Always a whole message. A failure leaves no output file.
    bool EncryptStream(ClsStream& stream, ProgressEvent* event);
    bool DecryptStream(ClsStream& stream, ProgressEvent* event);
    bool ZvEncryptFile(const XString& inPath, const XString& outPath, ProgressEvent* event);
    bool ZvDecryptFile(const XString& inPath, const XString& outPath, ProgressEvent* event);

    // ---- Passwords. One that the charset can't hold counts in UTF-8. ----
    void get_PbesAlgorithm(XString& out) const;
    void put_PbesAlgorithm(const XString& name);
    void get_PbesPassword(XString& out) const;
    void put_PbesPassword(const XString& password);
    int get_IterationCount() const { return m_iterationCount; }
    // Zero and negative counts become 1, so that a derivation has at least one round.
    void put_IterationCount(int count) { m_iterationCount = count < 1 ? 1 : count; }
    bool Pbkdf1(const XString& password, const XString& charset, const XString& hashAlg, const XString& salt,
                int iterations, int numBits, const XString& encoding, XString& out);
    bool Pbkdf2(const XString& password, const XString& charset, const XString& hashAlg, const XString& salt,
                int iterations, int numBits, const XString& encoding, XString& out);
    // Until another key is set, data that begins with "Salted__" is then decrypted as `openssl enc` does without
    // -pbkdf2. ZvDecryptFile doesn't look for that.
    bool SetSecretKeyViaPassword(const XString& password);
    bool GenerateSecretKey(const XString& password, DataBuffer& out);
    bool GenEncodedSecretKey(const XString& password, const XString& encoding, XString& out);
    bool MySqlAesEncrypt(const XString& text, const XString& password, XString& out);
    bool MySqlAesDecrypt(const XString& hex, const XString& password, XString& out);
    bool AesKeyWrap(const XString& wrappingKey, const XString& key, const XString& encoding, XString& out);
    bool AesKeyUnwrap(const XString& wrappingKey, const XString& wrapped, const XString& encoding, XString& out);
    int get_BCryptWorkFactor() const { return m_bcryptWorkFactor; }
    void put_BCryptWorkFactor(int factor);
    bool BCryptHash(const XString& password, XString& out);
    // A bcrypt hash carries its own cost and salt, so the work factor set here has no part in
    // checking it.
    bool BCryptVerify(const XString& password, const XString& hash);
    bool Hotp(const XString& secret, const XString& secretEncoding, const XString& counterHex, int numDigits,
              int truncOffset, const XString& hashAlg, XString& out);
    bool Totp(const XString& secret, const XString& secretEncoding, const XString& startTime,
              const XString& currentTime, int timeStep, int numDigits, int truncOffset, const XString& hashAlg,
              XString& out);

    // ---- Digests and checksums. KeyLength is the size of HAVAL, and SecretKey the key of BLAKE2b. ----
    void get_HashAlgorithm(XString& out) const;
    void put_HashAlgorithm(const XString& name);
    int get_HavalRounds() const { return m_havalRounds; }
    void put_HavalRounds(int rounds);
    bool HashBytes(const DataBuffer& data, DataBuffer& out);
    // The members ending in 2 that are defined in this class are other names for the same
    // operation. Changing the one they call changes both.
    bool HashBytes2(const DataBuffer& data, DataBuffer& out) { return HashBytes(data, out); }
    bool HashBytesENC(const DataBuffer& data, XString& out);
    bool HashString(const XString& text, DataBuffer& out);
    bool HashStringENC(const XString& text, XString& out);
    bool HashBdENC(const ClsBinData& data, XString& out);
    bool HashFile(const XString& path, DataBuffer& out, ProgressEvent* event);
    bool HashFileENC(const XString& path, XString& out, ProgressEvent* event);
    // Begin starts a digest, More adds to it and Final ends it. Between the calls the state lives
    // in this object, so the pieces of two messages must not be mixed on it.
    bool HashBeginBytes(const DataBuffer& data);
    bool HashBeginBytes2(const DataBuffer& data) { return HashBeginBytes(data); }
    bool HashBeginString(const XString& text);
    bool HashMoreBytes(const DataBuffer& data);
    bool HashMoreBytes2(const DataBuffer& data) { return HashMoreBytes(data); }
    bool HashMoreString(const XString& text);
    bool HashFinal(DataBuffer& out);
    bool HashFinalENC(XString& out);
    unsigned int CrcBytes(const XString& crcAlg, const DataBuffer& data);
    // 0 after a failure, and of some files.
    unsigned int CrcFile(const XString& crcAlg, const XString& path, ProgressEvent* event, bool* succeeded = nullptr);

    // ---- MACs, all under one key ----
    void get_MacAlgorithm(XString& out) const;
    void put_MacAlgorithm(const XString& name);
    // These and the SetHmac members below end in the same three private setters, and differ in the
    // method name that they hand on. There is one key, so the last call wins, whichever family it
    // came from.
    bool SetMacKeyBytes(const DataBuffer& key) { return setMacKeyBytes("SetMacKeyBytes", key); }
    bool SetMacKeyString(const XString& key) { return setMacKeyString("SetMacKeyString", key); }
    bool SetMacKeyEncoded(const XString& key, const XString& encoding) {
        return setMacKeyEncoded("SetMacKeyEncoded", key, encoding);
    }
    // This family returns nothing and drops the setter's result. A caller that has to know whether
    // the key was taken uses the SetMacKey members.
    void SetHmacKeyBytes(const DataBuffer& key) { setMacKeyBytes("SetHmacKeyBytes", key); }
    void SetHmacKeyString(const XString& key) { setMacKeyString("SetHmacKeyString", key); }
    void SetHmacKeyEncoded(const XString& key, const XString& encoding) {
        setMacKeyEncoded("SetHmacKeyEncoded", key, encoding);
    }
    bool HmacBytes(const DataBuffer& data, DataBuffer& out);
    bool HmacBytesENC(const DataBuffer& data, XString& out);
    bool HmacString(const XString& text, DataBuffer& out);
    bool HmacStringENC(const XString& text, XString& out);
    bool MacBytes(const DataBuffer& data, DataBuffer& out);
    bool MacBytes2(const DataBuffer& data, DataBuffer& out) { return MacBytes(data, out); }
    bool MacBytesENC(const DataBuffer& data, XString& out);
    bool MacBdENC(const ClsBinData& data, XString& out);
    bool MacString(const XString& text, DataBuffer& out);
    bool MacStringENC(const XString& text, XString& out);

    // ---- Where certificates and keys are looked for, as in the repositories of all certificates that it is given ----
    bool AddPfxSourceData(const DataBuffer& pfx, const XString& password);
    bool AddPfxSourceFile(const XString& path, const XString& password);
    bool UseCertVault(ClsXmlCertVault& vault);
    bool SetVerifyCert(ClsCert& cert);

    // ---- Envelopes: what encrypting and decrypting do under "pki" ----
    void get_Pkcs7CryptAlg(XString& out) const;
    void put_Pkcs7CryptAlg(const XString& name);
    bool get_OaepPadding() const { return m_oaepPadding; }
    void put_OaepPadding(bool on) { m_oaepPadding = on; }
    void get_OaepHash(XString& out) const;
    void put_OaepHash(const XString& name);
    void get_OaepMgfHash(XString& out) const;
    // Independent of OaepHash: setting one doesn't move the other. A new object has SHA-256 there
    // and SHA-1 here, so a recipient that expects SHA-256 for both needs both set.
    void put_OaepMgfHash(const XString& name);
    bool SetEncryptCert(ClsCert& cert);
    bool AddEncryptCert(ClsCert& cert);
    void ClearEncryptCerts();
    bool SetDecryptCert(ClsCert& cert);
    bool SetDecryptCert2(ClsCert& cert, ClsPrivateKey& key);
    ClsCert* GetDecryptCert();

    // ---- Signing. Opaque signatures contain what they sign. ----
    void get_SigningAlg(XString& out) const;
    void put_SigningAlg(const XString& name);
    bool get_IncludeCertChain() const { return m_includeCertChain; }
    void put_IncludeCertChain(bool on) { m_includeCertChain = on; }
    bool SetSigningCert(ClsCert& cert);
    bool SetSigningCert2(ClsCert& cert, ClsPrivateKey& key);  // false for another certificate's key
    bool AddSigningCert(ClsCert& cert);
    void ClearSigningCerts();
    // TimeStampProtocol::post() casts the object it is given to ClsHttp without asking for its
    // type, so nothing else may be passed.
    void SetTsaHttpObj(ClsBase& http);  // a ClsHttp
    bool OpaqueSignBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* event);
    // Passes no event, so there are no progress callbacks and no way to abort through them.
    bool OpaqueSignBytes2(const DataBuffer& data, DataBuffer& out) { return OpaqueSignBytes(data, out, nullptr); }
    bool OpaqueSignBytesENC(const DataBuffer& data, XString& out, ProgressEvent* event);
    bool OpaqueSignString(const XString& text, DataBuffer& out, ProgressEvent* event);
    bool OpaqueSignStringENC(const XString& text, XString& out, ProgressEvent* event);
    bool OpaqueSignBd(ClsBinData& data, ProgressEvent* event);
    bool CreateP7M(const XString& inPath, const XString& outPath, ProgressEvent* event);
    bool SignBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* event);
    bool SignBytes2(const DataBuffer& data, DataBuffer& out) { return SignBytes(data, out, nullptr); }
    bool SignBytesENC(const DataBuffer& data, XString& out, ProgressEvent* event);
    bool SignString(const XString& text, DataBuffer& out, ProgressEvent* event);
    bool SignStringENC(const XString& text, XString& out, ProgressEvent* event);
    bool SignSbENC(const ClsStringBuilder& text, XString& out, ProgressEvent* event);
    bool SignBdENC(const ClsBinData& data, XString& out, ProgressEvent* event);
    bool SignHashENC(const XString& hash, const XString& hashAlg, const XString& encoding, XString& out,
                     ProgressEvent* event);
    bool CreateP7S(const XString& inPath, const XString& outPath, ProgressEvent* event);
    bool CreateDetachedSignature(const XString& inPath, const XString& outPath);
    bool CoSign(const ClsBinData& signature, ClsCert& cert, ClsBinData& out);

    // ---- Verifying. True says nothing about whether the signer is trusted. The first three give the content of an
    // invalid signature too, the others only with the option CMS_ALWAYS_EXTRACT. ----
    bool OpaqueVerifyBytes(const DataBuffer& signature, DataBuffer& out);
    bool OpaqueVerifyBytes2(const DataBuffer& signature, DataBuffer& out) { return OpaqueVerifyBytes(signature, out); }
    bool OpaqueVerifyBytesENC(const XString& signature, DataBuffer& out);
    bool OpaqueVerifyString(const DataBuffer& signature, XString& out);
    bool OpaqueVerifyStringENC(const XString& signature, XString& out);
    bool OpaqueVerifyBd(ClsBinData& data);
    bool VerifyP7M(const XString& inPath, const XString& outPath);
    bool VerifyBytes(const DataBuffer& data, const DataBuffer& signature);
    bool VerifyBytesENC(const DataBuffer& data, const XString& signature);
    bool VerifyString(const XString& text, const DataBuffer& signature);
    bool VerifyStringENC(const XString& text, const XString& signature);
    bool VerifySbENC(const ClsStringBuilder& text, const XString& signature);
    bool VerifyBdENC(const ClsBinData& data, const XString& signature);
    bool VerifyDetachedSignature(const XString& path, const XString& signaturePath);
    bool VerifyP7S(const XString& path, const XString& signaturePath);  // the signature may be in base64

    // ---- Signers: of the last verification, or of a signature that is given ----
    ClsCert* GetSignerCert(int index) { return newSignerCert("GetSignerCert", index); }
    // Index 0, so with several signers this is the first one.
    ClsCert* GetLastCert() { return newSignerCert("GetLastCert", 0); }
    ClsCertChain* GetSignerCertChain(int index);
    void get_LastCertSubject(XString& out);
    bool HasSignatureSigningTime(int index);
    bool GetSignatureSigningTime(int index, ZelvaneSysTime& out);
    bool GetSignatureSigningTimeStr(int index, XString& out);
    bool GetSignedAttributes(int index, const ClsBinData& signature, ClsStringBuilder& out);  // appends
    bool Pkcs7ExtractDigest(int index, const XString& signature, XString& out);

    // ---- Encodings, compression and small helps ----
    bool Encode(const DataBuffer& data, const XString& encoding, XString& out);
    bool EncodeBytes(const DataBuffer& data, const XString& encoding, XString& out) {
        return Encode(data, encoding, out);
    }
    bool Decode(const XString& encoded, const XString& encoding, DataBuffer& out);
    bool ReEncode(const XString& encoded, const XString& encoding, const XString& newEncoding, XString& out);
    bool EncodeString(const XString& text, const XString& charset, const XString& encoding, XString& out);
    bool DecodeString(const XString& encoded, const XString& charset, const XString& encoding, XString& out);
    bool EncodeInt(int value, int numBytes, bool littleEndian, const XString& encoding, XString& out);
    bool StringToBytes(const XString& text, const XString& charset, DataBuffer& out);
    bool BytesToString(const DataBuffer& data, const XString& charset, XString& out);
    void get_CompressionAlgorithm(XString& out) const { out.setFromUtf8("bzip2"); }
    // Any name is accepted and ignored. The getter answers "bzip2" whatever was put.
    void put_CompressionAlgorithm(const XString&) {}
    bool CompressBytes(const DataBuffer& data, DataBuffer& out);
    bool CompressBytesENC(const DataBuffer& data, XString& out);
    bool CompressString(const XString& text, DataBuffer& out);
    bool CompressStringENC(const XString& text, XString& out);
    bool InflateBytes(const DataBuffer& data, DataBuffer& out);
    bool InflateBytesENC(const XString& encoded, DataBuffer& out);
    bool InflateString(const DataBuffer& data, XString& out);
    bool InflateStringENC(const XString& encoded, XString& out);
    bool GenerateUuid(XString& out);
    bool GenRandomBytesENC(int numBytes, XString& out);
    bool ByteSwap4321(const DataBuffer& data, DataBuffer& out);
    bool TrimEndingWith(const XString& text, const XString& ending, XString& out);
    bool ReadFile(const XString& path, DataBuffer& out);
    bool WriteFile(const XString& path, const DataBuffer& data);

  private:
    // ---- The two ends of an operation; in ClsCrypt2Ends.h ----
    struct From;
    struct To;
    using Operation = bool (ClsCrypt2::*)(const DataBuffer& in, DataBuffer& out);
    // Private members of the shape (in, out), such as hashBytes() or compress(), fit Operation. So
    // one function can serve all the public forms of an operation, which then differ only in the
    // ends they name.
    bool run(const char* method, Operation operation, const From& from, const To& to, ProgressEvent* event = nullptr);
    // The result may point to converted, so that buffer has to live as long as the result is used.
    const DataBuffer* read(const From& from, DataBuffer& converted);  // null after a failure
    bool deliver(bool ok, DataBuffer& result, const To& to);          // passes a failure on
    // Needs the code page, because a zero byte isn't a zero character everywhere: in UTF-16 the
    // letter A is itself made of 41 and 00.
    static void cutAtZeroCharacter(int codePage, DataBuffer& text);
    bool appendText(const DataBuffer& bytes, XString& out);
    bool decodeBy(const XString& encoding, const XString& encoded, DataBuffer& out);
    bool decodeSalt(const XString& encoding, const XString& salt, DataBuffer& out);
    bool encodeBy(const XString& encoding, const DataBuffer& bytes, XString& out);
    // Powers of two, so that several fit into one int: a key and an IV that couldn't be decoded
    // make 1 + 2 = 3. A new value has to be the next free bit, 64.
    enum Setting { kKey = 1, kIv = 2, kSalt = 4, kAad = 8, kMacKey = 16, kTag = 32 };
    // False when the text isn't in the encoding. It can still have filled the output then, and
    // SetEncodedKey() uses such bytes as the key, so callers look at both.
    bool readSetting(Setting setting, const XString& encoded, const XString& encoding, DataBuffer& out);
    // Writes to the field it is given and keeps the setting's bit. Salt, additional data and tag
    // are set by this alone, while the IV goes through put_IV() afterwards.
    bool setEncoded(const char* method, Setting setting, const XString& encoded, const XString& encoding,
                    DataBuffer& field);
    // Takes one or more bits of Setting, joined by |.
    bool checkSettings(int settings);
    bool getEncoded(const char* method, const DataBuffer& field, const XString& encoding, XString& out);

    // ---- Ciphers ----
    struct Piece {
        // What FirstChunk and LastChunk say, taken together as one value, so that the code below
        // doesn't depend on the two properties staying the same.
        bool first, last;
    };
    // For operations that take a whole message whatever FirstChunk and LastChunk say, as those on
    // streams and files do.
    static constexpr Piece kWhole{true, true};
    bool encryptBytesNew(const DataBuffer& in, DataBuffer& out);
    bool decryptBytesNew(const DataBuffer& in, DataBuffer& out);
    bool crypt(bool encrypt, Piece piece, const DataBuffer& in, DataBuffer& out);
    bool cryptSymmetric(bool encrypt, Piece piece, const DataBuffer& in, DataBuffer& out);
    bool decryptWhole(_zvCrypt& cipher, const DataBuffer& in, DataBuffer& out);
    bool beginChunks(bool encrypt);
    bool needsWholeMessage() const;
    bool checkCipherAndMode(bool encrypt);
    bool checkNamesToEncrypt();
    bool checkSecretKey();
    void logEncryptParams(const DataBuffer& data);
    // The largest block size that get_BlockSize() answers. put_IV() cuts longer values to it, and
    // m_ivGiven still tells how long they were.
    static constexpr unsigned int kMaxIvSize = 16;
    // Differs from get_BlockSize() for ChaCha alone: 12 instead of 1.
    unsigned int ivSize() const;
    bool cryptStream(const char* method, bool encrypt, ClsStream& stream, ProgressEvent* event);
    bool pumpStream(bool encrypt, ClsStream& stream, _zvIoParams& params);
    bool pumpMessage(bool encrypt, ClsStream& stream, _zvIoParams& params);
    bool cryptMessage(bool encrypt, _zvDataSource& source, long long size, _zvOutput& out, _zvIoParams& params);
    bool cryptFile(const char* method, bool encrypt, const XString& inPath, const XString& outPath,
                   ProgressEvent* event);
    bool cryptMessageFile(bool encrypt, const char* inPath, const char* outPath, ProgressMonitor* monitor);
    bool cryptFileInMemory(bool encrypt, const char* inPath, ReplacingOutput& output, const char* outPath,
                           ProgressMonitor* monitor);
    bool cryptFileInPieces(bool encrypt, const char* inPath, const char* outPath, ProgressMonitor* monitor);
    bool zvEncDecFile(bool encrypt, const char* inPath, const char* outPath, ProgressMonitor* monitor);

    // ---- Passwords ----
    static bool passwordBytes(const XString& password, const _zvCharset& charset, DataBuffer& out);
    void rememberDerivedKey(const DataBuffer& key, DataBuffer& former);
    bool replaceByFormer(DataBuffer& part) const;
    bool generateSecretKey(const XString& password, DataBuffer& out);
    bool checkOpenSslEnc(DataBuffer& borrowed, DataBuffer& ownKey, DataBuffer& ownIv);
    bool decryptOpenSslEnd(Piece piece, const DataBuffer& in, DataBuffer& out);
    bool checkPbesToEncrypt(int cipher, const _zvSymSettings& settings);
    _zvCrypt* newPbesCipher(const DataBuffer* ending, _zvSymSettings& settings);
    bool cryptPbes(bool encrypt, const DataBuffer& in, DataBuffer& out);
    bool wrapKey(const char* method, bool wrap, const XString& wrappingKey, const XString& key, const XString& encoding,
                 XString& out);
    bool cryptMySql(bool encrypt, const XString& password, const DataBuffer& in, DataBuffer& out);
    // Takes the counter as a number, so that one made from the time can serve as well as one given
    // as text. By RFC 6238, second 59 in steps of 30 is counter 1.
    bool hotp(const XString& key, const XString& encoding, uint64_t counter, int numDigits, int truncOffset,
              const XString& hashAlg, XString& out);

    // ---- Digests and MACs ----
    RunningDigests::Choice digestChoice() const;
    bool hashBytes(const DataBuffer& in, DataBuffer& out);
    bool hashPiece(const char* method, bool begin, const From& from);
    bool hashFinal(const char* method, const To& to);
    bool hashFile(const char* method, const XString& path, const To& to, ProgressEvent* event);
    bool hmacBytes(const DataBuffer& in, DataBuffer& out);
    bool macBytes(const DataBuffer& in, DataBuffer& out);
    bool setMacKeyBytes(const char* method, const DataBuffer& key);
    bool setMacKeyString(const char* method, const XString& key);
    bool setMacKeyEncoded(const char* method, const XString& encoded, const XString& encoding);

    // ---- CMS ----
    SystemCerts* repositoryOrLog();
    bool adoptCert(ClsCert& cert, ExtPtrArray& holders);
    ClsCert* sharingRepository(ClsCert* cert);
    bool encryptPki(const DataBuffer& in, DataBuffer& out);
    bool encryptPki(_zvDataSource& source, long long size, _zvOutput& out, _zvIoParams& params);
    bool decryptPki(const DataBuffer& in, DataBuffer& out);
    bool decryptPki(const DataBuffer& in, _zvOutput& out, _zvIoParams& params);
    bool decryptPki(Pkcs7& message, const DataBuffer& in, DataBuffer& out);
    bool getDecryptKey(Certificate& cert, DataBuffer& key);
    bool openWithCert(Pkcs7& message, Certificate& cert, const DataBuffer& key, DataBuffer& out);
    bool openWithRepository(Pkcs7& message, const DataBuffer& in, SystemCerts& repository, DataBuffer& out);
    bool addSigningCert(ClsCert& cert);
    bool sign(_zvDataSource& content, const DataBuffer& digest, int hashId, bool detached, DataBuffer& out);
    bool signBytes(const DataBuffer& content, bool detached, DataBuffer& out);
    bool signFile(const char* method, bool detached, const XString& inPath, const XString& outPath,
                  ProgressEvent* event);
    bool createOpaqueSignature(const DataBuffer& in, DataBuffer& out);
    bool createDetachedSignature2(const DataBuffer& in, DataBuffer& out);
    // Unreadable and invalid are kept apart because an invalid signature can still have content to
    // give, while one that can't be read has none.
    enum class Verdict { kUnreadable, kInvalid, kValid };
    void forgetVerification();
    // Where bySystem isn't null, a message may be left to the system instead: then this is false, and sets it.
    bool loadSignature(const DataBuffer& der, Pkcs7& message, bool* bySystem = nullptr);
    Verdict verifyOpaqueSignature(const DataBuffer& signature, DataBuffer& content);
    // An invalid signature is the case to decide here, which depends on the member that was called
    // and on the option CMS_ALWAYS_EXTRACT.
    bool givesContent(Verdict verdict) const;
    bool verifyOpaque(const char* method, const From& signature, const To& to);
    bool verifySignature2(_zvDataSource& content, const DataBuffer& signature);
    bool verifyDetached(const char* method, const From& content, const From& signature);
    bool verifyFile(const char* method, const XString& path, const XString& signaturePath);
    // Makes an object whose reference goes to the caller, so each result has to be released by
    // whoever asked for it.
    ClsCert* newSignerCert(const char* method, int index);

    // ---- Encodings and compression ----
    void prepareEncoder(const XString& encoding, _clsEncode& encoder) const;
    bool compress(const DataBuffer& in, DataBuffer& out);
    bool inflate(const DataBuffer& in, DataBuffer& out);

    // Holds the secret key, IV, cipher mode, padding, additional data and tag together. The
    // properties of those names read and write it directly, so there is no second copy to keep in
    // step, except for the mode.
    _zvSymSettings m_symSettings;
    _zvCryptContext m_chunkCtx;  // of the message that comes in pieces
    // The constructor sets it to "ansi".
    _zvCharset m_charset;
    // The normalized name, which can part from m_cryptAlgorithm: after put_CryptAlgorithm("foo")
    // with a name nobody knows, this is "foo" while the id is still that of the cipher before.
    StringBuffer m_cryptAlgorithmName{"aes"};
    // Setting the same thing as bytes clears its bit: SetEncodedKey() with a bad text can leave 1,
    // and put_SecretKey() takes it away.
    int m_settingsInNoEncoding = 0;  // those of Setting whose text wasn't in the encoding that it was given with
    unsigned int m_ivGiven = 0;      // the IV's bytes, of which kMaxIvSize are kept
    bool m_modeWasEcb = false;       // the name of CipherMode, in earlier versions
    // Read without the lock, and only the pointer is atomic. It has to point to text that lasts as
    // long as the object, such as a literal, and never to a buffer that may change or go.
    std::atomic<const char*> m_lastAlgorithm{"rijndael"};

    DataBuffer m_secureKey;  // under which m_viaPassword and m_decryptKey are kept
    // put_SecretKey2() clears this and the flag below together, so that a key set as bytes is no
    // longer treated as one from a password.
    zvSecureString m_viaPassword;
    bool m_keyIsFromPassword = false;
    bool m_isOpenSslEnc = false;  // what is decrypted, perhaps in pieces
    XBurnAfterUsing m_pbesPassword;
    XString m_pbesAlgorithm{"des"};
    DataBuffer m_salt;
    // Shared by the HMAC and the MAC members. The constructor marks it as secure, as it does the
    // two derived keys.
    DataBuffer m_macKey;
    // What the last Pbkdf member has derived, and what earlier versions did instead. Empty when that is the same.
    DataBuffer m_derivedKey, m_formerDerivedKey;
    RunningDigests m_digests;

    // Of CertificateHolder, owned; the last two have one at most.
    ExtPtrArray m_signingCerts;
    // The constructor makes all four arrays own their elements. A holder that is put in one must
    // not be in another as well, or it would be freed twice.
    ExtPtrArray m_encryptCerts;
    ExtPtrArray m_decryptCert;
    ExtPtrArray m_lastDecryptCert;
    zvSecureData m_decryptKey;  // DER; empty when the certificate's own serves

    // Read and set without the lock. Ids are those of CryptDefs.
    std::atomic<int> m_cryptAlgorithm, m_pkcs7CryptAlg, m_hashAlgorithm, m_oaepHash, m_oaepMgfHash, m_macAlgorithm;
    // Each value is atomic by itself, but not several together: an operation that reads two of
    // them can see one from before and one from after a change on another thread. m_namedMode gets
    // its first value in the constructor.
    std::atomic<int> m_namedMode, m_signingAlg{0};
    // The setters force these into their ranges, 4 to 31, 3 to 5, and 1 or more, and the values
    // here lie within them. Code that reads them can rely on that, as long as nothing writes them
    // past the setters.
    std::atomic<int> m_bcryptWorkFactor{10}, m_havalRounds{3}, m_iterationCount{1024};
    // With both chunk flags true, a new object treats each call as a whole message. A caller who
    // has sent pieces must set both back to true before encrypting a whole one.
    std::atomic<bool> m_firstChunk{true}, m_lastChunk{true}, m_includeCertChain{true};
    std::atomic<bool> m_oaepPadding{false}, m_byteSwapOnDecrypt{false};
};

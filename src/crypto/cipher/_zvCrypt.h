#pragma once

#include "core/base/NonRefCountedObj.h"
#include "core/strings/StringBuffer.h"
#include "crypto/cipher/_zvCryptContext.h"
#include "crypto/cipher/_zvSymSettings.h"

class _zvDataSource;
class _zvIoParams;
class _zvOutput;
class LogBase;

// The ground of all symmetric ciphers: modes, padding, and three ways to use them.
//
//   Whole messages:  encryptAll, decryptAll.
//   Long messages:   encryptSourceToOutput, or encryptChunk for pieces of any length, the last one marked.
//   Records:         encryptSegment, without padding, chained through a context that the caller keeps.
//
// For records and chunks the caller calls, once, _initCrypt with the context and loadInitialIv. In a mode that
// authenticates every record has its own IV in the settings, a set-up before it and a finish behind it; chunks see to
// both themselves.
//
// A cipher object holds what derives from the key and serves one context at a time; _initCrypt may key it again. Output
// is appended. Failure is false, with a message in the log, and whole-message calls then leave the output as it was.
// Wrong padding is no failure: the data then stay whole.
class _zvCrypt : public NonRefCountedObj {
  public:
    enum Algorithm {
        kAes = 2,
        kOldBlowfish = 3,
        kTwofish = 4,
        kNone = 5,
        kBlowfish = 6,
        kDes = 7,
        kTripleDes = 777,  // the same class: the key's length decides
        kRc2 = 8,
        kArc4 = 9,
        kChaCha = 12,
        kChaCha2 = 444
    };

    // Null for an id without a cipher. The caller's.
    static _zvCrypt* createNewCrypt(int id);

    // ---- Whole messages ----
    // GCM and AEAD leave the tag in the settings, and compare it with the one that stands there.
    bool encryptAll(_zvSymSettings& settings, const DataBuffer& in, DataBuffer& out, LogBase& log);
    bool decryptAll(_zvSymSettings& settings, const DataBuffer& in, DataBuffer& out, LogBase& log);

    // ---- Records ----
    bool encryptSegment(_zvCryptContext* context, const _zvSymSettings& settings, const unsigned char* data,
                        unsigned int n, DataBuffer& out, LogBase& log);
    bool decryptSegment(_zvCryptContext* context, const _zvSymSettings& settings, const unsigned char* data,
                        unsigned int n, DataBuffer& out, LogBase& log);

    // ---- Pieces of any length ----
    // In the AEAD mode the tag follows the last piece's output; decryption takes it from there. A last piece may be
    // empty, but when decrypting the padding is taken off it only if it isn't.
    bool encryptChunk(_zvCryptContext& context, _zvSymSettings& settings, bool last, const DataBuffer& in,
                      DataBuffer& out, LogBase& log);
    bool decryptChunk(_zvCryptContext& context, _zvSymSettings& settings, bool last, const DataBuffer& in,
                      DataBuffer& out, LogBase& log);
    bool encryptFinalChunk(_zvCryptContext& context, _zvSymSettings& settings, const DataBuffer& in, DataBuffer& out,
                           LogBase& log);
    bool decryptFinalChunk(_zvCryptContext& context, _zvSymSettings& settings, const DataBuffer& in, DataBuffer& out,
                           LogBase& log);
    // At most `count` bytes of the source. One of up to 64,000 bytes is handled as a whole message.
    bool encryptSourceToOutput(_zvSymSettings& settings, _zvDataSource& source, long long count, _zvOutput& out,
                               _zvIoParams& ioParams, LogBase& log);
    bool decryptSourceToOutput(_zvSymSettings& settings, _zvDataSource& source, long long count, _zvOutput& out,
                               _zvIoParams& ioParams, LogBase& log);

    // The size of the padding behind a message, of which only the end is needed: two blocks, or all of a shorter one. 0
    // for a wrong key, for damage, and for a message without padding.
    static constexpr unsigned int kEndingSize = 32;
    static void endingOf(const DataBuffer& message, DataBuffer& ending);  // borrows it
    unsigned int paddingBehind(_zvSymSettings& settings, const DataBuffer& ending);

    // Whether messages grow to whole blocks.
    bool usesPadding(const _zvSymSettings& settings) const;
    // Whether there is padding behind whole blocks, too.
    bool endsWithPadding(const _zvSymSettings& settings) const;

    // ---- AES on its own. These clear their outputs first; the key's length decides between 128, 192 and 256 bits.
    // RFC 3394 with the default initial value.
    static bool aesKeyWrap(const DataBuffer& kek, const DataBuffer& keyData, DataBuffer& out, LogBase& log);
    static bool aesKeyUnwrap(const DataBuffer& kek, const DataBuffer& wrapped, DataBuffer& out, LogBase& log);
    static bool aesGcmEncrypt(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad,
                              const DataBuffer& plain, DataBuffer& out, DataBuffer& tag, LogBase& log);
    // The expected tag has 12 to 16 bytes.
    static bool aesGcmDecrypt(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad,
                              const DataBuffer& cipherText, const DataBuffer& tag, DataBuffer& out, LogBase& log);

    // ---- What a cipher implements ----
    // Keys the object; a context is needed by stream ciphers and by the counter mode. A block cipher calls this one
    // first, which begins the context's counter.
    virtual bool _initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log);
    // One block; `out` may be `in`.
    virtual void encryptOneBlock(const unsigned char* in, unsigned char* out);
    virtual void decryptOneBlock(const unsigned char* in, unsigned char* out);
    virtual bool streamEncrypt(_zvCryptContext* context, const unsigned char* data, unsigned int n, DataBuffer& out,
                               LogBase& log);
    virtual bool streamDecrypt(_zvCryptContext* context, const unsigned char* data, unsigned int n, DataBuffer& out,
                               LogBase& log);
    virtual bool aead_encrypt_setup(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log);
    virtual bool aead_encrypt_finalize(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log);
    virtual bool aead_decrypt_setup(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log);
    virtual bool aead_decrypt_finalize(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log);

    // ---- The modes. Whole blocks, except for the counter modes, which take any length.
    virtual bool cbc_encrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                             LogBase& log);
    bool cbc_decrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                     LogBase& log);
    bool ecb_encrypt(const unsigned char* data, unsigned int n, DataBuffer& out, LogBase& log);
    bool ecb_decrypt(const unsigned char* data, unsigned int n, DataBuffer& out, LogBase& log);
    bool cfb_encrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                     LogBase& log);
    bool cfb_decrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                     LogBase& log);
    bool ofb_encrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                     LogBase& log);
    bool ofb_decrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                     LogBase& log);
    // Both directions. The counter is a big-endian number.
    bool sshCtrEncryptOrDecrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                                LogBase& log);
    // The counter mode of encrypted ZIP entries, with a little-endian counter of counterLength bytes. Both blocks have
    // 16 bytes; `position` is the number of key stream bytes used, 16 at the start.
    void inPlaceZipCtrEncryptOrDecrypt(unsigned char* data, unsigned int n, unsigned char* counter,
                                       unsigned int counterLength, unsigned char* keyStream, unsigned int& position);

    // ---- GCM, for ciphers with 16-byte blocks: set-up with the IV and the additional data, the text, the tag.
    bool gcm_encrypt_setup(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log);
    bool gcm_decrypt_setup(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log);
    bool gcm_process(bool encrypt, _zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                     LogBase& log);
    bool gcm_encrypt_finalize(_zvCryptContext& context, _zvSymSettings& settings);
    // Compares as many bytes as the expected tag has, 12 to 16.
    bool gcm_decrypt_finalize(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log);

    int m_cryptAlgorithm = 0;
    StringBuffer m_cryptName;
    unsigned int m_blockSize = 0;  // 1 for stream ciphers
    unsigned int m_chunkUnit = 0;  // chunks are worked on in multiples of it

  protected:
    // Logs why an authentication tag is refused, and answers false. The right tag stays secret: it would make the
    // forged message a valid one.
    static bool refuseTag(const DataBuffer& expected, const char* sentence, LogBase& log);
    // Where n more bytes of output go; addToSize then counts them. Null, with a message, when memory is short.
    static unsigned char* reserveOutput(unsigned int n, DataBuffer& out, LogBase& log);

    // The inner loops of the modes, over whole blocks from `in` to `out`. A cipher that can do several blocks at once
    // replaces them. `out` is not `in`; the counter is the next one to use.
    virtual void encryptBlocks(const unsigned char* in, unsigned char* out, unsigned int numBlocks);
    virtual void decryptBlocks(const unsigned char* in, unsigned char* out, unsigned int numBlocks);
    virtual void cbcDecryptBlocks(unsigned char* chain, const unsigned char* in, unsigned char* out,
                                  unsigned int numBlocks);
    virtual void ctrBlocks(unsigned char* counter, const unsigned char* in, unsigned char* out, unsigned int numBlocks);
    virtual void gcmBlocks(bool encrypt, _zvGcmContext& gcm, const unsigned char* in, unsigned char* out,
                           unsigned int numBlocks);

  private:
    static bool failed(const char* message, LogBase& log);  // logs, and answers false
    bool cryptSegment(bool encrypt, _zvCryptContext* context, const _zvSymSettings& settings, const unsigned char* data,
                      unsigned int n, DataBuffer& out, LogBase& log);
    bool encryptMessage(_zvCryptContext& context, const _zvSymSettings& settings, const DataBuffer& in, DataBuffer& out,
                        LogBase& log);
    bool decryptMessage(_zvCryptContext& context, const _zvSymSettings& settings, const DataBuffer& in, DataBuffer& out,
                        LogBase& log);
    bool encryptWhole(_zvSymSettings& settings, const DataBuffer& in, DataBuffer& out, LogBase& log);
    bool decryptWhole(_zvSymSettings& settings, const DataBuffer& in, DataBuffer& out, LogBase& log);
    bool beginAuthentication(bool encrypt, _zvCryptContext& context, _zvSymSettings& settings, LogBase& log);
    bool cryptPiece(bool encrypt, _zvCryptContext& context, _zvSymSettings& settings, bool last, const DataBuffer& in,
                    DataBuffer& out, LogBase& log);
    bool encryptLastPiece(_zvCryptContext& context, _zvSymSettings& settings, const DataBuffer& in, DataBuffer& out,
                          LogBase& log);
    bool decryptLastPiece(_zvCryptContext& context, _zvSymSettings& settings, const DataBuffer& in, DataBuffer& out,
                          LogBase& log);
    bool decryptAeadPiece(_zvCryptContext& context, _zvSymSettings& settings, bool last, const DataBuffer& in,
                          DataBuffer& out, LogBase& log);
    bool cryptSource(bool encrypt, _zvSymSettings& settings, _zvDataSource& source, long long count, _zvOutput& out,
                     _zvIoParams& ioParams, LogBase& log);
    unsigned int padBlockFor(const _zvSymSettings& settings, unsigned int n) const;
};

/*
 * Finds the file key of an encrypted PDF from its /Encrypt dictionary and the two passwords, then
 * uses it on the strings and streams of single objects. A load resets the handler and runs a
 * short-lived KeyFinder, which writes revision, methods and key straight into the handler and then
 * tests the passwords. Only a proven key makes the handler active; until then the calls for
 * decrypting and encrypting copy their input unchanged. So the passwords must be set before
 * load(), and load() must come before work on objects. Strings inside a larger token take one
 * shared path in both directions, which copies everything between them as it stands.
 */
#include "pdf/document/_zvPdfEncrypt.h"

#include <algorithm>
#include <memory>

#include "core/base/MethodCall.h"
#include "core/log/LogContextExitor.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/ZelvaneRand.h"
#include "pdf/document/_zvPdf.h"
#include "pdf/syntax/PdfStrings.h"
#include "pdf/syntax/PdfSyntax.h"

namespace {

// The length is given because the text holds zero bytes. Counted up to the first of them, it would
// be 9 bytes long.
constexpr PdfText kPasswordPadding(
    "\x28\xBF\x4E\x5E\x4E\x75\x8A\x41\x64\x00\x4E\x56\xFF\xFA\x01\x08"
    "\x2E\x2E\x00\xB6\xD0\x68\x3E\x80\x2F\x0C\xA9\xFE\x64\x53\x69\x7A",
    32);
constexpr unsigned int kBlockSize = 16, kMd5Size = 16, kRehashings = 50;

// ---- Ciphers and hashes. Outputs are appended to. ----

enum Direction { kEncrypt, kDecrypt };

// The key is checked here for all callers: an empty one is refused before any cipher runs. The
// settings come in with padding and IV already chosen, and leave with the key in them.
bool runCipher(int id, Direction direction, _zvSymSettings& settings, PdfText key, PdfText in, DataBuffer& out,
               LogBase& log) {
    const std::unique_ptr<_zvCrypt> cipher(_zvCrypt::createNewCrypt(id));
    DataBuffer input;
    input.borrowData(in.data(), sizeOf(in));
    // In bits. A key of 16 bytes gives 128 and one of 32 gives 256, so AES-128 and AES-256 share
    // this path.
    settings.m_keyLength = static_cast<int>(key.size() * 8);
    if (!cipher || key.empty() || !appendText(settings.m_secretKey, key)) return false;
    return direction == kEncrypt ? cipher->encryptAll(settings, input, out, log)
                                 : cipher->decryptAll(settings, input, out, log);
}

// RC4 is its own inverse, so encrypting serves both directions. Empty input succeeds at once and
// adds nothing.
bool rc4(PdfText key, PdfText in, DataBuffer& out, LogBase& log) {
    _zvSymSettings settings;
    return in.empty() || runCipher(_zvCrypt::kArc4, kEncrypt, settings, key, in, out, log);
}

// No IV is one of zeros. Padding with zeros adds nothing to whole blocks, and takes nothing away.
bool aesCbc(Direction direction, int padding, PdfText key, PdfText iv, PdfText in, DataBuffer& out, LogBase& log) {
    static constexpr unsigned char kZeros[kBlockSize] = {};
    _zvSymSettings settings;
    settings.m_paddingScheme = padding;
    // Sixteen bytes are read from a given IV whatever its length. Callers may therefore pass a
    // longer text that begins with the IV, but never a shorter one that isn't empty.
    settings.setIV2(iv.empty() ? kZeros : bytesOf(iv), kBlockSize);
    return runCipher(_zvCrypt::kAes, direction, settings, key, in, out, log);
}

// Of its first n bytes.
void replaceByHash(DataBuffer& bytes, unsigned int n, int hashId) {
    // The digest gets a buffer of its own, because the input must stay whole while it is hashed.
    // After the swap the old bytes go away with the SecretBytes.
    SecretBytes digest;
    _zvHash::doHash(bytes.getData2(), std::min(n, bytes.getSize()), hashId, digest);
    bytes.swapData(digest);
}

// Adds exactly 32 bytes. A password of 5 bytes is followed by the first 27 of the padding, an
// empty one gives the whole padding, and a longer one is cut after 32.
void appendPadded(const StringBuffer& password, DataBuffer& out) {
    const PdfText used = PdfText(password.getString()).substr(0, kPasswordPadding.size());
    appendText(out, used);
    appendText(out, kPasswordPadding.substr(0, kPasswordPadding.size() - used.size()));
}

// Pass i has each byte of the key XORed with i.
bool rc4Passes(PdfText key, int numPasses, DataBuffer& data, LogBase& log) {
    // Pass 0 uses the key as it is, so a single pass is plain RC4, as revision 2 needs it. With 20
    // passes the last one XORs with 19.
    for (int pass = 0; pass < numPasses; ++pass) {
        SecretBytes passKey, result;
        for (const char byte : key) passKey.appendChar(static_cast<unsigned char>(byte ^ pass));
        if (!rc4(textOf(passKey), textOf(data), result, log)) return false;
        data.swapData(result);
    }
    return true;
}

}  // namespace

// Reads the /Encrypt dictionary, and tries the passwords. The numbers of the algorithms are those of ISO 32000-2.
class _zvPdfEncrypt::KeyFinder {
  public:
    // Revision and file key are references into the handler, so what is read or computed here is
    // at once what makeObjectKey will use.
    KeyFinder(_zvPdfEncrypt& handler, _zvPdf& doc, const _zvPdfDict& dict, LogBase& log)
        : m_handler(handler), m_doc(doc), m_dict(dict), m_log(log), m_r(handler.m_r), m_fileKey(handler.m_fileKey) {}

    void readParameters();
    bool findKey();

  private:
    uint32_t readNumber(const char* key, const char* logName, const char* absent, uint32_t otherwise);
    void readString(const char* key, const char* logName, unsigned int size, DataBuffer& out);
    Method readMethod(const char* key);

    // In bytes. Revision 2 has 5 whatever /Length says; later ones follow it, so 128 bits give 16.
    // Only genFileEncryptionKey_Alg2 checks the upper limit, so it has to run before the others
    // rely on this.
    unsigned int keySize() const { return m_r <= 2 ? 5 : m_keyLengthBits / 8; }
    int numRc4Passes() const { return m_r == 2 ? 1 : 20; }
    bool genFileEncryptionKey_Alg2();
    bool computeEncryptionDictU(DataBuffer& out);
    bool checkOwnerPassword_r4();

    bool genFileEncryptionKey_Alg2A();
    enum Password { kUserPassword, kOwnerPassword };
    bool tryPassword(Password which);
    bool computeHash_Alg2B(PdfText salt, Password which, DataBuffer& hash);
    bool decryptPermsToValidateFEK();

    _zvPdfEncrypt& m_handler;
    _zvPdf& m_doc;
    const _zvPdfDict& m_dict;
    LogBase& m_log;
    uint32_t& m_r;
    DataBuffer& m_fileKey;
    uint32_t m_v = 0, m_p = 0, m_keyLengthBits = 0;
    DataBuffer m_o, m_u, m_oe, m_ue, m_perms;
};

// ---- The dictionary ----

uint32_t _zvPdfEncrypt::KeyFinder::readNumber(const char* key, const char* logName, const char* absent,
                                              uint32_t otherwise) {
    int64_t value = otherwise;
    if (m_dict.getDictInt(m_doc, key, value, m_log)) {
        m_log.LogDataInt64(logName, value);
    } else {
        m_log.LogInfo(absent);
    }
    // /P is a signed number in many files. The cast keeps its low 32 bits: -4 becomes 0xFFFFFFFC,
    // which is the form that is hashed and compared later.
    return static_cast<uint32_t>(value);
}

// Neither a missing string nor a short one stops the reading; both are only logged. The methods
// that use the strings decide later whether they will do.
void _zvPdfEncrypt::KeyFinder::readString(const char* key, const char* logName, unsigned int size, DataBuffer& out) {
    const PdfText token = m_doc.resolve(m_dict.getDictRawData(key), m_log);
    StringBuffer complaint(key);
    if (token.empty() || !unescapePdfString(token, out, m_log)) {
        complaint.append(" is missing.");
    } else {
        // Some files fill these strings up beyond their size. What follows the expected bytes is
        // dropped, and the rest counts as good.
        if (out.getSize() > size) out.resize(size);
        if (m_log.m_verboseLogging) m_log.LogDataHexDb(logName, out);
        if (out.getSize() == size) return;
        complaint.append(" is not the expected size.");
    }
    m_log.LogError(complaint.getString());
}

// Before /V 4 there are no named crypt filters, so everything is RC4. From then on the name given
// for streams or strings is looked up in /CF, and no name at all means that those bytes are stored
// in the clear.
_zvPdfEncrypt::Method _zvPdfEncrypt::KeyFinder::readMethod(const char* key) {
    if (m_v < 4) return kRc4;
    const PdfText name = m_dict.getDictNameValue(key);
    // Without the slash: "/StmF" is logged as "StmF".
    logRawPdfBytesQP(key + 1, name, 64, m_log);
    if (name.empty() || name == "/Identity") return kIdentity;
    _zvPdfDict filters, filter;
    if (!m_dict.getSubDictionary(m_doc, "/CF", filters, m_log) || !filters.getSubDictionary(m_doc, name, filter, m_log))
        m_log.LogInfo("No /CF/StdCF found.");
    const PdfText method = filter.getDictNameValue("/CFM");
    logRawPdfBytesQP("StdCF_CFM", method, 64, m_log);
    if (method == "/None") return kIdentity;
    // In revision 4 a missing /CFM counts as RC4, and names other than /V2 and /None as AES. From
    // revision 5 on only AES is left, whatever the name.
    return m_r <= 4 && (method.empty() || method == "/V2") ? kRc4 : kAes;
}

void _zvPdfEncrypt::KeyFinder::readParameters() {
    // The order counts. The default of /Length and the choice of methods depend on /V, and the
    // sizes of /O and /U on /R.
    m_v = readNumber("/V", "V", "No explicit /V", 0);
    m_keyLengthBits = readNumber("/Length", "encryptKeyLength", "No /Encrypt/Length", m_v == 4 ? 128 : 40);
    m_r = readNumber("/R", "R", "No explicit /R", 0);
    m_p = readNumber("/P", "P", "No explicit /P", 0);
    // From revision 5 on the 48 bytes are a hash of 32 and two salts of 8. Before that the string
    // is 32 bytes, the size of a padded password.
    readString("/O", "hashedOwnerPassword", m_r < 5 ? 32 : 48, m_o);
    readString("/U", "hashedUserPassword", m_r < 5 ? 32 : 48, m_u);
    if (m_r > 4) {
        readString("/OE", "OE", 32, m_oe);
        readString("/UE", "UE", 32, m_ue);
        readString("/Perms", "EncryptedPerms", 16, m_perms);
    }
    // Below /V 4 the entry has no meaning, and the true set by clear() stays.
    if (m_v > 3) m_dict.getDictBool("/EncryptMetadata", m_handler.m_encryptMetadata);
    m_handler.m_methods[kStreams] = readMethod("/StmF");
    m_handler.m_methods[kStrings] = readMethod("/StrF");
}

// In revisions 2 to 4 the key comes from the user password alone, and the result depends on that
// one. Revision 6 and above accept either password. A missing /R was read as 0 and is refused
// here.
bool _zvPdfEncrypt::KeyFinder::findKey() {
    if (m_r >= 6) return genFileEncryptionKey_Alg2A();
    if (m_r < 2 || m_r == 5) return failWith(m_log, "Unsupported R value.");
    DataBuffer u;
    if (!genFileEncryptionKey_Alg2() || !computeEncryptionDictU(u)) return false;
    // Only 16 bytes are compared, because from revision 3 on the computed value has no more; the
    // rest of the stored /U is filler.
    const bool isRight = m_u.getSize() >= kMd5Size && textOf(u).substr(0, kMd5Size) == textOf(m_u).substr(0, kMd5Size);
    m_log.LogInfo(isRight ? "User password is correct." : "User password is not correct.");
    // This is for the log only. A right owner password doesn't make up for a wrong user password
    // here.
    if (m_handler.m_ownerPassword.getSize())
        m_log.LogInfo(checkOwnerPassword_r4() ? "Owner password is correct." : "Owner password is not correct.");
    return isRight;
}

// ---- Revisions 2 to 4 ----

bool _zvPdfEncrypt::KeyFinder::genFileEncryptionKey_Alg2() {
    LogContextExitor context(m_log, "genFileEncryptionKey_Alg2");
    // The key is cut from an MD5 digest, which has 16 bytes. A /Length of 256 would ask for 32.
    if (keySize() > kMd5Size) return failWith(m_log, "/Encrypt/Length > 128");
    // The buffer of the key first collects the input of the hash. It has to be empty here, which
    // load() sees to by calling clear().
    appendPadded(m_handler.m_userPassword, m_fileKey);
    // The order of the parts is fixed by the algorithm: padded password, /O, /P with its low byte
    // first, then the first file ID. Any change gives another key.
    m_fileKey.append(m_o);
    m_fileKey.appendUint32_le(m_p);
    m_fileKey.append(m_doc.m_fileId1);
    // Four bytes of 0xFF go in when the metadata is left in the clear, but only from revision 4
    // on.
    if (!m_handler.m_encryptMetadata && m_r > 3) m_fileKey.appendUint32_le(UINT32_MAX);
    replaceByHash(m_fileKey, UINT32_MAX, _zvHash::idMd5);
    // The first hash took in everything. These 50 more take only as many bytes as the key will
    // have, so for a 5-byte key the other 11 of each digest are ignored.
    for (unsigned int i = 0; m_r > 2 && i < kRehashings; ++i) replaceByHash(m_fileKey, keySize(), _zvHash::idMd5);
    return m_fileKey.resize(keySize());
}

// Computes what /U has to be if the key is right. Revision 2 encrypts the 32 bytes of padding;
// later ones encrypt the MD5 of padding and file ID, which gives 16 bytes.
bool _zvPdfEncrypt::KeyFinder::computeEncryptionDictU(DataBuffer& out) {
    if (m_fileKey.empty()) return failWith(m_log, "No file encryption key yet computed.");
    appendText(out, kPasswordPadding);
    if (m_r > 2) {
        out.append(m_doc.m_fileId1);
        replaceByHash(out, UINT32_MAX, _zvHash::idMd5);
    }
    return rc4Passes(textOf(m_fileKey), numRc4Passes(), out, m_log);
}

// It takes both passwords, and gives no key.
bool _zvPdfEncrypt::KeyFinder::checkOwnerPassword_r4() {
    // Builds /O anew: the owner password gives a key, and the padded user password is encrypted
    // with it. A wrong user password therefore fails here too, even beside the right owner
    // password.
    SecretBytes key, o;
    appendPadded(m_handler.m_ownerPassword, key);
    // The comparison includes the first hash, so this makes 51 rounds from revision 3 on and one
    // in revision 2.
    for (unsigned int i = 0; i <= (m_r > 2 ? kRehashings : 0); ++i) replaceByHash(key, UINT32_MAX, _zvHash::idMd5);
    appendPadded(m_handler.m_userPassword, o);
    return rc4Passes(textOf(key).substr(0, keySize()), numRc4Passes(), o, m_log) && o.equals(m_o);
}

// ---- Revision 6 ----

bool _zvPdfEncrypt::KeyFinder::genFileEncryptionKey_Alg2A() {
    LogContextExitor context(m_log, "genFileEncryptionKey_Alg2A");
    // tryPassword cuts both strings at 32 and 40, so they must have their full size before it is
    // called.
    if (m_o.getSize() != 48) return failWith(m_log, "O string is not 48 bytes in size.");
    if (m_u.getSize() != 48) return failWith(m_log, "U string is not 48 bytes in size.");
    // The owner password goes first, if there is one. When it fails for whatever reason the user
    // password still gets its turn, and that one may be empty.
    return (m_handler.m_ownerPassword.getSize() && tryPassword(kOwnerPassword)) || tryPassword(kUserPassword);
}

bool _zvPdfEncrypt::KeyFinder::tryPassword(Password which) {
    constexpr size_t kHashSize = 32, kSaltSize = 8, kKeySize = 32;
    const bool forOwner = which == kOwnerPassword;
    const PdfText stored = textOf(forOwner ? m_o : m_u);
    // The stored string is a hash of 32 bytes, the salt for checking the password at 32 and the
    // salt for the key at 40.
    const PdfText rightHash = stored.substr(0, kHashSize), salt = stored.substr(kHashSize, kSaltSize),
                  saltOfKey = stored.substr(kHashSize + kSaltSize, kSaltSize);
    SecretBytes hash, key;
    if (!computeHash_Alg2B(salt, which, hash) || textOf(hash) != rightHash)
        return failWith(m_log, forOwner ? "The owner password is incorrect." : "The user password is incorrect.");
    m_log.LogInfo(forOwner ? "The owner password is correct." : "The user password is correct.");

    LogContextExitor context(m_log, forOwner ? "validateOwnerComputedFEK" : "validateUserComputedFEK");
    // Decryption appends, and a failed try with the owner password may have left a key here.
    // Without this the size check below would fail.
    m_fileKey.secureClear();
    // The same password hashed with the second salt gives a key that only unlocks /OE or /UE. What
    // comes out of there is the file key, 32 bytes without padding.
    if (!computeHash_Alg2B(saltOfKey, which, key) ||
        !aesCbc(kDecrypt, _zvSymSettings::kZeros, textOf(key), {}, textOf(forOwner ? m_oe : m_ue), m_fileKey, m_log))
        return false;
    if (m_fileKey.getSize() != kKeySize) return failWith(m_log, "File encryption key is not 32 bytes.");
    if (!decryptPermsToValidateFEK()) return false;
    m_log.LogInfo("The computed file encryption key seems to be valid.");
    return true;
}

bool _zvPdfEncrypt::KeyFinder::computeHash_Alg2B(PdfText salt, Password which, DataBuffer& hash) {
    constexpr int kLeastRounds = 64, kRepeats = 64,
                  kHashes[] = {_zvHash::idSha256, _zvHash::idSha384, _zvHash::idSha512};
    const bool forOwner = which == kOwnerPassword;
    const PdfText password = (forOwner ? m_handler.m_ownerPassword : m_handler.m_userPassword).getString();
    // The owner's hash also takes in all 48 bytes of /U, at the start and in each round. For the
    // user password this part is empty and adds nothing.
    const PdfText u = forOwner ? textOf(m_u) : PdfText();
    for (const PdfText part : {password, salt, u}) appendText(hash, part);
    replaceByHash(hash, UINT32_MAX, _zvHash::idSha256);

    // At least 64 rounds, then on until the last encrypted byte is small enough. After 64 rounds
    // it may be at most 32, after 70 at most 38. A byte can't exceed 255, so the loop ends after
    // 287 rounds at the latest.
    for (int round = 0, lastByte = 0; round < kLeastRounds || lastByte > round - 32; ++round) {
        SecretBytes repeated, encrypted;
        const PdfText k = textOf(hash);
        // Sixty-four copies always fill whole blocks. A password of 3 bytes and a hash of 32 make
        // 35, and 64 times that is 2240 bytes or 140 blocks, so no padding comes in.
        for (int i = 0; i < kRepeats; ++i) {
            for (const PdfText part : {password, k, u}) appendText(repeated, part);
        }
        // The first 16 bytes of the hash are the key and the next 16 the IV, so fewer than 32
        // won't do. A longer hash just leaves bytes over.
        if (k.size() < 32 || repeated.isIncomplete() ||
            !aesCbc(kEncrypt, _zvSymSettings::kZeros, k.substr(0, 16), k.substr(16), textOf(repeated), encrypted,
                    m_log))
            return false;
        unsigned int sum = 0;  // 256 is 1 modulo 3, so the bytes of a number add up to its remainder
        for (unsigned int i = 0; i < kBlockSize; ++i) sum += encrypted.byteAt(i);
        // Read before the swap, after which this buffer holds the previous hash.
        lastByte = encrypted.lastByte();
        hash.swapData(encrypted);
        // The remainder picks the next hash: 0 takes SHA-256, 1 SHA-384 and 2 SHA-512.
        replaceByHash(hash, UINT32_MAX, kHashes[sum % 3]);
    }
    // The last round may have ended with 48 or 64 bytes, of which the first 32 count.
    return hash.resize(32);
}

// Decrypted, /Perms holds the value of /P in its first four bytes and "adb" at 9 to 11. A wrong
// key gives noise instead. It is a single block, for which CBC with an IV of zeros is the same as
// no chaining.
bool _zvPdfEncrypt::KeyFinder::decryptPermsToValidateFEK() {
    DataBuffer perms;
    unsigned int at = 0, p = 0;
    if (!aesCbc(kDecrypt, _zvSymSettings::kZeros, textOf(m_fileKey), {}, textOf(m_perms), perms, m_log) ||
        perms.getSize() < 12 || textOf(perms).substr(9, 3) != "adb")
        return failWith(m_log,
                        "Decrypting /Perms with computed file encryption key did not return the expected results.");
    // The second test ties the readable /P to the encrypted one. If they differ, the key is
    // refused although the marker was right.
    if (perms.parseUint32(at, true, p) && p == m_p) return true;
    m_log.LogError("Decrypting /Perms with computed file encryption key did not return the expected results (2).");
    logRawPdfBytesQP("decryptedPermsQP", textOf(perms), kBlockSize, m_log);
    return false;
}

// ---- The handler ----

_zvPdfEncrypt::_zvPdfEncrypt() {
    m_userPassword.setSecureBuf(true);
    m_ownerPassword.setSecureBuf(true);
    m_fileKey.m_secure = true;
}

// Revision and methods keep their old values. They have no effect while both flags are false, and
// the next load reads them again.
void _zvPdfEncrypt::clear() {
    m_active = m_isEncrypted = false;
    m_encryptMetadata = true;
    m_fileKey.secureClear();
}

bool _zvPdfEncrypt::load(_zvPdf& doc, const _zvPdfDict& dict, LogBase& log) {
    clear();
    const PdfText filter = dict.getDictNameValue("/Filter");
    if (filter.empty()) return failWith(log, "No /Encrypt/Filter found.");
    logRawPdfBytesQP("encryptFilter", filter, 64, log);
    // Set before the key is looked for, so that a failure leaves the document marked as encrypted
    // and isLocked() can tell.
    m_isEncrypted = true;
    KeyFinder finder(*this, doc, dict, log);
    finder.readParameters();
    m_active = finder.findKey();
    // A key may have been computed without passing its test. It must not stay behind.
    if (!m_active) m_fileKey.secureClear();
    // True even without a right password. Callers learn about that from m_active or isLocked().
    return true;
}

// Cross-reference streams are never encrypted, since they are needed to find the /Encrypt
// dictionary in the first place. Metadata is left out only if the document says so.
bool _zvPdfEncrypt::coversStream(const _zvPdfDict& stream) const {
    if (!m_active || stream.dictKeyValueEquals("/Type", "/XRef")) return false;
    return m_encryptMetadata || !stream.dictKeyValueEquals("/Type", "/Metadata");
}

void _zvPdfEncrypt::makeObjectKey(PdfId id, Method method, DataBuffer& key) const {
    key.append(m_fileKey);
    // From revision 5 on the file key itself serves for every object.
    if (m_r > 4) return;
    key.appendUint32_le(id.objNum);
    // Drops the highest byte of the object number, as only three count. Object 0x010203 adds 03 02
    // 01, followed by two bytes of generation.
    key.shorten(1);
    key.appendUint16_le(id.genNum);
    if (method == kAes) key.appendStr("sAlT");
    replaceByHash(key, UINT32_MAX, _zvHash::idMd5);
    // The RC4 key is 5 bytes longer than the file key, up to the 16 of the digest: 5 give 10, and
    // 16 stay 16. An AES key keeps the whole digest.
    if (method == kRc4) key.resize(std::min(m_fileKey.getSize() + 5, kMd5Size));
}

bool _zvPdfEncrypt::pdfDecrypt(PdfId id, Use use, PdfText in, DataBuffer& out, LogBase& log) const {
    const Method method = m_active ? m_methods[use] : kIdentity;
    if (method == kIdentity) return appendText(out, in);
    SecretBytes key;
    makeObjectKey(id, method, key);
    if (method == kRc4) return rc4(textOf(key), in, out, log);
    // Nothing, or an IV with no blocks behind it, stands for empty content. It succeeds without
    // output.
    if (in.empty() || in.size() == kBlockSize) return true;
    if (in.size() < 2 * kBlockSize) return failWith(log, "quickDecrypt input size should be at least 32 bytes.");
    // Some writers count the line end behind a stream.
    const PdfText blocks = in.substr(kBlockSize, in.size() / kBlockSize * kBlockSize - kBlockSize);
    return aesCbc(kDecrypt, _zvSymSettings::kPkcs7, textOf(key), in, blocks, out, log);
}

bool _zvPdfEncrypt::pdfEncrypt(PdfId id, Use use, PdfText in, DataBuffer& out, LogBase& log) const {
    const Method method = m_active ? m_methods[use] : kIdentity;
    if (method == kIdentity) return appendText(out, in);
    SecretBytes key, padded;
    makeObjectKey(id, method, key);
    if (method == kRc4) return rc4(textOf(key), in, out, log);
    DataBuffer iv;
    // From 1 to 16, so that the reader can always tell how much to remove: 20 bytes get 12 more,
    // and 32 get a full block of 16.
    const unsigned int numPadding = kBlockSize - sizeOf(in) % kBlockSize;  // for no bytes, too
    // The padding is already in place, hence the scheme that adds nothing to whole blocks. The
    // fresh IV goes out ahead of them, where pdfDecrypt looks for it. If encrypting fails, out may
    // already hold the IV.
    return appendText(padded, in) && padded.appendCharN(static_cast<unsigned char>(numPadding), numPadding) &&
           ZelvaneRand::randomBytes2(kBlockSize, iv, log) && out.append(iv) &&
           aesCbc(kEncrypt, _zvSymSettings::kZeros, textOf(key), textOf(iv), textOf(padded), out, log);
}

// One pass over the token. Each string keeps its form.
template <class Treat>
bool _zvPdfEncrypt::treatStrings(PdfText token, DataBuffer& out, Treat treat, LogBase& log) const {
    // Looked for in the whole token beforehand, because /ByteRange may stand behind /Contents.
    const bool hasSignature = token.find("/ByteRange") != PdfText::npos;
    PdfScanner scanner(token);
    PdfText previous, value;
    size_t numCopied = 0;
    for (scanner.skipWs(); !scanner.atEnd(); scanner.skipWs()) {
        // Brackets are merely stepped over, so nested arrays and dictionaries need no recursion.
        if (scanner.skip("<<") || scanner.skip(">>") || scanner.skip("[") || scanner.skip("]")) continue;
        if (!scanner.parseDirectObject(value, log)) return false;
        const bool isSignature = previous == "/Contents" && hasSignature;
        previous = value;
        if (PdfScanner::kindOf(value) != PdfKind::kString || isSignature) continue;
        DataBuffer before, after;
        if (!unescapePdfString(value, before, log) || !treat(textOf(before), after)) return false;
        const PdfSyntax string = value[0] == '(' ? PdfSyntax(PdfSyntax::Literal{textOf(after)})
                                                 : PdfSyntax('<', PdfSyntax::Hex{textOf(after)}, '>');
        if (!string.isComplete()) return false;
        // Copies what lies between the last string and this one. In "<</A (x)/B 1>>" the scanner
        // stands at 8 behind a string of 3, so the first 5 characters are copied, then the new
        // string, and the tail from 8 on at the end.
        appendText(out, token.substr(numCopied, scanner.position() - value.size() - numCopied));
        appendText(out, string);
        numCopied = scanner.position();
    }
    return appendText(out, token.substr(numCopied)) && !out.isIncomplete();
}

// What is too short to be encrypted was stored in the clear.
bool _zvPdfEncrypt::decryptStrings(PdfId id, PdfText token, DataBuffer& out, LogBase& log) const {
    // Failures are expected here and answered by keeping the bytes, so they shouldn't reach the
    // caller's log.
    LogNull quiet;
    auto decrypt = [&](PdfText in, DataBuffer& to) {
        return pdfDecrypt(id, kStrings, in, to, quiet) || appendText(to, in);
    };
    return treatStrings(token, out, decrypt, log);
}

bool _zvPdfEncrypt::encryptStrings(PdfId id, PdfText token, DataBuffer& out, LogBase& log) const {
    // Unlike in decrypting, a failure ends the whole call. A string kept in the clear would sit
    // unnoticed among encrypted ones.
    auto encrypt = [&](PdfText in, DataBuffer& to) { return pdfEncrypt(id, kStrings, in, to, log); };
    return treatStrings(token, out, encrypt, log);
}

// Digests, checksums and MACs.
#include <array>

#include "codec/FileToFile.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/streams/ZipCRC.h"
#include "core/strings/names/Spelling.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvBlake2b.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/Haval2.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/HmacState.h"
#include "crypto/hash/Poly1305.h"
#include "objects/ClsBinData.h"
#include "pki/crypt/ClsCrypt2Ends.h"

// Computes digests, CRCs and MACs of bytes, text and files. The one-shot methods for bytes and
// text hand hashBytes, hmacBytes or macBytes to run, which turns the argument into bytes and
// delivers the result raw or encoded. Hashing in pieces keeps its state in m_digests between
// calls: a Begin call drops what was there, More calls add to it and a Final call takes the
// digest. Files are read through a source, with progress reported to the caller's event. The CRC
// methods stand apart: they go by the name they are given and use none of the hash settings.
RunningDigests::Choice ClsCrypt2::digestChoice() const {
    // KeyLength serves as the digest length of HAVAL in bits, and the symmetric secret key as the
    // key of BLAKE2b. Changing either for a cipher changes these digests too.
    return {m_hashAlgorithm, m_havalRounds, get_KeyLength(), m_symSettings.m_secretKey};
}

bool ClsCrypt2::hashBytes(const DataBuffer& in, DataBuffer& out) {
    const RunningDigests::Choice choice = digestChoice();
    if (!CryptDefs::isHash(choice.hashId, m_log)) return false;
    if (choice.hashId == _zvHash::idGost) return failWith(m_log, "The GOST hash algorithm is not supported.");
    // These two need more than the id that doHash takes: rounds and length, or a key. The local
    // object leaves m_digests alone, so a one-shot hash may come between HashBeginBytes and
    // HashFinal.
    if (choice.hashId == _zvHash::idHaval || choice.isBlake2b()) {
        RunningDigests once;
        return once.add(choice, in, m_log) && once.finish(choice, out, m_log);
    }
    return _zvHash::doHash(in.getData2(), in.getSize(), choice.hashId, out) ||
           failWith(m_log, "The data has to be whole digests of 32 bytes.");
}

// From tells whether the argument is bytes or text to be put into Charset, To whether the digest
// goes out raw or in EncodingMode. If hashing fails, deliver empties the output.
bool ClsCrypt2::HashBytes(const DataBuffer& data, DataBuffer& out) {
    return run("HashBytes", &ClsCrypt2::hashBytes, From::bytes(data), To::bytes(out));
}

bool ClsCrypt2::HashBytesENC(const DataBuffer& data, XString& out) {
    return run("HashBytesENC", &ClsCrypt2::hashBytes, From::bytes(data), To::encoded(out));
}

bool ClsCrypt2::HashString(const XString& text, DataBuffer& out) {
    return run("HashString", &ClsCrypt2::hashBytes, From::text(text), To::bytes(out));
}

bool ClsCrypt2::HashStringENC(const XString& text, XString& out) {
    return run("HashStringENC", &ClsCrypt2::hashBytes, From::text(text), To::encoded(out));
}

bool ClsCrypt2::HashBdENC(const ClsBinData& data, XString& out) {
    return run("HashBdENC", &ClsCrypt2::hashBytes, From::bytes(data.m_data), To::encoded(out));
}

// ---- In pieces ----

bool ClsCrypt2::hashPiece(const char* method, bool begin, const From& from) {
    MethodCall call(*this, method);
    // Comes before the argument is read, so that a text that can't be converted still ends the old
    // hash.
    if (begin) m_digests.discard(digestChoice());
    DataBuffer converted;
    // Null means that the text can't be converted. Then nothing is added, and the pieces hashed so
    // far stand.
    const DataBuffer* data = read(from, converted);
    return call.ends(data && m_digests.add(digestChoice(), *data, m_log));
}

bool ClsCrypt2::hashFinal(const char* method, const To& to) {
    MethodCall call(*this, method);
    DataBuffer digest;
    // The digest is finished before deliver runs, which then fills the output or, on failure,
    // empties it.
    return call.ends(deliver(m_digests.finish(digestChoice(), digest, m_log), digest, to));
}

bool ClsCrypt2::HashBeginBytes(const DataBuffer& data) { return hashPiece("HashBeginBytes", true, From::bytes(data)); }
bool ClsCrypt2::HashBeginString(const XString& text) { return hashPiece("HashBeginString", true, From::text(text)); }
bool ClsCrypt2::HashMoreBytes(const DataBuffer& data) { return hashPiece("HashMoreBytes", false, From::bytes(data)); }
bool ClsCrypt2::HashMoreString(const XString& text) { return hashPiece("HashMoreString", false, From::text(text)); }
bool ClsCrypt2::HashFinal(DataBuffer& out) { return hashFinal("HashFinal", To::bytes(out)); }
bool ClsCrypt2::HashFinalENC(XString& out) { return hashFinal("HashFinalENC", To::encoded(out)); }

// ---- Files ----

static bool hashSource(_zvDataSource& source, const RunningDigests::Choice& choice, DataBuffer& out,
                       ProgressMonitor* monitor, LogBase& log) {
    if (!CryptDefs::isHash(choice.hashId, log)) return false;
    _zvHash::logHashName(choice.hashId, log);
    if (choice.isBlake2b()) {
        _zvBlake2b blake2b;
        const DataBuffer& key = choice.blake2bKey;
        if (!blake2b.initialize(_zvHash::hashLen(choice.hashId), key.getData2(), key.getSize()))
            return failWith(log, "The key of BLAKE2b has at most 64 bytes.");
        return blake2b.updateFrom(source, monitor, log) && blake2b.final_db(out);
    }
    // HAVAL can't go this way, because its id says nothing of rounds and length.
    if (choice.hashId != _zvHash::idHaval)
        return _zvHash::hashDataSource(source, choice.hashId, nullptr, out, monitor, log);
    const HashAlgorithm& haval = Haval2::algorithm(choice.havalRounds, choice.havalBits);
    Digest digest;
    // Just the first digestSize bytes are the result: 20 of them for a HAVAL of 160 bits.
    return digestOfWholeSource(haval, source, monitor, log, nullptr, digest) && out.append(digest, haval.digestSize);
}

bool ClsCrypt2::hashFile(const char* method, const XString& path, const To& to, ProgressEvent* event) {
    MethodCall call(*this, method);
    m_log.LogDataX("filePath", path);
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    FileToFile file;
    DataBuffer digest;
    // The source has to be open before hashSource reads it. If either step fails, deliver gets
    // false and empties the output.
    const bool ok = file.openSource(path.getUtf8(), monitor.getPm(), m_log) &&
                    hashSource(file.m_source, digestChoice(), digest, monitor.getPm(), m_log);
    if (ok) monitor.consumeRemaining(m_log);
    return call.ends(deliver(ok, digest, to));
}

bool ClsCrypt2::HashFile(const XString& path, DataBuffer& out, ProgressEvent* event) {
    return hashFile("HashFile", path, To::bytes(out), event);
}

bool ClsCrypt2::HashFileENC(const XString& path, XString& out, ProgressEvent* event) {
    return hashFile("HashFileENC", path, To::encoded(out), event);
}

// ---- CRCs ----

static constexpr std::array<unsigned char, 256> kCrc8Table = [] {
    // Entry n is the CRC of the single byte n, most significant bit first. For 1, seven shifts
    // give 0x80, the eighth gives 0x100 ^ 0x07 = 0x107, and the cast keeps 0x07.
    constexpr unsigned int kPolynomial = 0x07;
    std::array<unsigned char, 256> table{};
    for (unsigned int byte = 0; byte < table.size(); ++byte) {
        unsigned int crc = byte;
        // Bits shifted past the eighth may stay: the test looks at 0x80 alone, and the cast drops
        // them at the end.
        for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc & 0x80 ? kPolynomial : 0);
        table[byte] = static_cast<unsigned char>(crc);
    }
    return table;
}();

namespace {

// The number is the width in bits. Crc doesn't look at it, so an entry with another width would be
// accepted here and still be computed as CRC-32.
constexpr Spelling::Word kCrcs[] = {{"crc32", 32}, {"crc32b", 32},         {"crc", 32},        {"", 32},
                                    {"crc8", 8},   {"crc32/iso-hdlc", 32}, {"crc32-ieee", 32}, {"ieee", 32},
                                    {"zip", 32},   {"pkzip", 32},          {"gzip", 32},       {"png", 32}};

bool isCrc(const XString& name, LogBase& log) {
    return Spelling(name.getUtf8()).find(kCrcs, 0) ||
           failWith(log, "There is no such CRC. Taken are \"crc8\" and \"crc32\".");
}

// CRC-8 by its name, else the CRC-32 of ZIP.
class Crc {
  public:
    // An unknown name makes a CRC-32 here, so the result counts only if isCrc has accepted the
    // name.
    explicit Crc(const XString& name) : m_isCrc8(Spelling(name.getUtf8()).is("crc8")) {}

    void add(const unsigned char* data, unsigned int n) {
        if (!m_isCrc8) return m_crc32.moreData(data, n);
        // The register is as wide as a byte, so the table entry replaces it whole. The bytes 01 02
        // give kCrc8Table[0 ^ 1] = 0x07, then kCrc8Table[0x07 ^ 0x02] = 0x1B. As the register
        // outlives the call, data may come in pieces of any size.
        for (unsigned int i = 0; i < n; ++i) m_crc8 = kCrc8Table[m_crc8 ^ data[i]];
    }
    unsigned int value() const { return m_isCrc8 ? m_crc8 : m_crc32.endStream(); }

  private:
    const bool m_isCrc8;
    unsigned char m_crc8 = 0;
    ZipCRC m_crc32;
};

}  // namespace

unsigned int ClsCrypt2::CrcBytes(const XString& crcAlg, const DataBuffer& data) {
    MethodCall call(*this, "CrcBytes");
    if (m_log.m_verboseLogging) m_log.LogDataUint32("numBytes", data.getSize());
    // The 0 returned here is no proof of failure, since a CRC can be 0 as well: the CRC-8 of no
    // bytes is. The outcome given to call tells them apart.
    if (!isCrc(crcAlg, m_log)) return call.ends(0);
    Crc crc(crcAlg);
    crc.add(data.getData2(), data.getSize());
    // Recorded apart from the return, because passing the CRC through ends would reduce it to true
    // or false.
    call.ends(true);
    return crc.value();
}

unsigned int ClsCrypt2::CrcFile(const XString& crcAlg, const XString& path, ProgressEvent* event, bool* succeeded) {
    MethodCall call(*this, "CrcFile");
    constexpr unsigned int kReadSize = 65536;
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    FileToFile file;
    DataBuffer buffer;
    Crc crc(crcAlg);
    // The name is checked first, so an unknown one fails before the file is opened.
    bool ok = isCrc(crcAlg, m_log) && file.openSource(path.getUtf8(), monitor.getPm(), m_log) &&
              buffer.ensureBuffer(kReadSize);
    while (ok && !file.m_source.endOfStream()) {
        unsigned int got = 0;
        ok = file.m_source.readSourcePM(reinterpret_cast<char*>(buffer.getData2()), kReadSize, got, monitor.getPm(),
                                        m_log);
        // If the read failed, what is added here doesn't matter: ok is false, the loop stops and 0
        // is returned.
        crc.add(buffer.getData2(), got);
    }
    if (ok) monitor.consumeRemaining(m_log);
    // The pointer may be null. It lets the caller tell a CRC of 0 from a failure.
    if (succeeded) *succeeded = ok;
    return call.ends(ok) ? crc.value() : 0;
}

// ---- MACs ----

bool ClsCrypt2::setMacKeyBytes(const char* method, const DataBuffer& key) {
    MethodCall call(*this, method);
    // Raw bytes have no encoding to violate. A mark left by an earlier setMacKeyEncoded has to go,
    // or checkSettings would refuse this key too.
    m_settingsInNoEncoding &= ~kMacKey;
    // The new key is appended, so the old one has to be gone first.
    m_macKey.secureClear();
    return call.ends(m_macKey.append(secret(key)));
}

bool ClsCrypt2::setMacKeyString(const char* method, const XString& key) {
    MethodCall call(*this, method);
    m_settingsInNoEncoding &= ~kMacKey;
    // The characters become bytes now, by the present Charset. Changing Charset later doesn't
    // change the key.
    return call.ends(passwordBytes(key, m_charset, m_macKey));
}

bool ClsCrypt2::setMacKeyEncoded(const char* method, const XString& encoded, const XString& encoding) {
    MethodCall call(*this, method);
    m_macKey.secureClear();
    // readSetting sets or clears the kMacKey mark itself. After a failure m_macKey may hold what a
    // lenient decoding gave, but the mark keeps hmacBytes and macBytes from using it.
    return call.ends(readSetting(kMacKey, secret(encoded), encoding, m_macKey));
}

bool ClsCrypt2::hmacBytes(const DataBuffer& in, DataBuffer& out) {
    if (m_log.m_verboseLogging) {
        _zvHash::logHashName(m_hashAlgorithm, m_log);
        m_log.LogDataUint32("hmacKeySize", m_macKey.getSize());
        m_log.LogDataUint32("numBytesToHash", in.getSize());
    }
    // Checked here although macBytes has done so, because the Hmac methods come here directly.
    if (!checkSettings(kMacKey) || !CryptDefs::isHash(m_hashAlgorithm, m_log)) return false;
    if (m_hashAlgorithm != _zvHash::idHaval)
        return Hmac::doHMAC(in.getData2(), in.getSize(), m_macKey.getData2(), m_macKey.getSize(), m_hashAlgorithm, out,
                            m_log);
    // doHMAC takes just the hash id, so HAVAL gets its rounds and length here and runs through
    // HmacState.
    const HashAlgorithm& haval = Haval2::algorithm(m_havalRounds, get_KeyLength());
    HmacState state(haval, m_macKey.getData2(), m_macKey.getSize());
    Digest mac;
    state.add(in.getData2(), in.getSize());
    state.finish(mac);
    return out.append(mac, haval.digestSize);
}

bool ClsCrypt2::macBytes(const DataBuffer& in, DataBuffer& out) {
    constexpr int kPoly1305 = 2, kUmac = 3;
    if (!CryptDefs::isMac(m_macAlgorithm, m_hashAlgorithm, m_log) || !checkSettings(kMacKey)) return false;
    if (m_macAlgorithm == kUmac) return failWith(m_log, "UMAC is not supported.");
    // Whatever else isMac has let through is computed as an HMAC with the current hash algorithm.
    if (m_macAlgorithm != kPoly1305) return hmacBytes(in, out);
    // zv_poly1305 gets the key without its length, so a shorter one would be read past its end.
    if (m_macKey.getSize() != Poly1305::kKeySize)
        return failWith(m_log, "Poly1305 mac key must be 32 bytes (256 bits)");
    unsigned char tag[Poly1305::kTagSize];
    zv_poly1305(m_macKey.getData2(), in.getDataSafe4(), in.getSize(), tag);
    return out.append(tag, sizeof tag);
}

// The Hmac methods ignore m_macAlgorithm. The Mac methods go through macBytes, which chooses by
// it.
bool ClsCrypt2::HmacBytes(const DataBuffer& data, DataBuffer& out) {
    return run("HmacBytes", &ClsCrypt2::hmacBytes, From::bytes(data), To::bytes(out));
}

bool ClsCrypt2::HmacBytesENC(const DataBuffer& data, XString& out) {
    return run("HmacBytesENC", &ClsCrypt2::hmacBytes, From::bytes(data), To::encoded(out));
}

bool ClsCrypt2::HmacString(const XString& text, DataBuffer& out) {
    return run("HmacString", &ClsCrypt2::hmacBytes, From::text(text), To::bytes(out));
}

bool ClsCrypt2::HmacStringENC(const XString& text, XString& out) {
    return run("HmacStringENC", &ClsCrypt2::hmacBytes, From::text(text), To::encoded(out));
}

bool ClsCrypt2::MacBytes(const DataBuffer& data, DataBuffer& out) {
    return run("MacBytes", &ClsCrypt2::macBytes, From::bytes(data), To::bytes(out));
}

bool ClsCrypt2::MacBytesENC(const DataBuffer& data, XString& out) {
    return run("MacBytesENC", &ClsCrypt2::macBytes, From::bytes(data), To::encoded(out));
}

bool ClsCrypt2::MacBdENC(const ClsBinData& data, XString& out) {
    return run("MacBdENC", &ClsCrypt2::macBytes, From::bytes(data.m_data), To::encoded(out));
}

bool ClsCrypt2::MacString(const XString& text, DataBuffer& out) {
    return run("MacString", &ClsCrypt2::macBytes, From::text(text), To::bytes(out));
}

bool ClsCrypt2::MacStringENC(const XString& text, XString& out) {
    return run("MacStringENC", &ClsCrypt2::macBytes, From::text(text), To::encoded(out));
}

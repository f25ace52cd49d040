/*
 * Draws random bytes from a Fortuna generator owned by the object and turns them into encoded
 * text, integers, passwords and sortable ids. getPrng_careful makes and seeds the generator on
 * first use, and genRandom gets it ready before the first draw; numbers and texts all take their
 * bytes from genRandom. GetEntropy passes the generator by and reads the system's entropy, while
 * AddEntropy and ImportEntropy feed the generator. FirebasePushId also keeps state shared by the
 * whole process, under a lock of its own.
 */
#include "pki/keys/ClsPrng.h"

#include <algorithm>
#include <iterator>
#include <new>

#include "core/base/Lasting.h"
#include "core/base/MethodCall.h"
#include "core/base/ProcessLock.h"
#include "core/platform/Psdk.h"
#include "crypto/ByteOrder.h"
#include "crypto/random/_zvEntropy.h"
#include "crypto/random/_zvPrngFortuna.h"
#include "objects/ClsBinData.h"

ClsPrng::~ClsPrng() { ZelvaneObject::deleteObject(m_generator); }

// Gives null instead of throwing when memory runs out.
ClsPrng* ClsPrng::createNewCls() { return new (std::nothrow) ClsPrng; }

void ClsPrng::get_PrngName(XString& out) const { out.setFromUtf8("fortuna"); }

// All or nothing: m_generator is set only after the generator has started and taken 32 bytes of
// system entropy. A failed attempt is deleted and null returned, and the next call tries again.
// The pointer stays owned by this object.
_zvPrng* ClsPrng::getPrng_careful(LogBase& log) {
    // genRandom and addEntropy already hold this lock when they call, so it must be one that the
    // same thread can take twice.
    CritSecExitor lock(this);
    if (m_generator) return m_generator;
    constexpr int kSeedSize = 32;
    _zvPrng* generator = _zvPrngFortuna::createNewObject();
    SecretBytes seed;
    if (generator && generator->prng_start(log) && getEntropy(kSeedSize, seed, log) &&
        generator->prng_addEntropy(seed.getData2(), seed.getSize(), log))
        m_generator = generator;
    else
        ZelvaneObject::deleteObject(generator);
    return m_generator;
}

// ---- Bytes ----

bool ClsPrng::genRandom(int numBytes, DataBuffer& out, LogBase& log) {
    // Held over the whole draw, so that two threads can't both run the first-use steps or read at
    // the same time.
    CritSecExitor lock(this);
    // Zero bytes succeed at once, without making a generator; a negative number fails.
    if (numBytes <= 0) return numBytes == 0 || failWith(log, "Invalid number of bytes");
    if (!getPrng_careful(log)) return false;
    // The first seeds it from the system's entropy, the second also from the application's.
    if (!m_hasDrawn && !(m_generator->prng_ready(log) && m_generator->prng_ready(log))) return false;
    // Reached only when both steps above worked, so a failed start is tried again at the next
    // draw.
    m_hasDrawn = true;
    return m_generator->prng_read(static_cast<unsigned int>(numBytes), out, log);
}

bool ClsPrng::GenRandom(int numBytes, const XString& encoding, XString& out) {
    MethodCall call(*this, "GenRandom");
    if (m_log.m_verboseLogging) m_log.LogDataX("encoding", encoding);
    // Emptied before the draw, so that a failed call can't pass off an earlier text as a new one.
    StringBuffer& text = emptiedSecret(out);
    SecretBytes bytes;
    return call.ends(genRandom(numBytes, bytes, m_log) && bytes.encodeDB(encoding.getUtf8(), text, m_log));
}

bool ClsPrng::GenRandomBytes(int numBytes, DataBuffer& out) {
    MethodCall call(*this, "GenRandomBytes");
    // genRandom appends, so old content would otherwise stay in front. GenRandomBd leaves this out
    // on purpose of appending.
    out.clear();
    return call.ends(genRandom(numBytes, out, m_log));
}

bool ClsPrng::GenRandomBd(int numBytes, ClsBinData& out) {
    MethodCall call(*this, "GenRandomBd");
    return call.ends(genRandom(numBytes, out.m_data, m_log));
}

// ---- Entropy ----

bool ClsPrng::getEntropy(int numBytes, DataBuffer& out, LogBase& log) {
    if (log.m_verboseLogging) log.LogDataLong("numBytes", numBytes);
    if (numBytes <= 0) return numBytes == 0 || failWith(log, "Invalid number of bytes");
    // Room is taken behind the present content, and the size grows only once the bytes are there.
    // With 10 bytes in out and 32 asked for, they go to offset 10 and the size becomes 42; on
    // failure it stays 10.
    unsigned char* room = out.getAppendPtr(static_cast<unsigned int>(numBytes));
    if (!room) {
        log.LogDataLong("numBytes", numBytes);
        return failWith(log, "Memory alloc failure.");
    }
    if (!_zvEntropy::getEntropy(numBytes, room, log)) return false;
    out.addToSize(static_cast<unsigned int>(numBytes));
    return true;
}

bool ClsPrng::GetEntropy(int numBytes, const XString& encoding, XString& out) {
    MethodCall call(*this, "GetEntropy");
    if (m_log.m_verboseLogging) m_log.LogDataX("encoding", encoding);
    StringBuffer& text = emptiedSecret(out);
    SecretBytes bytes;
    return call.ends(getEntropy(numBytes, bytes, m_log) && bytes.encodeDB(encoding.getUtf8(), text, m_log));
}

bool ClsPrng::GetEntropyBytes(int numBytes, DataBuffer& out) {
    MethodCall call(*this, "GetEntropyBytes");
    // Marked before the bytes arrive, as the buffer is the caller's and may not be secure yet.
    out.m_secure = true;
    return call.ends(getEntropy(numBytes, out, m_log));
}

bool ClsPrng::addEntropy(const DataBuffer& bytes, LogBase& log) {
    CritSecExitor lock(this);
    // Making the generator seeds it from the system, so the caller's bytes are added to that seed
    // and don't replace it.
    if (!getPrng_careful(log)) return false;
    if (log.m_verboseLogging) log.LogDataUint32("numEntropyBytes", bytes.getSize());
    if (bytes.empty()) return failWith(log, "There are no bytes of entropy.");
    return m_generator->prng_addEntropy(bytes.getData2(), bytes.getSize(), log);
}

bool ClsPrng::AddEntropy(const XString& encoded, const XString& encoding) {
    MethodCall call(*this, "AddEntropy");
    if (m_log.m_verboseLogging) m_log.LogDataX("encoding", encoding);
    SecretBytes bytes;
    // Text that doesn't decode stops here, before the generator is made or changed.
    return call.ends(bytes.appendEncoded(secret(encoded).getAnsi(), encoding.getUtf8(), m_log) &&
                     addEntropy(bytes, m_log));
}

bool ClsPrng::AddEntropyBytes(const DataBuffer& bytes) {
    MethodCall call(*this, "AddEntropyBytes");
    return call.ends(addEntropy(bytes, m_log));
}

bool ClsPrng::ExportEntropy(XString& out) {
    MethodCall call(*this, "ExportEntropyPools");
    StringBuffer& text = emptiedSecret(out);
    return call.ends(getPrng_careful(m_log) && m_generator->prng_exportEntropy(text, m_log));
}

bool ClsPrng::ImportEntropy(const XString& text) {
    MethodCall call(*this, "ImportEntropyPools");
    // As with addEntropy, the generator is seeded before the import, even in a new object.
    return call.ends(getPrng_careful(m_log) && m_generator->prng_importEntropy(secret(text).getUtf8Sb(), m_log));
}

// ---- Numbers ----

bool ClsPrng::randomIntegers(int count, int low, int high, int* out, LogBase& log) {
    CritSecExitor lock(this);
    if (!out) return false;
    if (low > high) std::swap(low, high);
    // Taken in 64 bits because the distance may not fit an int: from -2147483648 to 2147483647 it
    // is 4294967295.
    const auto span = static_cast<uint64_t>(int64_t{high} - low);
    SecretBytes bytes;
    for (int i = 0; i < count; ++i) {
        // genRandom appends while loadBe32 reads from the start, so without this every number
        // would repeat the first.
        bytes.clear();
        if (span && !genRandom(4, bytes, log)) return false;
        // Scales four bytes to the range. For 1 to 6 span is 5, and a draw of 2147483648 gives 6 *
        // 2147483648 / 4294967295 = 3, so the result is 4. The largest draw gives 6, which
        // std::min brings back to 5. Even the widest span keeps the product within 64 bits.
        const uint64_t offset = span ? (span + 1) * loadBe32(bytes.getData2()) / UINT32_MAX : 0;
        out[i] = static_cast<int>(low + static_cast<int64_t>(std::min(offset, span)));
    }
    return true;
}

int ClsPrng::RandomInt(int low, int high) {
    MethodCall call(*this, "RandomInt");
    int value = low;
    // Equal bounds need no draw and give low.
    return low == high || call.ends(randomIntegers(1, low, high, &value, m_log)) ? value : -1;
}

// ---- Texts ----

static constexpr char kDigits[] = "0123456789", kLowercase[] = "abcdefghijklmnopqrstuvwxyz",
                      kUppercase[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";

// The ASCII characters that a text may have.
class ClsPrng::Alphabet {
  public:
    // Later calls override earlier ones, so exclusions must come last. Bytes above 7F are skipped,
    // which keeps parts of UTF-8 characters out.
    void allow(const char* characters, bool allowed = true) {
        for (const char* p = characters; *p; ++p) {
            if (!(*p & 0x80)) m_has[static_cast<unsigned char>(*p)] = allowed;
        }
    }
    bool has(unsigned char byte) const { return m_has[byte]; }
    // False for an empty string, which is why areMet checks for an empty mustHaveOneOf first.
    bool hasAnyOf(const char* characters) const {
        return std::any_of(characters, characters + strlen(characters), [this](unsigned char c) { return has(c); });
    }
    bool isEmpty() const { return std::find(std::begin(m_has), std::end(m_has), true) == std::end(m_has); }

  private:
    // One entry for each byte value, so a drawn byte is an index without a range check.
    bool m_has[256] = {};
};

// The same rules are put to an alphabet, to see whether they can be met, and to a finished text,
// to see whether they are. mustHaveOneOf is a borrowed pointer: it must not be null and must
// outlive the rules.
struct ClsPrng::PasswordRules {
    bool mustHaveDigit, upperAndLowercase;
    const char* mustHaveOneOf;

    // hasAnyOf tells whether one of some characters is there.
    template <typename Test>
    bool areMet(Test hasAnyOf) const {
        return (!mustHaveDigit || hasAnyOf(kDigits)) &&
               (!upperAndLowercase || (hasAnyOf(kLowercase) && hasAnyOf(kUppercase))) &&
               (!*mustHaveOneOf || hasAnyOf(mustHaveOneOf));
    }
    bool areMetBy(const StringBuffer& text) const {
        return areMet([&text](const char* characters) { return text.containsAnyOf(characters); });
    }
};

// Appends. Bytes outside the alphabet are dropped, so that every character is as likely.
bool ClsPrng::randomString(int length, const Alphabet& alphabet, StringBuffer& out, LogBase& log) {
    constexpr int kLargestDraw = 128;
    // With nothing to choose from, the loop below would drop every byte and never end.
    if (length && alphabet.isEmpty()) return failWith(log, "There are no characters to choose from.");
    SecretBytes bytes;
    for (int missing = length; missing;) {
        bytes.clear();
        // Draws by the full length, not by what is missing, since many bytes are dropped. With
        // letters and digits 62 of 256 values count, so 128 bytes give about 31 characters.
        if (!genRandom(std::min(length, kLargestDraw), bytes, log)) return false;
        for (unsigned int i = 0; missing && i < bytes.getSize(); ++i) {
            if (!alphabet.has(bytes.byteAt(i))) continue;
            if (!out.appendUChar(bytes.byteAt(i))) return false;
            --missing;
        }
    }
    return true;
}

bool ClsPrng::RandomString(int length, bool digits, bool lowercase, bool uppercase, XString& out) {
    constexpr int kLongest = 10000000;
    MethodCall call(*this, "RandomString");
    StringBuffer& text = emptiedSecret(out);
    if (length < 0 || length > kLongest) {
        m_log.LogDataLong("invalidLength", length);
        return failWith(m_log, "A text has up to 10,000,000 characters.");
    }
    Alphabet alphabet;
    alphabet.allow(kDigits, digits);
    alphabet.allow(kLowercase, lowercase);
    alphabet.allow(kUppercase, uppercase);
    return call.ends(randomString(length, alphabet, text, m_log));
}

// Appends eight characters, which meet the rules by themselves unless luck is very bad.
bool ClsPrng::r8pass(const PasswordRules& rules, const Alphabet& alphabet, StringBuffer& out, LogBase& log) {
    constexpr int kPieceSize = 8, kMostAttempts = 5000;
    StringBuffer piece;
    piece.setSecureBuf(true);
    for (int i = 0; i < kMostAttempts; ++i) {
        piece.secureClear();
        if (!randomString(kPieceSize, alphabet, piece, log)) return false;
        // If no attempt succeeds, the last piece is appended all the same; randomPassword checks
        // the whole text again.
        if (rules.areMetBy(piece)) break;
    }
    return out.append(piece);
}

// Joins pieces of eight and cuts them to length: for 10 characters two pieces make 16, and the
// first, whole one normally meets the rules already. For 6 or 7 the cut may take away the
// character a rule needs, hence the new check and the further attempts.
bool ClsPrng::randomPassword(unsigned int length, const PasswordRules& rules, const Alphabet& alphabet,
                             StringBuffer& out, LogBase& log) {
    constexpr int kMostAttempts = 100;
    // Rules that the alphabet can't meet, such as a digit when all digits are excluded, fail
    // without a single draw.
    const bool isPossible = rules.areMet([&alphabet](const char* characters) { return alphabet.hasAnyOf(characters); });
    for (int i = 0; isPossible && i < kMostAttempts; ++i) {
        out.secureClear();
        while (out.getSize() < length) {
            if (!r8pass(rules, alphabet, out, log)) return false;
        }
        out.chopAt(length);
        if (rules.areMetBy(out)) return true;
    }
    return failWith(log, "No password meets the rules.");
}

bool ClsPrng::RandomPassword(int length, bool mustHaveDigit, bool upperAndLowercase, const XString& mustHaveOneOf,
                             const XString& excludeChars, XString& out) {
    constexpr int kShortest = 6, kLongest = 512;
    MethodCall call(*this, "RandomPassword");
    StringBuffer& text = emptiedSecret(out);
    if (length < kShortest || length > kLongest) {
        m_log.LogError("password length must be a minimum of 6 chars and no more than 512 chars.");
        m_log.LogDataLong("invalidLength", length);
        return false;
    }
    const PasswordRules rules{mustHaveDigit, upperAndLowercase, mustHaveOneOf.getUtf8()};
    Alphabet alphabet;
    // The plus signs turn the arrays, which differ in size, into pointers of one type, as the list
    // needs.
    for (const char* characters : {+kDigits, +kLowercase, +kUppercase, rules.mustHaveOneOf}) alphabet.allow(characters);
    // Comes last, so an excluded character stays out even when mustHaveOneOf names it.
    alphabet.allow(excludeChars.getUtf8(), false);
    const bool ok = randomPassword(static_cast<unsigned int>(length), rules, alphabet, text, m_log);
    if (!ok) text.secureClear();
    return call.ends(ok);
}

// The time in eight digits, then twelve random ones. Within a millisecond those count up, so that ids sort as they were
// made, whichever object made them.
bool ClsPrng::FirebasePushId(XString& out) {
    // The 64 characters stand in ASCII order, so comparing ids as text compares their digits.
    static constexpr char kAlphabet[] = "-0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ_abcdefghijklmnopqrstuvwxyz";
    constexpr int kTimeDigits = 8, kRandomDigits = 12, kLastDigit = 63;
    // Shared by all objects, and so read and written only under the process lock below.
    static int64_t lastTime = -1;
    static int digits[kRandomDigits];

    MethodCall call(*this, "FirebasePushId");
    StringBuffer& id = emptiedText(out);
    const std::lock_guard<std::mutex> lock(lasting<ProcessLock, ClsPrng>());
    const int64_t now = Psdk::getCurrentTimestamp();
    if (now == lastTime) {
        // Adds one with carry from the last digit: an ending of 5, 63 becomes 6, 0.
        for (int i = kRandomDigits; i-- > 0 && ++digits[i] > kLastDigit;) digits[i] = 0;
    } else if (!randomIntegers(kRandomDigits, 0, kLastDigit, digits, m_log)) {
        return call.ends(false);
    }
    lastTime = now;
    // Six bits for each digit, the highest first. A time of 323 is 5 * 64 + 3 and gives
    // "------42".
    for (int i = kTimeDigits; i-- > 0;) id.appendChar(kAlphabet[now >> 6 * i & kLastDigit]);
    for (int digit : digits) id.appendChar(kAlphabet[digit]);
    return call.ends(true);
}

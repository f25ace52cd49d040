/*
 * Turns texts, bytes, sizes and numbers into readable name and value entries, which end up in the
 * LogData that takes two C strings. The LogBase methods ask whether the log discards its entries,
 * directly or through withholds, before they build a text, so a silent log costs little. Values
 * whose buffer is marked as secret are replaced by a fixed word before their content is read. The
 * free functions at the top and at the end build whole sentences for failed lookups and hand them
 * to failWith.
 */
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/log/SecretNames.h"
#include "core/platform/Psdk.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "crypto/hash/_zvHash.h"

// True when the value isn't wanted, or when it is a secret, of which the log tells no more than that there was one.
static bool withholds(LogBase& log, const char* name, bool isSecret) {
    // True ends the caller's work in both cases: either nothing is to be written, or the line
    // below has already written the entry in place of the value.
    if (log.isDiscarding()) return true;
    if (isSecret) log.LogData(name, "(secret)");
    return isSecret;
}

// A null name or index leaves its part out of the sentence, while an empty name shows as a pair of
// quotes. With "key", "a" and 2 it becomes: There is no key named a at index 2.
static bool failToFind(LogBase& log, const char* what, const char* name, const int* index) {
    if (log.isDiscarding()) return false;
    StringBuffer sentence;
    sentence.append2("There is no ", what);
    if (name) sentence.append2(" named ", *name ? name : "\"\"");
    if (index) {
        sentence.append(" at index ");
        sentence.append(*index);
    }
    sentence.appendChar('.');
    return failWith(log, sentence.getString());
}
bool notFound(LogBase& log, const char* what, const char* name, int index) {
    // Index 0 counts as no index here, so the sentence leaves it out. Where 0 is a real position,
    // notFoundAt reports it, as it passes the address on unconditionally.
    return failToFind(log, what, name, index ? &index : nullptr);
}
bool notFoundAt(LogBase& log, const char* what, int index) { return failToFind(log, what, nullptr, &index); }

// ---- Texts ----

void LogBase::LogDataSb(const char* name, const StringBuffer& value) {
    if (withholds(*this, name, value.getSecureBuf())) return;
    if (!value.isValidObject()) Psdk::corruptObjectFound(nullptr);
    LogData(name, value.getString());
}

void LogBase::LogDataX(const char* name, const XString& value) {
    // The validity test stands first, so that not even the secret flag is read from a damaged
    // object. Such a value leaves no entry.
    if (!value.isValidObject() || withholds(*this, name, value.getSecureX())) return;
    LogData(name, value.getUtf8());
}

void LogBase::LogDataAnsi(const char* name, const char* ansiText) {
    if (isDiscarding()) return;
    XString value;
    value.setFromAnsi(ansiText);
    LogData(name, value.getUtf8());
}

void LogBase::LogBracketed(const char* name, const char* value) {
    if (isDiscarding()) return;
    StringBuffer text;
    text.append3("[", value, "]");
    LogData(name, text.getString());
}

void LogBase::LogDataSb_copyTrim(const char* name, const StringBuffer& value) {
    if (withholds(*this, name, value.getSecureBuf())) return;
    StringBuffer text(value);
    text.trim2();
    LogData(name, text.getString());
}

void LogBase::LogDataTrimmed(const char* name, const StringBuffer& value) {
    if (!name || withholds(*this, name, value.getSecureBuf())) return;
    // Only the last character decides whether a copy is made; a text that merely begins with a
    // blank is logged as it is. The size is tested first because strchr also finds the terminating
    // zero of its list.
    if (value.getSize() && strchr("\t\n\r ", value.lastChar())) {
        LogDataSb_copyTrim(name, value);
    } else {
        LogData(name, value.getString());
    }
}

// The end of a text that is cut never splits a UTF-8 character.
static void logStart(LogBase& log, const char* name, const char* value, unsigned int n) {
    while (n && (value[n] & 0xC0) == 0x80) --n;
    // By now n has moved back to where a character begins. Of the bytes 61 C3 A9 with n = 2, A9
    // continues a character, so n drops to 1 and the entry reads "a...".
    StringBuffer text;
    text.appendN(value, n);
    text.append("...");
    log.LogData(name, text.getString());
}

void LogBase::LogDataSbN(const char* name, const StringBuffer& value, unsigned int n) {
    if (withholds(*this, name, value.getSecureBuf())) return;
    if (value.getSize() < n) {
        LogData(name, value.getString());
    } else {
        logStart(*this, name, value.getString(), n);
    }
}

void LogBase::LogStringMax(const char* name, const XString& value, unsigned int maxBytes) {
    if (withholds(*this, name, value.getSecureX())) return;
    // The limit counts UTF-8 bytes, not characters, and the dots come on top of it: with a limit
    // of 10, a value of 10 bytes is logged whole, and one of 11 becomes at most 10 bytes and
    // "...".
    if (value.getSizeUtf8() <= maxBytes) {
        LogData(name, value.getUtf8());
    } else {
        logStart(*this, name, value.getUtf8(), maxBytes);
    }
}

void LogBase::LogDataSize(const char* name, unsigned int numBytes) {
    if (isDiscarding()) return;
    StringBuffer text("(");
    text.append(numBytes);
    text.append(" bytes)");
    LogData(name, text.getString());
}

void LogBase::LogDataUrl(const char* name, const char* url) {
    if (isDiscarding()) return;
    StringBuffer text;
    // A null URL is logged as an empty one. Passwords and secret parameters are masked before the
    // text reaches the log.
    SecretNames::appendMaskedUrl(url ? url : "", text);
    LogData(name, text.getString());
}

void LogBase::LogFloat(const char* name, double value, int numDecimals) {
    if (isDiscarding()) return;
    StringBuffer text;
    zv_ftoa(value, numDecimals, text);
    LogData(name, text.getString());
}

// ---- Bytes ----

void LogBase::LogDataHex(const char* name, const void* data, unsigned int size) {
    if (isDiscarding()) return;
    // With size 0 the pointer isn't read, so it may be null.
    if (size == 0) {
        LogData(name, "(empty)");
        return;
    }
    StringBuffer text;
    text.appendHexDataNoWS(static_cast<const unsigned char*>(data), size, false);
    LogData(name, text.getString());
}

void LogBase::LogDataHexDb(const char* name, const DataBuffer& data) {
    if (!withholds(*this, name, data.m_secure)) LogDataHex(name, data.getData2(), data.getSize());
}

void LogBase::LogBinary(const char* name, const void* data, unsigned int size) {
    if (isDiscarding()) return;
    // Unlike LogDataHex, this reports missing data as an error entry, which doesn't carry the
    // name.
    if (!data || size == 0) {
        LogError("No binary data to log");
        return;
    }
    StringBuffer text;
    text.appendHexData(static_cast<const unsigned char*>(data), size);
    LogData(name, text.getString());
}

void LogBase::LogDataQP(const char* name, const char* text) {
    // The test comes before the call because the argument is a new StringBuffer, a copy that a
    // discarding log has no use for.
    if (!isDiscarding()) LogDataQP_sb(name, StringBuffer(text));
}

void LogBase::LogDataQP_sb(const char* name, const StringBuffer& text) {
    if (withholds(*this, name, text.getSecureBuf())) return;
    StringBuffer encoded;
    ContentCoding().encodeQuotedPrintable(text.getString(), text.getSize(), encoded);
    LogData(name, encoded.getString());
}

void LogBase::LogDataQP2(const char* name, const void* data, unsigned int size) {
    if (isDiscarding()) return;
    ContentCoding coding;
    // Quoted-printable normally breaks lines at 76 characters; the wider limit keeps longer
    // stretches of data in one piece. The brackets show where the data begins and ends, even when
    // blanks stand there.
    coding.setLineLength(2048);
    StringBuffer encoded("[");
    coding.encodeQuotedPrintable(data, size, encoded);
    encoded.appendChar(']');
    LogData(name, encoded.getString());
}

void LogBase::LogDataBase64(const char* name, const void* data, unsigned int size) {
    if (isDiscarding()) return;
    StringBuffer encoded;
    ContentCoding::encodeBase64_noCrLf(data, size, encoded);
    LogData(name, encoded.getString());
}

void LogBase::LogDataBase64Db(const char* name, const DataBuffer& data) {
    if (!withholds(*this, name, data.m_secure)) LogDataBase64(name, data.getData2(), data.getSize());
}

void LogBase::LogHash(const char* name, const char* hashAlg, const char* encoding, const void* data,
                      unsigned int size) {
    if (isDiscarding()) return;
    DataBuffer digest;
    StringBuffer text;
    // The digest is encoded only after the hash succeeded. When either step fails, no entry
    // appears under this name; both steps get the log to report to.
    if (_zvHash::hashByName(hashAlg, data, size, digest, *this) && digest.encodeDB(encoding, text, *this))
        LogData(name, text.getString());
}

void StringBuffer::logSbMemUsage(LogBase& log) const {
    LogContextExitor context(log, "sbMemUsage");
    log.LogDataUint32("bufSize", heapSize());
    log.LogDataUint32("dataSize", getSize());
    // This goes through LogDataSb, so a secret buffer still shows its two sizes but not its
    // content.
    log.LogDataSb("str", *this);
}

// ---- Names that mean nothing ----

bool failWithName(LogBase& log, const char* name, const char* kind, const char* taken) {
    constexpr unsigned int kMostLetters = 60;
    StringBuffer sentence("\"");
    sentence.append(name);
    // The name is cut before the rest is added, so the explanation itself is never shortened. The
    // opening quote counts, which leaves 59 bytes for the name.
    if (sentence.getSize() > kMostLetters) sentence.chopAt(kMostLetters);
    sentence.append3("\" names no ", kind, " that is known here.");
    if (taken) sentence.append3(" Taken are ", taken, ".");
    return failWith(log, sentence.getString());
}

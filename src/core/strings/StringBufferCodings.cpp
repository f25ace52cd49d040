#include "core/codings/BinaryEncoding.h"
#include "core/codings/ContentCoding.h"
#include "core/strings/StringBuffer.h"

bool StringBuffer::appendBase64(const unsigned char* p, unsigned int n) {
    return ContentCoding::encodeBase64_noCrLf(p, n, *this);
}

bool StringBuffer::decode(const char* encodingName, DataBuffer& out, LogBase& log) const {
    const int encoding = binaryEncodingFromName(encodingName);
    return encoding ? textToBinary(encoding, m_text, out, log) : failWithUnknownEncoding(log);
}

bool StringBuffer::qbDecode(LogBase& log) {
    // Twice: some senders encode a value that is encoded already.
    if (containsSubstring("?B?") || containsSubstring("?b?")) ContentCoding::QB_DecodeToUtf8(*this, log);
    if (containsSubstring("?Q?") || containsSubstring("?q?")) ContentCoding::QB_DecodeToUtf8(*this, log);
    return true;
}

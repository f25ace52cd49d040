// Arguments to bytes, and bytes to results.
#include "pki/crypt/ClsCrypt2Ends.h"

#include <cstring>

#include "core/log/LogNull.h"
#include "core/text/CodePages.h"

bool ClsCrypt2::run(const char* method, Operation operation, const From& from, const To& to, ProgressEvent* event) {
    MethodCall call(*this, method);
    DataBuffer converted, result;
    const DataBuffer* in = read(from, converted);
    m_progressEvent = event;
    const bool ok = in && (this->*operation)(*in, result);
    m_progressEvent = nullptr;
    return call.ends(deliver(ok, result, to));
}

bool dropPemArmour(StringBuffer& text) {
    static constexpr const char* kLines[][2] = {{"-----BEGIN PKCS7-----", "-----END PKCS7-----"},
                                                {"-----BEGIN CMS-----", "-----END CMS-----"}};
    for (const auto& [begin, end] : kLines) {
        if (!text.containsSubstring(begin)) continue;
        text.replaceFirstOccurance(begin, "", false);
        text.chopAtSubstr(end, false);
        return true;
    }
    return false;
}

const DataBuffer* ClsCrypt2::read(const From& from, DataBuffer& converted) {
    if (from.form == From::kBytes) return from.buffer;
    if (from.form == From::kText || from.form == From::kSignedText) {
        _zvCharset charset;
        charset.copy(m_charset);
        if (from.form == From::kSignedText) charset.takeAsKnown();
        return prepInputString(charset, *from.string, converted, false, true, false, m_log) ? &converted : nullptr;
    }

    if (from.form == From::kArmoured) {
        StringBuffer text(from.string->getUtf8());
        if (dropPemArmour(text)) return read(From::encoded(XString(text.getString())), converted);
    }
    converted.m_secure = true;
    if (from.string->isEmpty() || (decodeData(*from.string, converted, m_log) && !converted.empty())) return &converted;
    m_log.LogError("Input string does not conform to EncodingMode");
    logEncodingMode(m_log);
    return nullptr;
}

bool ClsCrypt2::deliver(bool ok, DataBuffer& result, const To& to) {
    if (to.buffer) {
        if (result.m_secure) to.buffer->m_secure = true;
        if (ok) to.buffer->takeData(result);
        if (!ok && to.form == To::kBytes) to.buffer->clear();
        return ok;
    }
    if (to.form != To::kEndOfText) to.string->clear();
    if (!ok) return false;
    if (result.m_secure) to.string->setSecureX(true);
    return to.form == To::kEncoded ? encodeBinary(result, *to.string, false, m_log) : appendText(result, *to.string);
}

// Bytes that are to be written in an encoding stay whole.
void ClsCrypt2::cutAtZeroCharacter(int codePage, DataBuffer& text) {
    if (codePage > 0 && codePage <= kLastBinaryEncoding) return;
    const unsigned int unit = codeUnitSize(codePage), zero = 0;
    for (unsigned int at = 0; unit <= text.getSize() - at; at += unit) {
        if (memcmp(text.getData2() + at, &zero, unit) != 0) continue;
        text.shorten(text.getSize() - at);
        return;
    }
}

// Bytes that mean nothing at all in Charset are taken as ANSI.
bool ClsCrypt2::appendText(const DataBuffer& bytes, XString& out) {
    const unsigned int before = out.getSizeUtf8();
    if (!dbToXStringLossy_cp(m_charset.getCodePage(), bytes, out, m_log)) return false;
    if (bytes.empty() || out.getSizeUtf8() > before) return true;
    return out.appendAnsiN(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize());
}

// ---- By an encoding that an argument names ----

// Foreign characters are passed over. A text of nothing else is a failure: it would make a key or a salt empty.
bool ClsCrypt2::decodeBy(const XString& encoding, const XString& encoded, DataBuffer& out) {
    out.clear();
    if (encoded.isEmpty() || (_clsEncode(encoding).decodeBinary(encoded, out, false, m_log) && !out.empty()))
        return true;
    return failWith(m_log, "The text does not conform to the encoding.");
}

bool ClsCrypt2::encodeBy(const XString& encoding, const DataBuffer& bytes, XString& out) {
    if (bytes.m_secure) out.setSecureX(true);
    return _clsEncode(encoding).encodeBinary(bytes, out, false, m_log);
}

// Some of the members that use this can't say that they fail. So a setting that can't be read is remembered as such,
// and nothing is encrypted with it. Earlier versions took an encoding that doesn't exist for base64, and decrypting
// does still; so it does with what a text that is cut off gives.
bool ClsCrypt2::readSetting(Setting setting, const XString& encoded, const XString& encoding, DataBuffer& out) {
    m_settingsInNoEncoding &= ~setting;
    _clsEncode decoder(encoding);
    out.clear();
    if (encoded.isEmpty() ||
        (decoder.isEncodingModeKnown(m_log) && decoder.decodeExactly(encoded, out, m_log) && !out.empty()))
        return true;
    m_log.LogError("The text does not conform to the encoding.");
    m_settingsInNoEncoding |= setting;
    LogNull quiet;
    decoder.decodeBinary(encoded, out, false, quiet);
    return false;
}

bool ClsCrypt2::checkSettings(int settings) {
    return !(m_settingsInNoEncoding & settings) ||
           failWith(m_log,
                    "A key, an IV or the like was set to a text that isn't in its encoding, or in an unknown one.");
}

bool ClsCrypt2::setEncoded(const char* method, Setting setting, const XString& encoded, const XString& encoding,
                           DataBuffer& field) {
    MethodCall call(*this, method);
    if (m_log.m_verboseLogging) m_log.LogDataSize("inStr", encoded.getSizeUtf8());
    return call.ends(readSetting(setting, encoded, encoding, field));
}

bool ClsCrypt2::getEncoded(const char* method, const DataBuffer& field, const XString& encoding, XString& out) {
    MethodCall call(*this, method);
    return call.ends(encodeBy(encoding, field, out));
}

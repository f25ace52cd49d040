/*
 * Turns plain bytes into a JWE and back, with headers, additional data and keys that stay in the
 * object between calls. Encrypting runs through createJwe: key management comes first and may
 * write into the headers, then the protected header is encoded, the content encrypted and one of
 * two serializations assembled. Loading brings either serialization into one JSON object,
 * m_loaded, and takes the headers out of it; decryptJwe later reads the remaining values from
 * there by name. A load must therefore come before a decryption, while keys may be set before or
 * after it. An encryption drops the loaded token but goes on using the headers it left behind.
 */
#include "jose/ClsJwe.h"

#include <algorithm>

#include "codec/deflate/ZelvaneDeflate.h"
#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "jose/JweContent.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSettings.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "publickey/_zvPublicKey.h"

using namespace jose;

ClsJwe::ClsJwe() = default;
ClsJwe::~ClsJwe() = default;
ClsJwe* ClsJwe::createNewCls() { return new (std::nothrow) ClsJwe; }

// The longest of the three key tables sets the count. Without any key it is still 1, so that key
// management runs for index 0 and reports what is missing. Private keys don't count, as they serve
// decryption.
int ClsJwe::numRecipientsForCreating() const {
    return std::max({1, m_wrappingKeys.size(), m_publicKeys.size(), m_passwords.size()});
}

int ClsJwe::get_NumRecipients() const {
    CritSecExitor lock(this);
    // Once createJwe has dropped a loaded token, this counts keys again.
    return m_loaded ? m_numLoadedRecipients : numRecipientsForCreating();
}

// ---- Headers and additional data ----

static bool replaceByCopy(Header& header, ClsJsonObject& source, LogBase& log) {
    // The copy is complete before the old header is given up, so a failed call leaves the old one
    // in force.
    Header copy(jsonSettings::areReadable(source, {}, log) ? source.Clone() : nullptr);
    if (!copy) return false;
    header = std::move(copy);
    return true;
}

bool ClsJwe::SetProtectedHeader(ClsJsonObject& header) {
    MethodCall call(*this, "SetProtectedHeader");
    return replaceByCopy(m_protectedHeader, header, m_log);
}

bool ClsJwe::SetUnprotectedHeader(ClsJsonObject& header) {
    MethodCall call(*this, "SetUnprotectedHeader");
    return replaceByCopy(m_unprotectedHeader, header, m_log);
}

bool ClsJwe::SetRecipientHeader(int index, ClsJsonObject& header) {
    MethodCall call(*this, "SetRecipientHeader");
    Header copy;
    return checkIndex(index, m_log) && replaceByCopy(copy, header, m_log) &&
           m_recipientHeaders.set(index, std::move(copy));
}

bool ClsJwe::SetAad(const XString& text, const XString& charset) {
    MethodCall call(*this, "SetAad");
    // The former data is gone even if the conversion then fails.
    m_aad.clear();
    return text.toStringBytes(charset.getUtf8(), false, m_aad);
}

bool ClsJwe::SetAadBd(const ClsBinData& data) {
    MethodCall call(*this, "SetAadBd");
    m_aad.clear();
    return m_aad.append(data.m_data);
}

bool ClsJwe::copyJson(ClsJsonObject* from, ClsJsonObject& out) {
    if (!from) return failWith(m_log, "This object has not yet been loaded with a JWE.");
    return from->cloneJsonTo(out);
}

bool ClsJwe::GetProtectedHeader(ClsJsonObject& out) {
    MethodCall call(*this, "GetProtectedHeader");
    return copyJson(m_protectedHeader.get(), out);
}

bool ClsJwe::GetHeader(ClsJsonObject& out) {
    MethodCall call(*this, "GetHeader");
    return copyJson(m_loaded.get(), out);
}

// Looks at the recipients' own headers and not at the shared ones, so an alg that stands in the
// protected header isn't found here. The first match wins; -1 means none.
int ClsJwe::FindRecipient(const XString& name, const XString& value, bool caseSensitive) {
    MethodCall call(*this, "FindRecipient");
    int found = -1;
    StringBuffer text;
    for (int i = 0; found < 0 && i < m_recipientHeaders.size(); ++i) {
        if (!readParam(m_recipientHeaders.at(i), name.getUtf8(), text)) continue;
        if (caseSensitive ? text.equals(value.getUtf8Sb()) : text.equalsIgnoreCase(value.getUtf8Sb())) found = i;
    }
    m_log.LogDataLong("retval", found);
    return found;
}

bool ClsJwe::getRecipientHeaderParam(int index, const char* name, StringBuffer& out) const {
    if (readParam(m_recipientHeaders.at(index), name, out)) return true;
    // In the compact form, the GCM tag of the wrapped key stands in the protected header, because
    // that form has no recipient header. It belongs to recipient 0, so no other index may fall
    // back to it.
    return index == 0 && !strcmp(name, "tag") && readParam(m_protectedHeader.get(), name, out);
}

bool ClsJwe::getSharedHeaderParam(const char* name, StringBuffer& out) const {
    // The protected header wins if both have the parameter.
    return readParam(m_protectedHeader.get(), name, out) || readParam(m_unprotectedHeader.get(), name, out);
}

bool ClsJwe::getHeaderParam2(int index, const char* name, StringBuffer& out) const {
    // The recipient's own value hides a shared one, so recipients can differ in, say, p2s while
    // the rest use the shared value.
    return getRecipientHeaderParam(index, name, out) || getSharedHeaderParam(name, out);
}

bool ClsJwe::readEnc(StringBuffer& enc) {
    // The content is encrypted once for all recipients, so an enc in a recipient's header is not
    // considered.
    if (!getSharedHeaderParam("enc", enc)) return failWith(m_log, "The enc header param is missing.");
    enc.trim2();
    if (m_log.m_verboseLogging) m_log.LogDataSb("enc", enc);
    return true;
}

bool ClsJwe::isZipped() const {
    StringBuffer zip;
    getSharedHeaderParam("zip", zip);
    zip.trim2();
    // Takes each value that begins with DEF in any case, such as "deflate". Both directions ask
    // here, so they agree on when to compress; a missing zip means no.
    return zip.beginsWithIgnoreCase("DEF");
}

// The result has to be the same bytes on both sides, or the content's tag fails. A protected
// header "abc" with the additional bytes "hi" gives "abc.aGk"; without additional bytes it is just
// "abc", with no dot.
bool ClsJwe::buildAad(const StringBuffer& protectedHeader, bool withOwn, DataBuffer& out) const {
    StringBuffer own;
    if (withOwn && !m_aad.empty() && !(own.appendChar('.') && appendEncoded(m_aad, own))) return false;
    return out.append(protectedHeader) && out.append(own);
}

// ---- Keys ----

bool ClsJwe::SetWrappingKey(int index, const XString& encoded, const XString& encoding) {
    MethodCall call(*this, "SetWrappingKey");
    return checkIndex(index, m_log) && m_wrappingKeys.set(index, decodeSecret(encoded, encoding, m_log));
}

bool ClsJwe::SetPassword(int index, const XString& password) {
    MethodCall call(*this, "SetPassword");
    // The password is kept as its UTF-8 bytes up to the first zero, and derivePbes2Key hands those
    // bytes to PBKDF2.
    const char* text = secret(password).getUtf8();
    return checkIndex(index, m_log) &&
           m_passwords.set(index, copyOfSecret(text, static_cast<unsigned int>(strlen(text))));
}

bool ClsJwe::SetPublicKey(int index, const ClsPublicKey& key) {
    MethodCall call(*this, "SetPublicKey");
    return call.ends(checkIndex(index, m_log) && m_publicKeys.set(index, copyOfKey(key, m_log)));
}

bool ClsJwe::SetPrivateKey(int index, const ClsPrivateKey& key) {
    MethodCall call(*this, "SetPrivateKey");
    return call.ends(checkIndex(index, m_log) && m_privateKeys.set(index, copyOfKey(key, m_log)));
}

// ---- Encrypting ----

ClsJwe::Form ClsJwe::chooseForm() const {
    // More than one recipient fits neither of the short forms, whatever the preferences say.
    if (numRecipientsForCreating() > 1 || m_recipientHeaders.size() > 1) return Form::kGeneral;
    bool compact = m_preferCompact && !m_unprotectedHeader;
    // The compact form drops the recipient's header, so that mustn't hold what decrypting needs.
    StringBuffer own, shared;
    // An alg of A128KW in the recipient's header alone rules the compact form out; the same A128KW
    // in the protected header too leaves it possible. The GCM tag needs no check, as
    // getGcmWrappedEncryptedCEK places it by the form chosen here.
    for (const char* name : {"alg", "iv", "p2s", "p2c"}) {
        if (readParam(m_recipientHeaders.at(0), name, own) &&
            !(getSharedHeaderParam(name, shared) && own.equals(shared)))
            compact = false;
    }
    // Compact goes before flattened if both are preferred, which is the default.
    return compact ? Form::kCompact : m_preferFlattened ? Form::kFlattened : Form::kGeneral;
}

bool ClsJwe::assembleCompact(const Draft& draft, const JweContent& content, StringBuffer& out) {
    if (!out.append(draft.protectedHeader)) return false;
    // The order is fixed by the format and matches kNames in loadCompactJwe. An empty encrypted
    // key, as with dir, leaves two dots side by side.
    const DataBuffer* const parts[] = {draft.encryptedKeys.at(0), &content.iv, &content.cipherText, &content.tag};
    for (const DataBuffer* part : parts) {
        if (!out.appendChar('.') || !appendEncoded(*part, out)) return false;
    }
    return true;
}

bool ClsJwe::appendRecipient(const Draft& draft, int index, StringBuffer& out) {
    // Writes the members without braces: the flattened form has them at the top level, the general
    // one wraps them for each recipient.
    ClsJsonObject* header = m_recipientHeaders.at(index);
    return (!header || appendObjectMember("header", *header, out, m_log)) &&
           appendEncodedMember("encrypted_key", *draft.encryptedKeys.at(index), out);
}

bool ClsJwe::assembleJson(const Draft& draft, const JweContent& content, StringBuffer& out) {
    bool ok = out.appendChar('{') &&
              (!draft.protectedHeader.getSize() || appendTextMember("protected", draft.protectedHeader, out)) &&
              (!m_unprotectedHeader || appendObjectMember("unprotected", *m_unprotectedHeader, out, m_log));
    if (draft.form == Form::kFlattened) {
        ok = ok && appendRecipient(draft, 0, out);
    } else {
        ok = ok && appendMemberName("recipients", out);
        // The first recipient opens the array, so two of them give [{...},{...}]. There is at
        // least one, since numRecipientsForCreating doesn't go below 1.
        for (int i = 0; ok && i < draft.encryptedKeys.size(); ++i)
            ok = out.append(i ? ",{" : "[{") && appendRecipient(draft, i, out) && out.appendChar('}');
        ok = ok && out.appendChar(']');
    }
    return ok && (m_aad.empty() || appendEncodedMember("aad", m_aad, out)) &&
           appendEncodedMember("iv", content.iv, out) && appendEncodedMember("ciphertext", content.cipherText, out) &&
           appendEncodedMember("tag", content.tag, out) && out.appendChar('}');
}

bool ClsJwe::createJwe(const DataBuffer& plain, StringBuffer& out) {
    m_log.LogDataUint32("numContentBytes", plain.getSize());
    StringBuffer enc;
    if (!readEnc(enc)) return false;
    // Key management is about to change the headers that came with the loaded token, so the two
    // would no longer match. A missing enc returns earlier and leaves the token loaded.
    m_loaded.reset();
    m_numLoadedRecipients = 0;

    Draft draft;
    // Must be known before the keys are encrypted, because the form decides which header gets the
    // GCM tag.
    draft.form = chooseForm();
    draft.cek.m_secure = true;
    // Key management writes into the header, so it comes first.
    if (!getEncryptedCEKs(enc, draft)) return false;
    // Encoded once, then used both in the additional data and in the output. A later change to the
    // header would not reach the token.
    if (m_protectedHeader && !m_protectedHeader->emitAsBase64Url(draft.protectedHeader, m_log)) return false;

    SecretBytes packed;
    const bool zipped = isZipped();
    // Encrypted bytes hardly compress, so this comes before the encryption; decryptJwe undoes both
    // in reverse.
    if (zipped) {
        if (!ZelvaneDeflate::deflateDb(false, plain, packed, 6, nullptr, m_log))
            return failWith(m_log, "Failed to zip deflate the data.");
        m_log.LogDataUint32("numCompressedContentBytes", packed.getSize());
    }

    const bool compact = draft.form == Form::kCompact;
    if (compact && !m_aad.empty())
        m_log.LogData("warning", "AAD is ignored because the compact serialization is being used.");
    DataBuffer aad;
    JweContent content;
    if (!buildAad(draft.protectedHeader, !compact, aad) ||
        !content.encrypt(enc, draft.cek, aad, zipped ? packed : plain, m_log))
        return false;

    // The caller's builder may already hold text, which the rollback must keep.
    const unsigned int sizeBefore = out.getSize();
    // An estimate for base64, where 3 bytes become 4 characters, plus the headers and names. It is
    // done in 64 bits so that it can't wrap: 3,300,000,000 bytes would need over 4,400,000,000
    // characters, which the next line refuses.
    const uint64_t room = uint64_t{content.cipherText.getSize()} / 3 * 4 + aad.getSize() + 4096;
    if (room > UINT32_MAX || !out.expectNumBytes(static_cast<unsigned int>(room))) return false;
    if (compact ? assembleCompact(draft, content, out) : assembleJson(draft, content, out)) return true;
    out.rollback(sizeBefore);
    return false;
}

bool ClsJwe::encryptText(const XString& text, const XString& charset, XString& out) {
    SecretBytes content;
    if (text.toStringBytes(charset.getUtf8(), false, content)) return createJwe(content, out.getUtf8Sb_rw());
    m_log.LogError("Failed to convert input string to charset");
    m_log.LogDataX("charset", charset);
    return false;
}

bool ClsJwe::Encrypt(const XString& text, const XString& charset, XString& out) {
    MethodCall call(*this, "Encrypt");
    // Replaces the output, whereas EncryptSb and EncryptBd append to theirs.
    out.clear();
    return call.ends(encryptText(text, charset, out));
}

bool ClsJwe::EncryptSb(const ClsStringBuilder& text, const XString& charset, ClsStringBuilder& out) {
    MethodCall call(*this, "EncryptSb");
    return call.ends(encryptText(text.m_str, charset, out.m_str));
}

bool ClsJwe::EncryptBd(const ClsBinData& data, ClsStringBuilder& out) {
    MethodCall call(*this, "EncryptBd");
    return call.ends(createJwe(data.m_data, out.m_str.getUtf8Sb_rw()));
}

// ---- Loading ----

void ClsJwe::preloadClear() {
    // Drops what a token brings along. Keys, preferences and the remembered GCM IVs stay, so one
    // object can open many tokens with the same keys.
    m_loaded.reset();
    m_protectedHeader.reset();
    m_unprotectedHeader.reset();
    m_recipientHeaders.clear();
    m_loadedProtectedHeader.clear();
    m_aad.clear();
    m_numLoadedRecipients = 0;
}

// Gives the five parts the member names of the flattened form, so the code after it needs no case
// for compact tokens.
Header ClsJwe::loadCompactJwe(std::string_view jwe) {
    static const char* const kNames[] = {"protected", "encrypted_key", "iv", "ciphertext", "tag"};
    std::string_view parts[5];
    if (!splitAtDots(jwe, parts, 5)) {
        m_log.LogError("Invalid JWE compact serialization.");
        m_log.LogDataInt64("numParts", std::count(jwe.begin(), jwe.end(), '.') + 1);
        return Header();
    }
    Header json(ClsJsonObject::createNewCls());
    for (int i = 0; json && i < 5; ++i) {
        StringBuffer part;
        // Resetting ends the loop too, and the null tells loadJwe of the failure.
        if (!appendText(parts[i], part) || !json->appendString(kNames[i], part.getString())) json.reset();
    }
    return json;
}

bool ClsJwe::setHeadersAfterLoading() {
    // The text is kept because encoding the parsed JSON again could give other bytes, and then the
    // tag would fail.
    if (readParam(m_loaded.get(), "protected", m_loadedProtectedHeader)) {
        // Behind a dot, the additional data could hide there and still be authentic.
        if (m_loadedProtectedHeader.containsChar('.')) return failWith(m_log, "The protected header is not base64url.");
        m_protectedHeader = parseEncoded(viewOf(m_loadedProtectedHeader), m_log);
        if (!m_protectedHeader) return false;
    }
    readEncodedParam(m_loaded.get(), "aad", m_aad);
    m_unprotectedHeader = copyOfMember(*m_loaded, "unprotected");
    LogNull quiet;
    // Compact and flattened tokens have no such array: they have one recipient, whose header, if
    // there is one, stands at the top level.
    if (!m_loaded->hasMember("recipients", quiet)) {
        m_numLoadedRecipients = 1;
        m_recipientHeaders.set(0, copyOfMember(*m_loaded, "header"));
        return true;
    }
    m_numLoadedRecipients = std::max(0, m_loaded->sizeOfArray("recipients", quiet));
    // Headers beyond the highest index aren't kept, though the count still includes their
    // recipients.
    for (int i = 0; i < m_numLoadedRecipients && i <= kMaxIndex; ++i) {
        // Sets the i in the path of the next line.
        m_loaded->put_I(i);
        m_recipientHeaders.set(i, copyOfMember(*m_loaded, "recipients[i].header"));
    }
    return true;
}

bool ClsJwe::loadJwe(const StringBuffer& jwe) {
    // A failed load therefore leaves nothing loaded, not the previous token.
    preloadClear();
    const std::string_view text = trimmed(jwe);
    m_loaded = text.substr(0, 1) == "{" ? parse(text, m_log) : loadCompactJwe(text);
    if (m_loaded && setHeadersAfterLoading()) return true;
    // Some headers may already have been taken over when a later one failed.
    preloadClear();
    return false;
}

bool ClsJwe::LoadJwe(const XString& jwe) {
    MethodCall call(*this, "LoadJwe");
    return loadJwe(jwe.getUtf8Sb());
}

bool ClsJwe::LoadJweSb(const ClsStringBuilder& jwe) {
    MethodCall call(*this, "LoadJweSb");
    return loadJwe(jwe.m_str.getUtf8Sb());
}

// ---- Decrypting ----

bool ClsJwe::getLoadedBase64UrlParam(const char* name, DataBuffer& out) {
    if (readEncodedParam(m_loaded.get(), name, out)) return true;
    LogNull quiet;
    // Asked after the failure, to tell a broken value from an absent one.
    m_log.LogError(m_loaded->hasMember(name, quiet) ? "A JWE parameter is no base64url."
                                                    : "A JWE parameter is missing.");
    m_log.LogData("paramName", name);
    return false;
}

bool ClsJwe::decryptJwe(int index, DataBuffer& out) {
    StringBuffer enc;
    SecretBytes cek, otherCek;
    if (!checkIndex(index, m_log)) return false;
    if (!m_loaded) return failWith(m_log, "No JWE has been loaded.");
    if (!readEnc(enc) || !demandsNothing(m_protectedHeader.get(), m_log) ||
        !decryptContentEncryptionKey(index, enc, cek, otherCek))
        return false;

    JweContent content;
    DataBuffer aad, plain, unpacked;
    // The temporary buffers hold the same plain bytes as the output, so they take over its
    // setting.
    plain.m_secure = unpacked.m_secure = out.m_secure;
    if (!getLoadedBase64UrlParam("tag", content.tag) || !getLoadedBase64UrlParam("iv", content.iv) ||
        !getLoadedBase64UrlParam("ciphertext", content.cipherText) || !buildAad(m_loadedProtectedHeader, true, aad))
        return false;
    LogNull quiet;
    // Filled for direct key agreement when the two derivations differ. The attempt is silent, so
    // that the log speaks of the standard key, which is tried next.
    const bool isFormer = !otherCek.empty() && content.decrypt(enc, otherCek, aad, plain, quiet);
    if (!isFormer && !content.decrypt(enc, cek, aad, plain, m_log)) return false;
    if (isZipped()) {
        if (!inflateBounded(plain, unpacked, m_log)) return failWith(m_log, "Failed to zip inflate the data.");
        plain.swapData(unpacked);
    }
    // The output is first touched here, after each step has succeeded, so a failure leaves it as
    // it was. An empty output takes the buffer over instead of appending.
    if (!out.empty()) return out.append(plain);
    out.takeData(plain);
    return true;
}

bool ClsJwe::decryptText(int index, const XString& charset, XString& out) {
    SecretBytes plain;
    if (!decryptJwe(index, plain)) return false;
    // Empty content is a success and needs no conversion.
    if (plain.empty() || out.appendFromEncodingDb(plain, charset.getUtf8(), &m_log)) return true;
    m_log.LogError("Decrypted bytes did not concur with the charset.");
    m_log.LogDataX("charset", charset);
    return false;
}

bool ClsJwe::Decrypt(int index, const XString& charset, XString& out) {
    MethodCall call(*this, "Decrypt");
    // Replaces the output even if decrypting fails, unlike DecryptSb, which appends.
    out.clear();
    return call.ends(decryptText(index, charset, out));
}

bool ClsJwe::DecryptSb(int index, const XString& charset, ClsStringBuilder& out) {
    MethodCall call(*this, "DecryptSb");
    return call.ends(decryptText(index, charset, out.m_str));
}

bool ClsJwe::DecryptBd(int index, ClsBinData& out) {
    MethodCall call(*this, "DecryptBd");
    return call.ends(decryptJwe(index, out.m_data));
}

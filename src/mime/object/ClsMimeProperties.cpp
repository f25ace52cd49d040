// Properties, and questions about the entity.
#include <functional>

#include "core/time/_zvDateParser.h"
#include "crypto/CryptDefs.h"
#include "mime/header/MimeText.h"
#include "mime/object/ClsMimeCall.h"

// ---- Of the entity ----

void ClsMime::getText(Getter getter, bool inLowerCase, XString& out) {
    CritSecExitor lock(this);
    Entity entity(*this);
    // The getter returns a pointer into the entity, so it is used up here while the lock is held.
    // With no entity the property reads as empty text.
    out.setFromUtf8(entity ? getter(*entity) : "");
    // Only the caller's copy is lowered; the entity keeps the spelling it was loaded with.
    if (inLowerCase) out.toLowerCase();
}

// Shared path of the simple text setters: lock, find the entity, set, note the change. There is no
// result, so with no entity the value is dropped.
void ClsMime::putText(Setter setter, const XString& value) {
    CritSecExitor lock(this);
    Entity entity(*this);
    if (!entity) return;
    ((*entity).*setter)(value.getUtf8(), m_log);
    entity->noteChange();
}

void ClsMime::get_Boundary(XString& out) {
    // Passes false because boundaries are case-sensitive: in lower case the value would no longer
    // match the lines that separate the parts. File names and names keep their case too, while
    // tokens such as the type or the encoding are lowered.
    getText([](const MimeMessage2& entity) { return entity.m_contentType.m_boundary.getString(); }, false, out);
}

void ClsMime::put_Boundary(const XString& boundary) { putText(&MimeMessage2::setBoundary, boundary); }

void ClsMime::get_Disposition(XString& out) {
    getText([](const MimeMessage2& entity) { return entity.getDisposition(); }, true, out);
}

void ClsMime::put_Disposition(const XString& disposition) { putText(&MimeMessage2::setDisposition, disposition); }

void ClsMime::get_Encoding(XString& out) {
    getText([](const MimeMessage2& entity) { return entity.getContentEncoding(); }, true, out);
}

// Gatekeeper for SetBodyFromEncoded and put_Encoding, which both ask it before changing anything.
// Besides the five names in the message it accepts the uuencode spellings.
bool ClsMime::isBodyEncoding(const XString& name, LogBase& log) {
    StringBuffer text(name.getUtf8());
    // Trims a copy, so blanks around a name don't get it refused, but the caller goes on with the
    // name as it was given.
    text.trim2();
    return mimetext::isOneOf(text.getString(), {"", "7bit", "8bit", "binary", "base64", "quoted-printable", "uuencode",
                                                "x-uuencode", "x-uue"}) ||
           failWithName(log, name.getUtf8(), "encoding of a MIME body",
                        "\"base64\", \"quoted-printable\", \"7bit\", \"8bit\" and \"binary\"");
}

void ClsMime::put_Encoding(const XString& encoding) {
    CritSecExitor lock(this);
    // A name that isn't accepted leaves the encoding as it was; as a property has no result, only
    // the log tells. putText enters the same lock again, so the lock must allow nesting within one
    // thread.
    if (isBodyEncoding(encoding, m_log)) putText(&MimeMessage2::setContentEncoding, encoding);
}

void ClsMime::get_Filename(XString& out) {
    getText([](const MimeMessage2& entity) { return entity.getMimeFilename(); }, false, out);
}

void ClsMime::put_Filename(const XString& filename) { putText(&MimeMessage2::setFilenameUtf8, filename); }

void ClsMime::get_Name(XString& out) {
    getText([](const MimeMessage2& entity) { return entity.m_contentType.m_name.getString(); }, false, out);
}

void ClsMime::put_Name(const XString& name) { putText(&MimeMessage2::setNameUtf8, name); }

void ClsMime::get_Protocol(XString& out) {
    getText([](const MimeMessage2& entity) { return entity.m_contentType.m_protocol.getString(); }, true, out);
}

void ClsMime::put_Protocol(const XString& protocol) { putText(&MimeMessage2::setProtocol, protocol); }

void ClsMime::get_Charset(XString& out) {
    getText([](const MimeMessage2& entity) { return entity.getCharset(); }, true, out);
}

// The steps of putText written out. A change to the order there, with noteChange after the setter,
// belongs here and in put_ContentType as well.
void ClsMime::put_Charset(const XString& charset) {
    CritSecExitor lock(this);
    Entity entity(*this);
    if (!entity) return;
    entity->setCharset(charset.getUtf8(), m_log);
    entity->noteChange();
}

void ClsMime::get_ContentType(XString& out) {
    getText([](const MimeMessage2& entity) { return entity.getContentType(); }, true, out);
}

// setContentType takes a flag besides text and log, so it doesn't fit the call that putText makes.
void ClsMime::put_ContentType(const XString& type) {
    CritSecExitor lock(this);
    Entity entity(*this);
    if (!entity) return;
    entity->setContentType(type.getUtf8(), true, m_log);
    entity->noteChange();
}

void ClsMime::get_Micalg(XString& out) {
    getText([](const MimeMessage2& entity) { return entity.m_contentType.m_micalg.getString(); }, true, out);
}

// Also sets the hash used for signing, so the label and the signature can't disagree after this
// call. The name takes a detour through the stored number and is read back from there, which means
// the field gets the spelling of CryptDefs and not the caller's. The outer lock keeps another
// thread from changing the hash in between.
void ClsMime::put_Micalg(const XString& hash) {
    CritSecExitor lock(this);
    put_SigningHashAlg(hash);
    XString name;
    get_SigningHashAlg(name);
    putText(&MimeMessage2::setMicalg, name);
}

bool ClsMime::get_UseMmDescription() {
    CritSecExitor lock(this);
    Entity entity(*this);
    return entity && entity->getUseMmMessage();
}

void ClsMime::put_UseMmDescription(bool on) {
    CritSecExitor lock(this);
    // The braces are required: a declaration in a condition can't be initialised with parentheses.
    // The entity lives until the end of the if.
    if (Entity entity{*this}) entity->setUseMmMessage(on);
}

int ClsMime::get_NumHeaderFields() {
    CritSecExitor lock(this);
    Entity entity(*this);
    // Zero without an entity, so a loop over the header fields by index simply doesn't run.
    return entity ? entity->getNumHeaderFields() : 0;
}

// ---- Of the object ----

void ClsMime::get_CurrentDateTime(XString& out) const {
    // Uses no member, which is why there is neither a lock nor an entity here.
    StringBuffer text;
    _zvDateParser::generateCurrentDateRFC822(text);
    out.setFromSbUtf8(text);
}

void ClsMime::getHashName(int id, XString& out) {
    StringBuffer name;
    CryptDefs::hashAlg_intToStr(id, name);
    out.setFromSbUtf8(name);
}

// Keeps the number, not the text. What is read back later is the name CryptDefs has for that
// number, so it may differ from the caller's spelling. The other algorithm setters work the same
// way, and none of them checks the number it gets.
void ClsMime::put_SigningHashAlg(const XString& name) {
    m_signingHashAlg = CryptDefs::hashAlg_strToInt(name.getUtf8());
}

void ClsMime::put_OaepHash(const XString& name) { m_oaepHash = CryptDefs::hashAlg_strToInt(name.getUtf8()); }

void ClsMime::put_OaepMgfHash(const XString& name) { m_oaepMgfHash = CryptDefs::hashAlg_strToInt(name.getUtf8()); }

void ClsMime::get_SigningAlg(XString& out) const {
    StringBuffer name;
    CryptDefs::signingAlg_intToStr(m_signingAlg, name);
    out.setFromSbUtf8(name);
}

void ClsMime::put_SigningAlg(const XString& name) { m_signingAlg = CryptDefs::signingAlg_strToInt(name.getUtf8()); }

void ClsMime::get_Pkcs7CryptAlg(XString& out) const {
    StringBuffer name;
    CryptDefs::cmsCipher_intToStr(m_pkcs7CryptAlg, name);
    out.setFromSbUtf8(name);
}

void ClsMime::put_Pkcs7CryptAlg(const XString& name) {
    m_pkcs7CryptAlg = CryptDefs::cmsCipher_strToInt(name.getUtf8());
}

// ---- Questions ----

template <typename Question>
bool ClsMime::ask(const char* method, Question question) {
    // Every question goes through here. False means either no or that there was no entity to ask.
    // The answer isn't passed to call.ends, as other methods do with their result, since a no
    // isn't a failure.
    MethodCall call(*this, method);
    Entity entity(*this);
    // std::invoke takes both kinds of question used below: lambdas over the entity and pointers to
    // its member functions.
    return entity && std::invoke(question, *entity);
}

static auto typeIs(const char* type) {
    // Captures the pointer, not the text, so the argument has to outlive the lambda. The callers
    // pass string literals, which do.
    return [type](const MimeMessage2& entity) { return entity.hasType(type); };
}

static auto typeBeginsWith(const char* start) {
    return [start](const MimeMessage2& entity) { return entity.typeBeginsWith(start); };
}

// The slash belongs to the prefix: it makes the match end with the main type, so a longer type
// that merely starts with the same letters doesn't count.
bool ClsMime::IsApplicationData() { return ask("IsApplicationData", typeBeginsWith("application/")); }

bool ClsMime::IsAudio() { return ask("IsAudio", typeBeginsWith("audio/")); }

bool ClsMime::IsImage() { return ask("IsImage", typeBeginsWith("image/")); }

bool ClsMime::IsText() { return ask("IsText", typeBeginsWith("text/")); }

bool ClsMime::IsVideo() { return ask("IsVideo", typeBeginsWith("video/")); }

bool ClsMime::IsHtml() { return ask("IsHtml", typeIs("text/html")); }

bool ClsMime::IsPlainText() { return ask("IsPlainText", typeIs("text/plain")); }

bool ClsMime::IsAttachment() { return ask("IsAttachment", &MimeMessage2::isAttachment); }

bool ClsMime::IsMultipart() { return ask("IsMultipart", &MimeMessage2::isMultipart); }

bool ClsMime::IsMultipartAlternative() { return ask("IsMultipartAlternative", &MimeMessage2::isMultipartAlternative); }

bool ClsMime::IsMultipartMixed() { return ask("IsMultipartMixed", &MimeMessage2::isMultipartMixed); }

bool ClsMime::IsMultipartRelated() { return ask("IsMultipartRelated", &MimeMessage2::isMultipartRelated); }

bool ClsMime::IsEncrypted() { return ask("IsEncrypted", &MimeMessage2::isSmimeEncrypted); }

bool ClsMime::ContainsSignedParts() { return ask("ContainsSignedParts", &MimeMessage2::containsSignedParts); }

bool ClsMime::ContainsEncryptedParts() { return ask("ContainsEncryptedParts", &MimeMessage2::containsEncryptedParts); }

bool ClsMime::IsXml() {
    // Asks for just the two plain XML types. A type built on XML, such as image/svg+xml, isn't
    // among them.
    return ask("IsXml", [](const MimeMessage2& entity) {
        return entity.hasType("text/xml") || entity.hasType("application/xml");
    });
}

bool ClsMime::IsSigned() {
    // S/MIME signs in two ways: multipart/signed keeps the content readable next to a detached
    // signature, while signed data wraps the content in the PKCS7 object. Either counts.
    return ask("IsSigned",
               [](const MimeMessage2& entity) { return entity.isMultipartSigned() || entity.isSignedData(); });
}

/*
 * Keeps one text in an XString and gives it out as ANSI, UTF-8, UTF-16, wchar_t or in a charset
 * that the caller names. Changes reach the text through getImpl, except for wide input, which goes
 * to m_str directly and is followed by changed. The returned pointers belong to this object, and
 * the wchar_t and named charset forms have buffers of their own here. m_str may be null for lack
 * of memory: then setters do nothing and readers return null, zero or an empty result.
 */
#include "zelvane/ZvString.h"

#include <new>

#include "api/frame/TextArgs.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/ConvertText.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "core/time/ZelvaneSysTime.h"
#include "crypto/random/ZelvaneRand.h"

// Code page of wchar_t text: 1200 or, on a big-endian machine, 1201 for 2-byte units (UTF-16), and
// 12000 or 12001 for 4-byte units (UTF-32).
static constexpr int kWide = (sizeof(wchar_t) == 2 ? 1200 : 12000) + !zvIsLittleEndian();
// Four zero bytes are enough to end even a text of 4-byte units. getEnc also returns this as its
// empty text.
static constexpr char kTerminator[4] = {};  // of text in any charset

static constexpr unsigned int kShortText = 1024;

// ---- Life ----

ZvString::ZvString() : m_str(XString::createNewObject()), m_utf8(isUtf8Default()) {}

ZvString::ZvString(const char* ansi) : ZvString() { setStringAnsi(ansi); }

// The bool merely selects this overload; its value isn't read.
ZvString::ZvString(const char* utf8, bool) : ZvString() { setStringUtf8(utf8); }

// The copy gets a text object of its own and the other's m_utf8.
ZvString::ZvString(const ZvString& other) : ZvObject(other), m_str(XString::createNewObject()), m_utf8(other.m_utf8) {
    setStr(other);
}

ZvString::~ZvString() {
    // Set just before the deletion, whatever put_SecureClear chose.
    if (m_str) m_str->setSecureX(true);
    delete m_str;
    delete m_unicode;
    delete m_encBuf;
}

// Null if there is no memory for the object itself. If just the inner text failed, the object
// exists with a null m_str, hence the tests of m_str throughout.
ZvString* ZvString::createNew() { return new (std::nothrow) ZvString; }

// Differs from the copy constructor in m_utf8, which here comes from isUtf8Default and not from
// this object.
ZvString* ZvString::clone() const {
    ZvString* copy = createNew();
    if (copy) copy->setStr(*this);
    return copy;
}

bool ZvString::get_SecureClear() const { return m_str && m_str->getSecureX(); }

void ZvString::put_SecureClear(bool secure) {
    if (m_str) m_str->setSecureX(secure);
}

void ZvString::minimizeMemory() {
    if (XString* s = getImpl()) s->minimizeMemory();
}

// ---- Setting ----

ZvString& ZvString::operator=(const ZvString& other) {
    setStr(other);
    return *this;
}

ZvString& ZvString::operator=(const char* text) {
    setString(text);
    return *this;
}

ZvString& ZvString::operator=(int value) {
    clear();
    appendInt(value);
    return *this;
}

ZvString& ZvString::operator=(bool value) { return *this = value ? "true" : "false"; }

ZvString& ZvString::operator=(char ansi) {
    clear();
    appendChar(ansi);
    return *this;
}

void ZvString::setString(const char* text) {
    if (XString* s = getImpl()) s->setFromDual(text, m_utf8);
}

void ZvString::setStringAnsi(const char* text) {
    if (XString* s = getImpl()) s->setFromAnsi(text);
}

void ZvString::setStringUtf8(const char* text) {
    if (XString* s = getImpl()) s->setFromUtf8(text);
}

// A wide text may be the one that getUnicode returned, which goes with the change; so it is read before.
void ZvString::setStringU(const wchar_t* text) {
    if (m_str) m_str->setFromWideStr(text);
    changed();
}

void ZvString::setStringUtf16(const uint16_t* text) {
    if (XString* s = getImpl()) s->setFromUtf16_xe(reinterpret_cast<const unsigned char*>(text));
}

// Copying from itself is skipped. If either side has no text object, this text stays as it was.
void ZvString::setStr(const ZvString& other) {
    if (&other != this && m_str && other.m_str) getImpl()->copyFromX(*other.m_str);
}

// The storage of a short text serves the next one.
void ZvString::clear() {
    XString* s = getImpl();
    if (!s) return;
    // The limit itself counts as short: a size of 1024 goes to strongClear, 1025 to clear.
    if (s->getSizeAny() <= kShortText)
        s->strongClear();
    else
        s->clear();
}

// ---- Appending ----

void ZvString::append(const char* text) { m_utf8 ? appendUtf8(text) : appendAnsi(text); }

void ZvString::append(const ZvString& other) { appendStr(other); }

void ZvString::appendAnsi(const char* text) {
    if (XString* s = getImpl()) s->appendAnsi(text);
}

void ZvString::appendUtf8(const char* text) {
    if (XString* s = getImpl()) s->appendUtf8(text);
}

// As in setStringU, the text is read before changed runs, since it may be this object's own wide
// form.
void ZvString::appendU(const wchar_t* text) {
    if (m_str) m_str->appendWideStr(text);
    changed();
}

void ZvString::appendStr(const ZvString& other) {
    if (m_str && other.m_str) getImpl()->appendX(*other.m_str);
}

// The length is in bytes, not characters: an accented letter that takes two bytes in UTF-8 needs 2
// here.
void ZvString::appendN(const char* text, uint32_t numBytes) {
    if (XString* s = getImpl()) m_utf8 ? s->appendUtf8N(text, numBytes) : s->appendAnsiN(text, numBytes);
}

void ZvString::appendNU(const wchar_t* text, int numChars) {
    // Testing for a positive count first keeps -1 from turning into 4294967295 in the cast.
    if (m_str && numChars > 0) m_str->appendWideStrN(text, static_cast<unsigned int>(numChars));
    changed();
}

void ZvString::appendChar(char ansi) {
    if (XString* s = getImpl()) s->appendAnsiN(&ansi, 1);
}

void ZvString::appendCharU(wchar_t c) { appendNU(&c, 1); }

void ZvString::appendInt(int value) {
    if (XString* s = getImpl()) s->appendInt(value);
}

void ZvString::appendHexData(const void* data, uint32_t size) {
    // Without the size test, the last line of the method would cut a line feed that the text had
    // before: "a\n" with no data would become "a".
    if (!m_str || !data || size == 0) return;
    StringBuffer& text = getImpl()->getUtf8Sb_rw();
    text.appendHexData(static_cast<const unsigned char*>(data), size);
    // Drops one line feed that the hex output may end with.
    if (text.lastChar() == '\n') text.shorten(1);
}

void ZvString::appendEnc(const char* text, const char* charset) {
    if (XString* s = getImpl()) s->appendFromEncoding(text, charset);
}

// Counts random bytes, not characters: 16 bytes make 32 characters in hex.
void ZvString::appendRandom(int numBytes, const char* encoding) {
    if (!m_str || numBytes <= 0) return;
    ZelvaneRand::randomEncoded(static_cast<unsigned int>(numBytes), encoding, getImpl()->getUtf8Sb_rw());
}

void ZvString::appendCurrentDateRfc822() {
    ZelvaneSysTime now;
    now.getCurrentLocal();
    if (XString* s = getImpl()) now.getRfc822StringX(*s);
}

static void appendDate(XString* s, const SYSTEMTIME& date, bool isLocal) {
    ZelvaneSysTime t;
    t.fromSYSTEMTIME(date, isLocal);
    if (s) t.getRfc822StringX(*s);
}

void ZvString::appendDateRfc822(const SYSTEMTIME& localTime) { appendDate(getImpl(), localTime, true); }
void ZvString::appendDateRfc822Gmt(const SYSTEMTIME& gmt) { appendDate(getImpl(), gmt, false); }

void ZvString::prepend(const char* text) {
    if (XString* s = getImpl()) m_utf8 ? s->prependUtf8(text) : s->prependAnsi(text);
}

void ZvString::prependW(const wchar_t* text) {
    // Converted before getImpl is called, because text may point into the wide form that a change
    // drops.
    const WideArg prefix(text);
    if (XString* s = getImpl()) s->prependUtf8(prefix.getUtf8());
}

// ---- Reading ----

const char* ZvString::getString() const { return m_utf8 ? getUtf8() : getAnsi(); }

const char* ZvString::getAnsi() const { return m_str ? m_str->getAnsi() : nullptr; }

// With g_allow_4byte_utf8 off, a character above U+FFFF comes out as two surrogates of three bytes
// each, so U+1F600 takes 6 bytes instead of 4.
const char* ZvString::getUtf8() const {
    if (!m_str) return nullptr;
    return g_allow_4byte_utf8 ? m_str->getUtf8() : m_str->getModifiedUtf8();
}

const uint16_t* ZvString::getUtf16() const { return m_str ? m_str->getUtf16i_xe() : nullptr; }

// In a buffer of its own: the text object has one for both wide forms, and what getUtf16 returned must stay.
const wchar_t* ZvString::getUnicode() const {
    if (!m_str) return nullptr;
    if (!m_unicode) m_unicode = DataBuffer::createNewObject();
    if (!m_unicode) return L"";
    // The conversion is done once and serves until a change resets m_unicodeReady.
    if (!m_unicodeReady) {
        m_unicode->m_secure = true;
        m_unicode->clear();
        convertText(kUtf8, kWide, m_str->getUtf8(), m_str->getSizeUtf8(), *m_unicode);
        m_unicodeReady = m_unicode->append(kTerminator, sizeof kTerminator);
    }
    return m_unicodeReady ? reinterpret_cast<const wchar_t*>(m_unicode->getData2()) : L"";
}

// Needs an existing m_unicode. Up to 1024 bytes the storage stays for the next conversion, unless
// the text is marked secure, in which case it is freed at any size.
void ZvString::dropUnicode() {
    m_unicodeReady = false;
    if (get_SecureClear() || m_unicode->getSize() > kShortText) m_unicode->clearWithDeallocate();
}

// Converts anew on each call into the one buffer, so the next call overwrites the previous result.
// Lack of memory gives an empty text, a missing text object null.
const char* ZvString::getEnc(const char* charset) const {
    if (!m_str) return nullptr;
    if (!m_encBuf) m_encBuf = DataBuffer::createNewObject();
    if (!m_encBuf) return kTerminator;
    m_encBuf->m_secure = true;
    m_encBuf->clear();
    m_str->getConverted(charset, *m_encBuf);
    if (!m_encBuf->append(kTerminator, sizeof kTerminator)) return kTerminator;
    return reinterpret_cast<const char*>(m_encBuf->getData2());
}

const char* ZvString::getEncW(const wchar_t* charset) const { return getEnc(WideArg(charset).getUtf8()); }

int ZvString::getSizeAnsi() const { return m_str ? static_cast<int>(m_str->getSizeAnsi()) : 0; }

int ZvString::getSizeUtf8() const {
    getUtf8();  // in the form that it returns
    return m_str ? static_cast<int>(m_str->getSizeUtf8()) : 0;
}

int ZvString::getSizeUnicode() const { return m_str ? static_cast<int>(m_str->getSizeUtf16()) : 0; }

int ZvString::getNumChars() const { return m_str ? static_cast<int>(m_str->getNumChars()) : 0; }

bool ZvString::isEmpty() const { return !m_str || m_str->isEmpty(); }

char ZvString::charAt(int index) const { return m_str ? m_str->ansiCharAt(index) : '\0'; }

wchar_t ZvString::charAtU(int index) const {
    const wchar_t* text = getUnicode();
    // The terminator's 4 bytes count in the size. For "abc" with 4-byte units that is 16 / 4 - 1 =
    // 3; with 2-byte units 10 / 2 - 1 = 4, where index 3 reads a zero of the terminator, the same
    // answer as out of range.
    const int length = m_unicodeReady ? static_cast<int>(m_unicode->getSize() / sizeof(wchar_t)) - 1 : 0;
    return index >= 0 && index < length ? text[index] : L'\0';
}

char ZvString::lastChar() const { return m_str ? m_str->getAnsiSb().lastChar() : '\0'; }

int ZvString::countCharOccurances(char ansi) const {
    return m_str ? static_cast<int>(m_str->getAnsiSb().countCharOccurances(ansi)) : 0;
}

int ZvString::intValue() const { return m_str ? m_str->intValue() : 0; }

double ZvString::doubleValue() const { return m_str ? m_str->doubleValue() : 0; }

// Compares addresses, not contents. The ready flags are tested first so that asking doesn't create
// a form that isn't there yet; pointers from getUnicode or getEnc aren't recognised.
bool ZvString::isInternalPtr(const char* text) const {
    if (!m_str || !text) return false;
    return (m_str->getAnsiReady() && text == m_str->getAnsi()) || (m_str->getUtf8Ready() && text == m_str->getUtf8());
}

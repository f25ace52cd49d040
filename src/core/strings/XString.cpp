/*
 * Holds one text in up to three forms, UTF-8, ANSI and wide (UTF-16 or UTF-32), with a flag for
 * each that tells whether it is current. Reading a form that isn't current converts it from one
 * that is and keeps the result, so even const methods write to the object. Changing one form must
 * be followed by the matching "changed" or "appended" method, which marks the others as stale.
 * Plain ASCII takes short cuts, as its conversion is a mere copy.
 */
#include "core/strings/XString.h"

#include <algorithm>
#include <new>

#include "core/platform/Psdk.h"
#include "core/strings/chars/AsciiText.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/ConvertText.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "core/text/kernels/UtfKernels.h"

namespace {

// A wide form of up to that many bytes keeps its block for the next text.
constexpr unsigned int kKeptWideStorage = 1024;

constexpr unsigned int kWorthTaking = 65536;    // from here on a block is taken over rather than copied
constexpr unsigned int kConverterSpare = 2100;  // what the converter wants to have free at the end of a text

constexpr unsigned int kShortText = 80;  // a byte string always has room for that

// Handed out in place of a wide text that couldn't be made, so it needs the alignment and the
// width of a 32-bit zero unit.
alignas(4) constexpr unsigned char kNoText[4] = {};

// Of the length of the mark, 0 when there is none.
unsigned int utf8Mark(const char* s, unsigned int n) { return n >= 3 && !memcmp(s, "\xEF\xBB\xBF", 3) ? 3 : 0; }
bool isUtf16Mark(const unsigned char* p) { return (p[0] == 0xFF && p[1] == 0xFE) || (p[0] == 0xFE && p[1] == 0xFF); }
bool isUtf32Mark(const unsigned char* p) { return !memcmp(p, "\xFF\xFE\0\0", 4) || !memcmp(p, "\0\0\xFE\xFF", 4); }

// False when the length doesn't fit into 32 bits; n is cut off then and mustn't be used.
bool lengthOf(const char* s, unsigned int& n) {
    size_t length = strlen(s);
    n = static_cast<unsigned int>(length);
    return length <= UINT32_MAX;
}

// Tells whether a source lies in the buffer that is about to change. The whole block counts, not
// only the part in use.
bool isInside(const DataBuffer& buffer, const void* p) {
    const auto* byte = static_cast<const unsigned char*>(p);
    return buffer.getData2() && byte >= buffer.getData2() && byte < buffer.getData2() + buffer.getBufSize();
}

bool isInside(const StringBuffer& text, const void* p) {
    const auto* byte = static_cast<const char*>(p);
    return byte >= text.getString() && byte <= text.getString() + text.getSize();
}

// What is used beyond the object itself, so 0 when there is no separate block.
unsigned int heapSize(const StringBuffer& form) {
    return form.memoryUsage() - static_cast<unsigned int>(sizeof(StringBuffer));
}

// A text without a block of its own may stay, as the callers mark the form as stale anyway.
void release(StringBuffer& form) {
    if (heapSize(form)) form.clear();
}

// Short ones are copied, so that their storage fits.
bool takeBytes(StringBuffer& form, DataBuffer& bytes) {
    // A borrowed block isn't the buffer's to give away, so it is copied whatever its size.
    if (bytes.getSize() >= kWorthTaking && !bytes.isBorrowed()) return form.takeFromDb(bytes);
    bool ok = form.setMinSize(reinterpret_cast<const char*>(bytes.getDataSafe4()), bytes.getSize());
    bytes.clear();
    return ok;
}

// Adds units to a wide form behind its text and ends it with a zero unit again.
bool appendUnits(DataBuffer& wide, const unsigned char* p, uint64_t n, unsigned int unit) {
    DataBuffer copy;
    // A text may be appended to itself. Growing the buffer can move the block and leave p
    // dangling, so the source is copied first.
    if (isInside(wide, p)) {
        copy.m_secure = wide.m_secure;
        copy.copyData(p, static_cast<unsigned int>(n));
        p = copy.getData2();
        if (!p) return false;
    }
    // The stored size includes the zero unit, which the new text overwrites. For "ab" in UTF-16 it
    // is 6, so 4 bytes are held; one more unit needs 4 + 2 + 2 = 8.
    uint64_t held = wide.getSize() >= unit ? wide.getSize() - unit : 0;
    uint64_t needed = held + n + unit;
    if (needed > UINT32_MAX) return false;
    if (needed > wide.getBufSize()) {
        // Half as much again is reserved when there is text already, so that a row of appends
        // doesn't reallocate each time. If that much can't be had, the exact size is tried.
        uint64_t roomy = held ? needed + needed / 2 : needed;
        if (roomy > UINT32_MAX) roomy = needed;
        if (!wide.ensureBuffer(static_cast<unsigned int>(roomy)) &&
            !wide.ensureBuffer(static_cast<unsigned int>(needed)))
            return false;
    }
    memcpy(wide.getData2() + held, p, n);
    memset(wide.getData2() + held + n, 0, unit);
    wide.setDataSize_CAUTION(static_cast<unsigned int>(needed));
    return true;
}

// Appends units that are plain ASCII to an 8-bit form; otherwise leaves it as it was.
bool appendPlainUnits(StringBuffer& form, const unsigned char* p, unsigned int units, unsigned int unit) {
    char* to = form.getAppendPtr(units);
    bool plain = to && (unit == 2 ? units16ToAscii(p, units, to) : units32ToAscii(p, units, to));
    // The units were written behind the text before it was known whether all are ASCII. Adding 0
    // discards them.
    form.addToSize(plain ? units : 0);
    if (!plain && form.getSize() == 0 && units >= kWorthTaking) form.clear();  // makes room for the other forms
    return plain;
}

void addTerminator(DataBuffer& wide, unsigned int unit) { wide.append(kNoText, unit); }

// Code pages of the ANSI form in which the bytes below 80 are ASCII and each byte is a character.
bool isSingleByteAnsi(int codePage) { return isWindowsOrIso8859(codePage) || codePage == 874; }
// In the double-byte pages a byte below 80 may be the second half of a character. So this allows a
// plain copy only for a text that is ASCII throughout, which the callers test as well.
bool keepsAscii(int codePage) {
    return codePage == kUtf8 || isSingleByteAnsi(codePage) || codePage == kShiftJis || codePage == kGbk ||
           codePage == kUhc || codePage == kBig5;
}

}  // namespace

// ---- Life ----

XString::XString() = default;

XString::XString(const char* utf8) {
    appendUtf8(utf8);
    m_ansiValid = false;
}

XString::~XString() {
    if (m_marker != kAlive) Psdk::badObjectFound(nullptr);
    m_marker = 0;  // the forms of a secure text wipe themselves
}

XString* XString::createNewObject() { return new (std::nothrow) XString; }

XString* XString::cloneX() const {
    XString* copy = createNewObject();
    // If the copying fails, the result is an empty string, not null.
    if (copy) copy->copyFromX(*this);
    return copy;
}

// Takes over each current form, so that the copy needn't convert again. Losing the wide or the
// ANSI form is tolerated as long as another one arrived. The secure setting isn't copied.
bool XString::copyFromX(const XString& src) {
    // Clearing would otherwise wipe the source.
    if (&src == this) return true;
    weakClear();
    m_utf8Valid = src.m_utf8Valid;
    m_ansiValid = src.m_ansiValid;
    m_wideValid = src.m_wideValid;
    m_wideIsUtf16 = src.m_wideIsUtf16;
    bool copied = m_utf8Valid;
    if (m_utf8Valid && !m_utf8.setString(src.m_utf8)) {
        clear();
        return false;
    }
    if (m_wideValid) {
        unsigned int n = src.m_wide.getSize();
        m_wide.setDataSize_CAUTION(0);  // a stale text may be there
        m_wideValid = m_wide.ensureBuffer(n) && m_wide.append(src.m_wide);
        if (!m_wideValid && !copied) {
            clear();
            return false;
        }
        copied = true;
    }
    if (m_ansiValid && !m_ansi.setString(src.m_ansi)) {
        m_ansi.clear();
        m_ansiValid = false;
    }
    return copied || m_ansiValid;
}

bool XString::isValidObject() const { return m_marker == kAlive && m_ansi.isValidObject() && m_utf8.isValidObject(); }

// Each form manages its own storage, so each has to be told.
void XString::setSecureX(bool secure) {
    m_secure = secure;
    m_ansi.setSecureBuf(secure);
    m_utf8.setSecureBuf(secure);
    m_wide.m_secure = secure;
}

// ---- Clearing ----

void XString::setEmpty() {
    // Marks both byte forms as current without touching them, so the caller must have emptied
    // them. The wide form is stale until somebody asks for it.
    m_countedBytes = 0;
    m_edited = true;
    m_ansiValid = true;
    m_utf8Valid = true;
    m_wideValid = false;
    m_wideIsUtf16 = true;
}

// The cheap way to empty: m_wide keeps its bytes, and only its flag says that they no longer
// count.
void XString::weakClear() {
    if (m_marker != kAlive) Psdk::badObjectFound(nullptr);
    if (m_ansi.getSize()) m_ansi.weakClear();
    if (m_utf8.getSize()) m_utf8.weakClear();
    setEmpty();
}

void XString::strongClear() {
    if (m_secure) return secureClear();
    if (m_marker != kAlive) Psdk::badObjectFound(nullptr);
    m_ansi.strongClear();
    m_utf8.strongClear();
    m_wide.clear();
    setEmpty();
}

void XString::clear() {
    strongClear();
    // A secure text gives up its wide block at any size, others only above the limit, so that a
    // small block serves the next text.
    if (m_secure) {
        m_wide.secureClearWithDeallocate();
    } else if (m_wide.getBufSize() > kKeptWideStorage) {
        m_wide.clearWithDeallocate();
    }
}

void XString::secureClear() {
    if (m_marker != kAlive) Psdk::badObjectFound(nullptr);
    m_ansi.secureClear();
    m_utf8.secureClear();
    m_wide.secureClear();
    setEmpty();
}

void XString::dropWide() {
    if (m_wide.getBufSize() && (m_secure || m_wide.getBufSize() > kKeptWideStorage)) m_wide.clearWithDeallocate();
    // A small block stays allocated with its old content; from here on the flag alone tells that
    // it is stale.
    m_wideValid = false;
}

void XString::minimizeMemory() {
    if (m_utf8Valid || m_ansiValid) {
        // One byte form survives, UTF-8 if it is current. Nothing is converted here, as one of the
        // two is known to be current. A text held only in wide form stays wide.
        StringBuffer& kept = utf8First();
        kept.minimizeMemoryUsage();
        (&kept == &m_utf8 ? m_ansi : m_utf8).clear();
        m_wide.clearWithDeallocate();
        changed(kept);
    } else {
        m_wide.minimizeMemoryUsage();
        m_ansi.clear();
        m_utf8.clear();
    }
}

// ---- The forms ----

void XString::appendedUtf8() {
    // For appends that leave the earlier bytes alone. The counted length is kept, so countUtf8 can
    // go on from there.
    m_utf8Valid = true;
    m_ansiValid = false;
    m_wideValid = false;
}

void XString::changedUtf8() {
    // Bytes that were counted may have changed, so the next count must start anew.
    m_countedBytes = 0;
    m_edited = true;
    appendedUtf8();
}

void XString::changedAnsi() {
    m_countedBytes = 0;
    m_edited = true;
    m_ansiValid = true;
    m_utf8Valid = false;
    m_wideValid = false;
}

void XString::changedWide(bool isUtf16) {
    m_countedBytes = 0;
    m_edited = true;
    m_wideValid = true;
    m_wideIsUtf16 = isUtf16;
    m_ansiValid = false;
    m_utf8Valid = false;
}

// For callers that can work with either byte form; it saves a conversion when only ANSI is
// current. They must compare addresses to learn which one they got.
StringBuffer& XString::utf8First() const {
    if (!m_utf8Valid && m_ansiValid) return m_ansi;
    makeUtf8();
    return m_utf8;
}

// Never creates the ANSI form: if it isn't current, the answer is UTF-8.
StringBuffer& XString::ansiFirst() const {
    if (m_ansiValid) return m_ansi;
    makeUtf8();
    return m_utf8;
}

// In bytes and without the zero unit; a buffer that has never been filled counts as empty.
unsigned int XString::wideTextSize() const {
    unsigned int unit = m_wideIsUtf16 ? 2 : 4;
    return m_wide.getSize() >= unit ? m_wide.getSize() - unit : 0;
}

// Converts into a buffer of its own and then moves or copies the result into the form. The answer
// tells whether the form was made, while "exact" passes on what convertText answered.
bool XString::makeForm(StringBuffer& form, int codePage, const void* text, unsigned int n, int textCodePage,
                       bool& exact) const {
    DataBuffer converted;
    converted.m_secure = m_secure;
    // Most scripts need no more than this, so that the converter needn't grow the buffer in its large steps. A long
    // text is measured: then the string takes the block over.
    uint64_t room = static_cast<uint64_t>(n) + n / 2 + 16;
    const bool isMeasured = textCodePage == kNativeUtf16 && codePage == kUtf8 && n >= kWorthTaking;
    if (isMeasured) room = utf8RoomOf(static_cast<const unsigned char*>(text), n / 2) + kConverterSpare;
    if (room <= UINT32_MAX) converted.ensureBuffer(static_cast<unsigned int>(room));
    exact = convertText(textCodePage, codePage, text, n, converted);
    // The block is taken over only if at most a sixteenth of the text's size is left unused: with
    // 160000 bytes of text, up to 10000 spare ones. Otherwise the text is copied, so that the
    // storage fits.
    if (isMeasured && !converted.isIncomplete() && converted.getSize() >= kWorthTaking &&
        converted.getBufSize() - converted.getSize() <= converted.getSize() / 16)
        return form.takeFromDb(converted);
    const auto* bytes = reinterpret_cast<const char*>(converted.getDataSafe4());
    if (!converted.isIncomplete() && form.setMinSize(bytes, converted.getSize())) return true;
    // A failure leaves an empty form; the caller's flag stays false.
    form.weakClear();
    return false;
}

bool XString::makeUtf8() const {
    if (m_utf8Valid) return true;
    bool exact;
    // A stale text may still be there, and appendPlainUnits below would append to it.
    m_utf8.weakClear();
    if (m_ansiValid) {
        int ansi = Psdk::getAnsiCodePage();
        // An ASCII text has the same bytes in both encodings, so copying replaces the conversion.
        const bool isPlain = keepsAscii(ansi) && asciiOnly(m_ansi.getString(), m_ansi.getSize());
        m_utf8Valid = isPlain ? m_utf8.setString(m_ansi)
                              : makeForm(m_utf8, kUtf8, m_ansi.getString(), m_ansi.getSize(), ansi, exact);
    } else if (m_wideValid && wideTextSize()) {
        unsigned int unit = m_wideIsUtf16 ? 2 : 4;
        const int codePage = m_wideIsUtf16 ? kNativeUtf16 : kNativeUtf32;
        // The quick way for ASCII comes first. If it fails, m_utf8 is still empty and the
        // converter takes over.
        m_utf8Valid = appendPlainUnits(m_utf8, m_wide.getData2(), wideTextSize() / unit, unit) ||
                      makeForm(m_utf8, kUtf8, m_wide.getData2(), wideTextSize(), codePage, exact);
    } else {
        // No form holds any text, so the emptied UTF-8 form is right as it is.
        m_utf8Valid = true;
    }
    return m_utf8Valid;
}

bool XString::makeAnsi() const {
    if (m_ansiValid) return true;
    int ansi = Psdk::getAnsiCodePage();
    bool exact = true, made;
    m_ansi.weakClear();
    // UTF-8 is the source unless the wide form is the only current one.
    if (m_utf8Valid || !m_wideValid) {
        makeUtf8();
        const bool isPlain = keepsAscii(ansi) && asciiOnly(m_utf8.getString(), m_utf8.getSize());
        made = isPlain ? m_ansi.setString(m_utf8)
                       : makeForm(m_ansi, ansi, m_utf8.getString(), m_utf8.getSize(), kUtf8, exact);
    } else {
        const int codePage = m_wideIsUtf16 ? kNativeUtf16 : kNativeUtf32;
        made = makeForm(m_ansi, ansi, m_wide.getData2(), wideTextSize(), codePage, exact);
    }
    // A form that lost characters never becomes current, so no other form is made from it. It can
    // still be read, but each reading converts anew.
    m_ansiValid = made && exact;
    return m_ansiValid;
}

bool XString::makeWide(bool isUtf16) const {
    if (m_wideValid && m_wideIsUtf16 == isUtf16) return true;
    // The quick way may have overwritten part of m_wide when it fails. That does no harm, because
    // convertToWide then starts again from the UTF-8 form, which is current in that case.
    return (isUtf16 && m_utf8Valid && makePlainUtf16()) || convertToWide(isUtf16);
}

// Into the storage that is there.
bool XString::makePlainUtf16() const {
    const size_t n = m_utf8.getSize();
    unsigned char* units = m_wide.getData2();
    // The zero unit needs room as well: three characters take 8 bytes. The block isn't enlarged
    // here; a text that doesn't fit goes through convertToWide.
    if (2 * (n + 1) > m_wide.getBufSize() || !asciiToUnits16(m_utf8.getString(), n, units)) return false;
    units[2 * n] = units[2 * n + 1] = 0;
    m_wide.setDataSize_CAUTION(static_cast<unsigned int>(2 * (n + 1)));
    m_wideValid = true;
    m_wideIsUtf16 = true;
    return true;
}

bool XString::convertToWide(bool isUtf16) const {
    const unsigned int unit = isUtf16 ? 2 : 4;
    const int codePage = isUtf16 ? kNativeUtf16 : kNativeUtf32;
    // Only the other wide form exists. The source is m_wide itself, so the result needs a second
    // buffer, and if that fails the old form stays current.
    if (!m_utf8Valid && !m_ansiValid && m_wideValid) {
        DataBuffer other;
        other.m_secure = m_secure;
        // From UTF-32 the size can't grow, since a unit of 4 bytes gives at most two of 2. From
        // UTF-16 it at most doubles.
        uint64_t room = static_cast<uint64_t>(wideTextSize()) * (isUtf16 ? 1 : 2) + unit;
        if (room <= UINT32_MAX) other.ensureBuffer(static_cast<unsigned int>(room));
        convertText(m_wideIsUtf16 ? kNativeUtf16 : kNativeUtf32, codePage, m_wide.getData2(), wideTextSize(), other);
        addTerminator(other, unit);
        if (other.isIncomplete()) return false;
        m_wide.takeData(other);
    } else {
        const StringBuffer& text = utf8First();
        const unsigned int n = text.getSize();
        m_wide.clear();
        // One unit per byte is enough: even the four bytes of the longest UTF-8 character give
        // only two UTF-16 units. The extra one is the zero unit.
        uint64_t room = (static_cast<uint64_t>(n) + 1) * unit;
        bool roomy = room <= UINT32_MAX && m_wide.ensureBuffer(static_cast<unsigned int>(room));
        int from = &text == &m_utf8 ? kUtf8 : Psdk::getAnsiCodePage();
        if (roomy && keepsAscii(from) &&
            (isUtf16 ? asciiToUnits16(text.getString(), n, m_wide.getData2())
                     : asciiToUnits32(text.getString(), n, m_wide.getData2()))) {
            // Without the zero unit, which is added below for both branches.
            m_wide.setDataSize_CAUTION(n * unit);
        } else {
            convertText(from, codePage, text.getString(), n, m_wide);
        }
        addTerminator(m_wide, unit);
        // m_wide may have been current with the other unit size. Its content is gone by now, so
        // the flag must not survive a failure.
        m_wideValid = false;
        if (m_wide.isIncomplete()) {
            m_wide.clear();
            return false;
        }
    }
    m_wideValid = true;
    m_wideIsUtf16 = isUtf16;
    return true;
}

// ---- Setting ----

bool XString::setFromUtf8(const char* s) {
    if (m_marker != kAlive) {
        Psdk::badObjectFound(nullptr);
        return false;
    }
    unsigned int n = 0;
    // Null sets an empty text.
    return (!s || lengthOf(s, n)) && setUtf8(s, n);
}

bool XString::setFromUtf8N(const char* s, int n) {
    // A null pointer, a count of 0 or less, or a leading zero byte sets an empty text.
    return setUtf8(s, s && *s && n > 0 ? static_cast<unsigned int>(n) : 0);
}

bool XString::setFromSbUtf8(const StringBuffer& s) { return setUtf8(s.getString(), s.getSize()); }

bool XString::setUtf8(const char* s, unsigned int n) {
    unsigned int mark = n ? utf8Mark(s, n) : 0;
    // Nothing is left besides a byte order mark, which isn't part of the text.
    if (n == mark) {
        weakClear();
        return true;
    }
    // This form is set before the others are given up, so s may point into one of them.
    if (!m_utf8.setMinSize(s + mark, n - mark)) {
        clear();  // none of the forms holds the new text
        return false;
    }
    release(m_ansi);
    dropWide();
    changedUtf8();
    return true;
}

bool XString::setFromAnsi(const char* s) {
    unsigned int n = 0;
    return (!s || lengthOf(s, n)) && setAnsi(s, n);
}

bool XString::setFromAnsiN(const char* s, int n) {
    return setAnsi(s, s && *s && n > 0 ? static_cast<unsigned int>(n) : 0);
}

bool XString::setAnsi(const char* s, unsigned int n) {
    if (n == 0) {
        weakClear();
        return true;
    }
    // Clearing first would destroy a source that lies in this very form.
    if (isInside(m_ansi, s)) {
        if (!m_ansi.setMinSize(s, n)) return false;
    } else {
        m_ansi.weakClear();
        if (!m_ansi.appendN(s, n)) return false;
    }
    // Only after the copying, as s may point into the UTF-8 form.
    m_utf8.weakClear();
    dropWide();
    changedAnsi();
    return true;
}

bool XString::setFromDual(const char* s, bool isUtf8) { return isUtf8 ? setFromUtf8(s) : setFromAnsi(s); }

bool XString::takeFromUtf8Sb(StringBuffer& s) {
    if (&s == &m_utf8) return true;
    // A mark has to go, and the storage can't be taken over without it. So the text is copied, and
    // the source is emptied as the other way would do.
    if (utf8Mark(s.getString(), s.getSize())) {
        bool ok = setFromSbUtf8(s);
        s.strongClear();
        return ok;
    }
    m_utf8.takeSb(s);
    m_ansi.weakClear();
    dropWide();
    changedUtf8();
    return true;
}

bool XString::takeFromUtf8Db(DataBuffer& bytes) {
    const char* text = reinterpret_cast<const char*>(bytes.getData2());
    // As in takeFromUtf8Sb, a mark at the front forces a copy.
    if (unsigned int mark = text ? utf8Mark(text, bytes.getSize()) : 0) {
        bool ok = setUtf8(text + mark, bytes.getSize() - mark);
        bytes.clear();
        return ok;
    }
    bool ok = takeBytes(m_utf8, bytes);
    m_ansi.weakClear();
    dropWide();
    changedUtf8();
    return ok;
}

bool XString::setFromUtf16_xe(const unsigned char* p) {
    // What most arguments are takes no more than this.
    m_utf8.weakClear();
    char* const to = m_utf8.getAppendPtr(kShortText);
    // Above 0, the whole text was short and ASCII, and it is in place already. A negative result
    // sends it the general way, where its length is measured; 0 gives an empty text.
    const int length = p ? shortUnits16ToAscii(p, to, kShortText) : 0;
    if (length > 0) {
        m_utf8.endAt(to + length);
        changedUtf8();
        return true;
    }
    m_utf8.addToSize(0);  // ends the text where it did before the attempt
    return setWide(p, length < 0 ? units16Length(p) : 0, true);
}

bool XString::setFromUtf16N_xe(const unsigned char* p, int units) {
    return setWide(p, p && units > 0 ? static_cast<size_t>(units) : 0, true);
}

bool XString::setFromUtf32_xe(const unsigned char* p) { return setWide(p, p ? units32Length(p) : 0, false); }

// The width of wchar_t depends on the platform, so it decides which wide form serves.
static constexpr bool kWideIsUtf16 = sizeof(wchar_t) == 2;

bool XString::setFromWideStr(const wchar_t* p) {
    const auto* units = reinterpret_cast<const unsigned char*>(p);
    return kWideIsUtf16 ? setFromUtf16_xe(units) : setFromUtf32_xe(units);
}

bool XString::setWide(const unsigned char* p, size_t units, bool isUtf16) {
    // The source lies in the own wide form, which appending may overwrite before it is read. So
    // the new text is built in a second string, as secure as this one, and copied back.
    if (units && isInside(m_wide, p)) {
        XString copy;
        copy.setSecureX(m_secure);
        return copy.setWide(p, units, isUtf16) && copyFromX(copy);
    }
    weakClear();
    return appendWide(p, units, isUtf16);
}

// ---- Appending wide text ----

bool XString::appendUtf16_xe(const unsigned char* p) { return appendWide(p, p ? units16Length(p) : 0, true); }

bool XString::appendUtf16N_xe(const unsigned char* p, unsigned int units) { return appendWide(p, p ? units : 0, true); }

// The text is longer, or there is no room for a short one. Apart, so that those take few steps.
bool XString::appendLongPlainUtf16(const unsigned char* p) {
    // False only means that this short cut doesn't apply. The text is unchanged, and the general
    // way can still be taken.
    if (!m_utf8Valid) return false;
    const size_t n = units16Length(p);
    if (n > UINT32_MAX || !appendPlainUnits(m_utf8, p, static_cast<unsigned int>(n), 2)) return false;
    appendedUtf8();
    return true;
}

bool XString::appendPlainUtf16(const unsigned char* p) {
    // Writes straight into the spare room behind the text. Without such room, or without a current
    // UTF-8 form, the result is -1 and the longer way is tried.
    char* const to = m_utf8Valid ? m_utf8.getSpareRoom(kShortUnits) : nullptr;
    const int length = to ? shortUnits16ToAscii(p, to, kShortUnits) : -1;
    if (length < 0) return appendLongPlainUtf16(p);
    m_utf8.endAt(to + length);
    appendedUtf8();
    return true;
}

bool XString::appendUtf16_le(const unsigned char* p) {
    return appendUtf16N_le(p, p ? static_cast<unsigned int>(units16Length(p)) : 0);
}

bool XString::appendUtf16N_le(const unsigned char* p, unsigned int units) {
    // The units already have the machine's order, or there are none, which the native method
    // handles.
    if (zvIsLittleEndian() || !p || units == 0) return appendUtf16N_xe(p, units);
    // The size in bytes, twice the number of units, must fit into 32 bits.
    if (units > UINT32_MAX / 2) return false;
    DataBuffer swapped;
    swapped.m_secure = m_secure;
    if (!swapped.ensureBuffer(units * 2) || !swapped.append(p, units * 2)) return false;
    swapped.byteSwap21();
    return appendUtf16N_xe(swapped.getData2(), units);
}

bool XString::appendUtf32_xe(const unsigned char* p) { return appendWide(p, p ? units32Length(p) : 0, false); }

bool XString::appendUtf32N_xe(const unsigned char* p, unsigned int units) {
    return appendWide(p, p ? units : 0, false);
}

bool XString::appendWideStr(const wchar_t* p) {
    if (m_marker != kAlive) {
        Psdk::badObjectFound(nullptr);
        return false;
    }
    const auto* units = reinterpret_cast<const unsigned char*>(p);
    return kWideIsUtf16 ? appendUtf16_xe(units) : appendUtf32_xe(units);
}

bool XString::appendWideStrN(const wchar_t* p, unsigned int units) {
    return appendWide(reinterpret_cast<const unsigned char*>(p), p ? units : 0, kWideIsUtf16);
}

bool XString::appendWide(const unsigned char* p, size_t units, bool isUtf16) {
    const unsigned int unit = isUtf16 ? 2 : 4;
    // A mark is skipped, not obeyed.
    if (units && (isUtf16 ? isUtf16Mark(p) : isUtf32Mark(p))) {
        p += unit;
        units--;
    }
    // A leading zero unit means an empty text. There is nothing to append, and that is a success.
    if (units == 0 || (isUtf16 ? !zvGetUnaligned16(true, p) : !zvGetUnaligned32(true, p))) return true;
    if (units > UINT32_MAX / unit) return false;

    // As long as only ASCII comes in, the text stays in UTF-8. A current wide form is extended
    // instead, which saves making it again.
    if (!m_wideValid && m_utf8Valid && appendPlainUnits(m_utf8, p, static_cast<unsigned int>(units), unit)) {
        appendedUtf8();
        return true;
    }
    // The whole text goes into the wide form, which is then the only current one. With "ab" in
    // UTF-8 and U+20AC appended as UTF-16, m_wide holds three units and the zero unit, 8 bytes.
    if (!makeWide(isUtf16) || !appendUnits(m_wide, p, static_cast<uint64_t>(units) * unit, unit)) return false;
    changedWide(isUtf16);
    return true;
}

// ---- Reading ----

const char* XString::getAnsi() const {
    // The result isn't checked: an ANSI text with losses is handed out as well. The next ANSI
    // reading then rebuilds it, so don't keep the pointer.
    makeAnsi();
    return m_ansi.getString();
}

const unsigned char* XString::getUtf16_xe() const {
    // Never null: a failed conversion reads as an empty text.
    return makeWide(true) && m_wide.getSize() >= 2 ? m_wide.getData2() : kNoText;
}

const uint16_t* XString::getUtf16i_xe() const { return reinterpret_cast<const uint16_t*>(getUtf16_xe()); }

const unsigned char* XString::getUtf32_xe() const {
    return makeWide(false) && m_wide.getSize() >= 4 ? m_wide.getData2() : kNoText;
}

const wchar_t* XString::getWideStr() const {
    return reinterpret_cast<const wchar_t*>(kWideIsUtf16 ? getUtf16_xe() : getUtf32_xe());
}

const char* XString::getModifiedUtf8() {
    makeUtf8();
    bool rewritten = false;
    // This rewrites the stored form itself, not a copy. If something changed, the other forms no
    // longer match and become stale.
    _zvUtf::ensureModifiedUtf8(m_utf8, rewritten);
    if (rewritten) changedUtf8();
    return m_utf8.getString();
}

const StringBuffer& XString::getUtf8Sb() const {
    makeUtf8();
    return m_utf8;
}

// The caller writes after this has returned, so the other forms are given up beforehand. One that
// is read before the writing is done would be current in name only, so finish the changes first.
StringBuffer& XString::getUtf8Sb_rw() {
    makeUtf8();
    release(m_ansi);
    dropWide();
    changedUtf8();
    return m_utf8;
}

const StringBuffer& XString::getAnsiSb() const {
    makeAnsi();
    return m_ansi;
}

// Meant for ASCII texts, whose bytes are the same in both forms, so no conversion is made for it.
const StringBuffer& XString::getUsAsciiSb() const { return ansiFirst(); }

const char* XString::getUsAscii() const { return ansiFirst().getString(); }

const char* XString::getUsAscii(unsigned int& len) const {
    const StringBuffer& text = ansiFirst();
    len = text.getSize();
    return text.getString();
}

const DataBuffer& XString::getUtf16Buffer_xe() const {
    makeWide(true);
    // The size of this buffer includes the zero unit.
    return m_wide;
}

bool XString::getUtf16_xe(bool withTerminator, DataBuffer& out) const {
    // Emptied first, so it holds no old text after a failure.
    out.clear();
    if (!makeWide(true)) return false;
    unsigned int n = withTerminator ? m_wide.getSize() : wideTextSize();
    return out.ensureBuffer(n) && out.append(m_wide.getData2(), n);
}

bool XString::getUtf16_le(bool withTerminator, DataBuffer& out) const {
    if (!getUtf16_xe(withTerminator, out)) return false;
    // The form is kept in the machine's own order; only the copy in the result is swapped.
    if (zvIsBigEndian()) out.byteSwap21();
    return true;
}

bool XString::getUtf16_be(bool withTerminator, DataBuffer& out) const {
    if (!getUtf16_xe(withTerminator, out)) return false;
    if (zvIsLittleEndian()) out.byteSwap21();
    return true;
}

unsigned int XString::getSizeUtf8() const { return getUtf8Sb().getSize(); }

unsigned int XString::getSizeAnsi() const { return getAnsiSb().getSize(); }

// In bytes, not in units, and without the zero unit.
unsigned int XString::getSizeUtf16() const { return makeWide(true) ? wideTextSize() : 0; }

unsigned int XString::getSizeWideChar() const { return makeWide(kWideIsUtf16) ? wideTextSize() : 0; }

// Converts nothing, so the number depends on the form at hand: "abc" is 3 in UTF-8 and 6 in
// UTF-16.
unsigned int XString::getSizeAny() const {
    if (m_utf8Valid) return m_utf8.getSize();
    return m_ansiValid ? m_ansi.getSize() : wideTextSize();
}

// UTF-16 units in UTF-8 text, a piece at a time: a form of all of them may be too long.
static unsigned int countUnits(const char* p, const char* end, bool secure) {
    constexpr ptrdiff_t kPiece = 1 << 20;
    DataBuffer units;
    units.m_secure = secure;
    unsigned int count = 0;
    while (p < end) {
        // A piece must not end inside a character, whose halves would be converted separately. So
        // the end moves on past continuation bytes, and past a mark that would open the next
        // piece.
        const char* next = p + std::min(end - p, kPiece);
        while (next < end && ((*next & 0xC0) == 0x80 || utf8Mark(next, static_cast<unsigned int>(end - next)))) ++next;
        units.clear();
        convertText(kUtf8, kNativeUtf16, p, static_cast<unsigned int>(next - p), units);
        // Bytes to UTF-16 units.
        count += units.getSize() / 2;
        p = next;
    }
    return count;
}

// Goes on where the last count ended, so that a text may be measured after each of many appends.
unsigned int XString::countUtf8() const {
    const unsigned int size = m_utf8.getSize();
    // With "abc" counted as 3, an appended "é" leaves two new bytes. Only those are converted,
    // which gives one unit and a total of 4.
    const char* added = m_utf8.getString() + m_countedBytes;
    // A mark must not open what is converted, here or in a piece: it would be lost.
    if (m_countedBytes == 0 || (*added & 0xC0) == 0x80 || utf8Mark(added, size - m_countedBytes)) {
        // A continuation byte at the front means that the last count ended inside a character, so
        // its number can't be built on.
        m_countedUnits = m_countedBytes = 0;
        added = m_utf8.getString();
    }
    const unsigned int n = size - m_countedBytes;
    if (asciiOnly(added, n)) {
        // One byte, one unit.
        m_countedUnits += n;
    } else if (m_countedBytes == 0 && makeWide(true)) {
        // A first count makes the whole UTF-16 form, which later readers can use too. If that
        // can't be made, the pieces are counted instead.
        m_countedUnits = wideTextSize() / 2;
    } else {
        m_countedUnits += countUnits(added, added + n, m_secure);
    }
    m_countedBytes = size;
    return m_countedUnits;
}

unsigned int XString::getNumChars() const {
    if (!m_wideValid) {
        // Here each byte is a character, so no conversion is needed.
        if (m_ansiValid && isSingleByteAnsi(Psdk::getAnsiCodePage())) return m_ansi.getSize();
        if (m_utf8Valid) return countUtf8();
        if (!makeWide(true)) return 0;
    }
    // Counts units of the wide form that is there: U+1F600 is two in UTF-16 and one in UTF-32.
    return wideTextSize() / (m_wideIsUtf16 ? 2 : 4);
}

// ---- Statics and relatives ----

void XString::ansiToUtf8Db(const char* s, DataBuffer& out) {
    unsigned int n = 0;
    // A null or overlong text leaves the result empty.
    if (s && lengthOf(s, n)) return ansiToUtf8DbN(s, n, out);
    out.clear();
}

void XString::ansiToUtf8DbN(const char* s, unsigned int n, DataBuffer& out) {
    out.clear();
    // Suits a text that is nearly all ASCII: 1600 bytes ask for room for 1704.
    uint64_t room = static_cast<uint64_t>(n) + n / 16 + 4;
    if (!s || n == 0 || !out.getAppendPtr(static_cast<unsigned int>(std::min<uint64_t>(room, UINT32_MAX)))) return;
    int ansi = Psdk::getAnsiCodePage();
    if (keepsAscii(ansi) && asciiOnly(s, n)) {
        out.append(s, n);
    } else {
        convertText(ansi, kUtf8, s, n, out);
    }
}

_tsXString::~_tsXString() {
    // Entering and leaving waits until a thread that is still inside has finished. No new use may
    // begin by then, as the lock doesn't prevent it.
    enterCriticalSection();
    leaveCriticalSection();
}

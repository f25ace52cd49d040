// Raw header text to fields: where it ends, which charset it is in, and its lines.
#include <algorithm>

#include "core/base/InputLimits.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"
#include "mime/header/_zvContentType.h"
#include "mime/header/MimeHeader.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

static constexpr int kKoi8R = 20866, kKoi8U = 21866;

class MimeHeader::Loader {
  public:
    // `text` is the header with whatever follows it.
    Loader(MimeHeader& target, Text header, Text text, LogBase& log)
        : m_target(target), m_header(header), m_text(text), m_log(log) {}

    static Text findHeader(Text text, Text terminator, LogBase& log);
    void load(int knownCodePage, const char* charsetClue);

  private:
    void note(const char* text) const {
        if (m_log.m_verboseLogging) m_log.LogInfo(text);
    }
    int codePageOfFirstWord() const;
    int guessCodePage(const char* charsetClue) const;
    int codePageNamedInHeader() const;
    int codePageNamedAnywhere() const;
    int likeliestLocalCodePage() const;
    bool convertsFrom(int codePage) const;
    bool testCodePage(const char* charsetName, int codePage) const;
    void readLines();
    bool completeField();
    void convertRaw(StringBuffer& text) const;
    void convertPending();
    bool appendMf_noDupContentType(MimeField* field);
    void finishContentType();

    MimeHeader& m_target;
    Text m_header;
    const Text m_text;
    LogBase& m_log;
    bool m_is7bit = true;
    StringBuffer m_pending;  // the field whose lines are being collected
    int m_contentTypeIndex = -1;
};

Text MimeHeader::Loader::findHeader(Text text, Text terminator, LogBase& log) {
    size_t end = find(text, terminator);
    if (end != npos) return text.substr(0, end);

    const char* note = "No end-of-header double CRLF found.";
    const size_t twoLineFeeds = find(text, "\n\n");
    if ((end = find(text, "\n\r\n")) != npos) {
        note = "Found LFCRLF to terminate MIME header, but not CRLFCRLF.";
    } else if ((end = find(text, "\r\n\r")) != npos) {
        note = "Found CRLFCR to terminate MIME header, but not CRLFCRLF.";
    } else if (twoLineFeeds != npos) {
        note = "Found LFLF to terminate MIME header, but not CRLFCRLF.";
    } else {
        end = std::min(find(text, "\r\r"), find(text, "\n\r"));
    }
    if (log.m_verboseLogging) log.LogInfo(note);
    return text.substr(0, std::min(end, twoLineFeeds));
}

// ---- The charset ----

bool MimeHeader::Loader::convertsFrom(int codePage) const {
    DataBuffer utf8;
    return convertWhole(codePage, kUtf8, m_header, utf8);
}

bool MimeHeader::Loader::testCodePage(const char* charsetName, int codePage) const {
    return containsNoCase(m_text, charsetName) && convertsFrom(codePage);
}

int MimeHeader::Loader::codePageOfFirstWord() const {
    const size_t start = find(m_header, "=?");
    const size_t end = start == npos ? npos : m_header.find('?', start + 2);
    return end == npos ? 0 : codePageOf(m_header.substr(start + 2, end - start - 2));
}

int MimeHeader::Loader::codePageNamedInHeader() const {
    const auto digitAfter = [this](size_t at) { return at < m_header.size() ? m_header[at] - '0' : -1; };
    int codePage = 0;
    size_t at;
    if ((at = findNoCase(m_header, "windows-125")) != npos) {
        const int digit = digitAfter(at + strlen("windows-125"));
        if (digit >= 0 && digit <= 8) codePage = 1250 + digit;
    } else if ((at = findNoCase(m_header, "iso-8859-")) != npos) {
        const int digit = digitAfter(at + strlen("iso-8859-"));
        if (digit >= 1 && digit <= 8) codePage = 28590 + digit;
    } else if (containsNoCase(m_header, "koi8-r")) {
        codePage = kKoi8R;
    } else if (containsNoCase(m_header, "koi8-u")) {
        codePage = kKoi8U;
    }
    return codePage && convertsFrom(codePage) ? codePage : 0;
}

int MimeHeader::Loader::codePageNamedAnywhere() const {
    struct Named {
        const char* name;
        int codePage;
    };
    static const Named asian[] = {
        {"GB2312", 936},      {"shift_jis", 932}, {"Windows-31J", 932}, {"ks_c_5601-1987", 949},
        {"windows-874", 874}, {"big5", 950},      {"gbk", 936},         {"euc-kr", 51949}};
    for (const Named& charset : asian) {
        if (testCodePage(charset.name, charset.codePage)) return charset.codePage;
    }

    struct Family {
        const char* stem;
        const char* endings;
        int base;
    };
    static const Family families[] = {{"iso-8859-", "23456789", 28590}, {"windows-125", "01234567", 1250}};
    for (const Family& family : families) {
        if (!containsNoCase(m_text, family.stem)) continue;
        for (const char* digit = family.endings; *digit; digit++) {
            StringBuffer name(family.stem);
            name.appendChar(*digit);
            const int codePage = family.base + (*digit - '0');
            if (testCodePage(name.getString(), codePage)) return codePage;
        }
    }
    if (testCodePage("koi8-r", kKoi8R)) return kKoi8R;
    return testCodePage("koi8-u", kKoi8U) ? kKoi8U : 0;
}

int MimeHeader::Loader::likeliestLocalCodePage() const {
    if (isMostlyUtf8(m_header)) {
        note("Probably utf-8");
        return kUtf8;
    }
    // A wrong letter can be made out, one that is gone can't.
    const int guesses[] = {Psdk::getAnsiCodePage(), kWindows1252, kLatin1};
    const int* fitting = std::find_if(std::begin(guesses), std::end(guesses),
                                      [this](int guess) { return guess != kUtf8 && convertsFrom(guess); });
    return fitting == std::end(guesses) ? 0 : *fitting;
}

int MimeHeader::Loader::guessCodePage(const char* charsetClue) const {
    if (isUtf8(m_header)) return kUtf8;
    if (const int named = codePageNamedInHeader()) return named;
    if (const int named = codePageNamedAnywhere()) return named;
    const int clue = codePageOf(textOf(charsetClue));
    if (!clue || isWideCodePage(clue)) return likeliestLocalCodePage();
    if (m_log.m_verboseLogging) m_log.LogData("usingCharsetClue", charsetClue);
    return clue;
}

void MimeHeader::Loader::load(int knownCodePage, const char* charsetClue) {
    m_is7bit = is7bit(m_header);
    const bool hasWords = hasQBIndicators(m_header);
    int codePage = 0;
    if (hasWords) {
        codePage = !m_is7bit && isUtf8(m_header) ? kUtf8 : codePageOfFirstWord();
    } else if (m_is7bit) {
        note("Header is entirely 7-bit with no Q or B encodings");
    } else {
        codePage = knownCodePage ? knownCodePage : guessCodePage(charsetClue);
    }

    DataBuffer converted;
    const bool mayBeJapanese = codePage == kIso2022Jp || (m_is7bit && !hasWords);
    if (mayBeJapanese && contains(m_header, '\x1B') && (contains(m_header, "\x1B$B") || contains(m_header, "\x1B(B"))) {
        note("Detected raw iso-2022-jp in header.");
        convertWhole(kIso2022JpAnyForm, kUtf8, m_header, converted);
        m_header = textOf(converted);
        codePage = kUtf8;
    }
    if (m_log.m_verboseLogging) m_log.LogDataLong("FinalCodePageDecision", codePage);
    m_target.m_detectedCP = codePage;
    readLines();
    finishContentType();
}

// ---- The fields ----

// Some mailers forget the blank before a parameter that has a line of its own.
static bool isParameterOf(Text field, Text line) {
    const size_t end = line.find_first_of("=:");
    return endsWith(trimmedRight(field), ";") && end != npos && line[end] == '=';
}

void MimeHeader::Loader::readLines() {
    const bool hasCr = contains(m_header, '\r');
    size_t lineFeed = 0;
    for (size_t start = 0, end; start < m_header.size(); start = end + 1) {
        if (lineFeed <= start) lineFeed = std::min(m_header.find('\n', start), m_header.size());
        end = hasCr ? std::min(m_header.substr(0, lineFeed).find('\r', start), lineFeed) : lineFeed;
        const Text line = m_header.substr(start, end - start);
        if (line.empty() || isMboxLine(line)) continue;
        if (!isBlank(line[0]) && !isParameterOf(textOf(m_pending), line) && !completeField()) return;
        append(m_pending, line);
    }
    completeField();
}

void MimeHeader::Loader::convertRaw(StringBuffer& text) const {
    const int codePage = m_target.m_detectedCP;
    if (codePage == kUtf8 || text.is7bit(0)) return;
    if (text.replaceAllOccurances("\xEF\xBB\xBF", "")) return note("Detected utf-8 BOM in header field.");
    // A word may be in UTF-16; the header around it never is.
    text.convertEncoding(codePage && !isWideCodePage(codePage) ? codePage : Psdk::getAnsiCodePage(), kUtf8, m_log);
}

// Names are written as UTF-8, whatever the values around them are in. Converted again, they would grow on each saving.
void MimeHeader::Loader::convertPending() {
    if (m_is7bit) return;
    const Text line = textOf(m_pending), name = line.substr(0, line.find(':'));
    if (is7bit(name)) return convertRaw(m_pending);

    StringBuffer value, whole;
    append(value, line.substr(name.size()));
    convertRaw(value);
    DataBuffer converted;
    if (!isUtf8(name)) {
        for (int codePage : {m_target.m_detectedCP, kWindows1252, kLatin1}) {
            converted.clear();
            if (codePage > 0 && codePage != kUtf8 && !isWideCodePage(codePage) &&
                convertWhole(codePage, kUtf8, name, converted))
                break;
        }
    }
    append(whole, converted.empty() ? name : textOf(converted));
    whole.append(value);
    m_pending.takeSb(whole);
}

// False when memory is short, and at the limit.
bool MimeHeader::Loader::completeField() {
    if (m_pending.getSize() == 0) return true;
    const uint64_t mostFields = InputLimits::kHeaderFields + m_header.size() / InputLimits::kBytesOfFurtherField;
    if (static_cast<uint64_t>(m_target.getNumFields()) >= mostFields) {
        m_log.LogData("warning", "There are too many header fields for the size.  The rest is left out.");
        m_pending.weakClear();
        return false;
    }
    convertPending();
    MimeField* field = MimeField::createNewObject();
    if (field && !field->setMfContentsSb(m_pending, m_target.m_control, m_log)) {
        delete field;
    } else if (!field || !appendMf_noDupContentType(field)) {
        return failWith(m_log, "Out of memory allocating MimeField.");
    }
    m_pending.weakClear();
    return true;
}

// Of two the last one counts, in the first one's place. Other fields differ, but stored messages are read like this.
bool MimeHeader::Loader::appendMf_noDupContentType(MimeField* field) {
    const bool isContentType = field->nameEquals("content-type");
    if (isContentType && m_contentTypeIndex >= 0) {
        MimeField* earlier = m_target.getMimeField(m_contentTypeIndex);
        m_target.fields().setAt(m_contentTypeIndex, field);
        delete earlier;
        return true;
    }
    if (!m_target.appendMimeField(field)) return false;
    if (isContentType) m_contentTypeIndex = m_target.getNumFields() - 1;
    return true;
}

void MimeHeader::Loader::finishContentType() {
    const MimeField* field = m_target.getMimeField(m_contentTypeIndex);
    if (!field) return;
    const MimeControl& control = m_target.m_control;
    if (control.m_loadCharset && control.m_loadContentType) {
        control.m_loadContentType->loadFromMimeHeaderValue(field->getValue(), *control.m_loadCharset, m_log);
    }
    if (field->getValueSb().getSize() == 0) m_target.removeMimeFieldAtIndex(m_contentTypeIndex);
}

// ---- The header's members ----

void MimeHeader::loadMimeHeaderText(const char* text, const char* terminator, int knownCodePage,
                                    const char* charsetClue, LogBase& log) {
    loadMimeHeaderText(text, zvStrLen(text), terminator, knownCodePage, charsetClue, log);
}

void MimeHeader::loadMimeHeaderText(const char* text, unsigned int length, const char* terminator, int knownCodePage,
                                    const char* charsetClue, LogBase& log) {
    clear();
    if (!text) return;
    const Text whole(text, length);
    const Text header = Loader::findHeader(whole, terminator && *terminator ? terminator : "\r\n\r\n", log);
    Loader(*this, header, whole, log).load(knownCodePage, charsetClue);
}

void MimeHeader::loadWholeText(const char* header, unsigned int length, int knownCodePage, const char* charsetClue,
                               LogBase& log) {
    clear();
    if (header) Loader(*this, Text(header, length), Text(header, length), log).load(knownCodePage, charsetClue);
}

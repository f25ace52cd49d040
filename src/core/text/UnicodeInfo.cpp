/*
 * Sorts the UTF-16 units of a text into categories with a table of ranges, and picks a code page
 * from the counts. ExamineUnicode has to run first, as suggestCharset works with its counts and
 * m_numUnits. The preferred charset is tried by converting the text; after that the counts alone
 * decide, from the narrowest choice to the widest: none for ASCII, Western, Central European, a
 * single script, and at last UTF-8.
 */
#include "core/text/UnicodeInfo.h"

#include <algorithm>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogContextExitor.h"
#include "core/text/_zvCharset.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"
#include "core/text/kernels/UtfKernels.h"

// Each entry reaches up to the next one's first unit: 0105 belongs to 0104 and is kBaltic, since
// the next entry begins at 0106. The order must stay ascending for the binary search, and the
// first entry must be 0, so that every unit has a range. Halves of surrogate pairs fall under D7B0
// and count as kUnknown, two for each character.
const UnicodeInfo::Range UnicodeInfo::s_ranges[] = {
    {0x0000, kAscii},
    {0x0080, kLatin1},
    {0x0100, kBaltic},
    {0x0102, kCentralEuropean},
    {0x0104, kBaltic},
    {0x0106, kCentralEuropean},
    {0x010C, kBaltic},
    {0x010E, kCentralEuropean},
    {0x0112, kBaltic},
    {0x0114, kCentralEuropean},
    {0x0116, kBaltic},
    {0x0118, kCentralEuropean},
    {0x011E, kTurkish},
    {0x0120, kCentralEuropean},
    {0x0122, kBaltic},
    {0x0124, kCentralEuropean},
    {0x012A, kBaltic},
    {0x012C, kCentralEuropean},
    {0x012E, kBaltic},
    {0x0130, kCentralEuropean},
    {0x0136, kBaltic},
    {0x0138, kCentralEuropean},
    {0x013B, kBaltic},
    {0x013D, kCentralEuropean},
    {0x0141, kBaltic},
    {0x0145, kCentralEuropean},
    {0x014C, kBaltic},
    {0x014E, kCentralEuropean},
    {0x0152, kLatin1},
    {0x0154, kCentralEuropean},
    {0x015A, kBaltic},
    {0x015C, kCentralEuropean},
    {0x0160, kLatin1},
    {0x0162, kCentralEuropean},
    {0x016A, kBaltic},
    {0x016C, kCentralEuropean},
    {0x0172, kBaltic},
    {0x0174, kCentralEuropean},
    {0x0178, kLatin1},
    {0x0179, kBaltic},
    {0x017F, kCentralEuropean},
    {0x0192, kLatin1},
    {0x0193, kCentralEuropean},
    {0x02C6, kLatin1},
    {0x02C7, kCentralEuropean},
    {0x02DC, kLatin1},
    {0x02DD, kCentralEuropean},
    {0x0300, kVietnamese},
    {0x0302, kNotCounted},
    {0x0303, kVietnamese},
    {0x0304, kNotCounted},
    {0x0309, kVietnamese},
    {0x030A, kNotCounted},
    {0x0323, kVietnamese},
    {0x0324, kUnknown},
    {0x0370, kGreek},
    {0x0400, kCyrillic},
    {0x0500, kUnknown},
    {0x0590, kHebrew},
    {0x0600, kArabic},
    {0x0700, kUnknown},
    {0x0900, kDevanagari},
    {0x0980, kBengali},
    {0x0A00, kGurmukhi},
    {0x0A80, kGujarati},
    {0x0B00, kOriya},
    {0x0B80, kTamil},
    {0x0C00, kTelugu},
    {0x0C80, kKannada},
    {0x0D00, kMalayalam},
    {0x0D80, kSinhala},
    {0x0E00, kThai},
    {0x0E80, kLao},
    {0x0F00, kTibetan},
    {0x1000, kMyanmar},
    {0x10A0, kGeorgian},
    {0x1100, kKorean},
    {0x1200, kUnknown},
    {0x1E00, kVietnamese},
    {0x1F00, kUnknown},
    {0x2013, kLatin1},
    {0x2015, kUnknown},
    {0x2018, kLatin1},
    {0x201B, kUnknown},
    {0x201C, kLatin1},
    {0x201F, kUnknown},
    {0x2020, kLatin1},
    {0x2023, kUnknown},
    {0x2026, kLatin1},
    {0x2027, kUnknown},
    {0x2030, kLatin1},
    {0x2031, kUnknown},
    {0x2039, kLatin1},
    {0x203B, kUnknown},
    {0x2122, kLatin1},
    {0x2123, kUnknown},
    {0x25A0, kNotCounted},
    {0x2700, kUnknown},
    {0x2F00, kJapanese},
    {0x2FE0, kUnknown},
    {0x3000, kNotCounted},
    {0x3040, kJapanese},
    {0x3100, kUnknown},
    {0x3200, kNotCounted},
    {0x3300, kUnknown},
    {0x3400, kChinese},
    {0x4DC0, kUnknown},
    {0x4E00, kChinese},
    {0x9FB0, kUnknown},
    {0xAC00, kKorean},
    {0xD7B0, kUnknown},
    {0xFE20, kNotCounted},
    {0xFE70, kUnknown},
    {0xFF00, kNotCounted},
    {0xFFF0, kUnknown},
};
const int UnicodeInfo::s_numRanges = sizeof s_ranges / sizeof s_ranges[0];

void UnicodeInfo::ExamineUnicode(const void* utf16, int numUnits) {
    memset(m_counts, 0, sizeof m_counts);
    m_numUnits = numUnits;
    if (!utf16) return;
    // Neighbours mostly belong to the same range.
    const Range* const end = s_ranges + s_numRanges;
    // Stays from one unit to the next, so a search is needed only where the text changes its
    // range.
    const Range* range = s_ranges;
    const unsigned char* p = static_cast<const unsigned char*>(utf16);
    for (int i = 0; i < numUnits; ++i, p += 2) {
        const unsigned int unit = loadUnit(p);
        // The last range has no successor to compare with, hence the test against `end`.
        if (unit < range->first || (range + 1 < end && unit >= range[1].first)) {
            // upper_bound finds the first range that begins behind the unit, so the one before it
            // holds the unit. As the table begins at 0, there is always one before.
            range =
                std::upper_bound(s_ranges, end, unit, [](unsigned int u, const Range& r) { return u < r.first; }) - 1;
        }
        // kNotCounted is an index as well: it equals kNumCategories, and the array has one more
        // place for it.
        ++m_counts[range->category];
    }
}

int UnicodeInfo::GetCount(int category) const {
    // The place of kNotCounted is outside the bounds, too, and gives 0.
    return category >= 0 && category < kNumCategories ? m_counts[category] : 0;
}

static bool fits(const _zvCharset& charset, const DataBuffer& utf8, LogBase& log) {
    DataBuffer converted;
    // Code page 0, which an unknown name leaves, never fits. Otherwise the whole text is converted
    // on trial, and only the answer is used, not the bytes.
    return charset.getCodePage() &&
           EncodingConvert().EncConvert(kUtf8, charset.getCodePage(), utf8.getData2(), utf8.getSize(), converted, log);
}

void UnicodeInfo::suggestCharset(_zvCharset& out, const char* preferred, const DataBuffer& utf8, LogBase& log) const {
    if (preferred) {
        _zvCharset charset;
        // The answer can be ignored, because an unknown name leaves code page 0 and is turned down
        // below.
        charset.setByName(preferred);
        if (log.m_verboseLogging) {
            log.LogData("preferredCharset", preferred);
            log.LogDataLong("preferredCodePage", charset.getCodePage());
        }
        if (fits(charset, utf8, log)) {
            // Only the code page is handed on. A "bom-" or "no-bom-" in the preferred name doesn't
            // reach `out`, whose mode stays as it was.
            out.setByCodePage(charset.getCodePage());
            return;
        }
    }
    // Also true of an empty text, with 0 on both sides. A preferred charset that fits has been
    // taken before this, even for plain ASCII.
    if (m_counts[kAscii] == m_numUnits) {
        out.clear();
        return;
    }
    const int western = m_counts[kAscii] + m_counts[kLatin1];
    // Curly quotes are among these, though the charset lacks them: an e-mail that has some is then written in UTF-8.
    if (western == m_numUnits) return out.setByCodePage(28591);
    // The sum reaches m_numUnits only when no unit is of another category. With 9 ASCII letters
    // and one U+0151 it is 9 + 0 + 1 = 10, so 28592 is taken. A single Baltic letter or
    // ideographic space leads on to suggestByScript.
    if (western + m_counts[kCentralEuropean] == m_numUnits) return out.setByCodePage(28592);
    if (log.m_verboseLogging) logCounts(log);
    out.setByCodePage(suggestByScript());
}

void UnicodeInfo::logCounts(LogBase& log) const {
    static constexpr struct {
        int category;
        const char* name;
    } labels[] = {{kChinese, "NumChinese"}, {kJapanese, "NumJapanese"}, {kLatin1, "NumLatin1"},
                  {kGreek, "NumGreek"},     {kHebrew, "NumHebrew"},     {kArabic, "NumArabic"},
                  {kThai, "NumThai"},       {kCyrillic, "NumCyrillic"}, {kCentralEuropean, "NumCentralEuropean"},
                  {kAscii, "NumAscii"},     {kUnknown, "NumUnknown"}};
    LogContextExitor context(log, "SuggestCharset");
    for (const auto& label : labels) {
        // Categories that don't occur are left out, and not every category has a label.
        if (m_counts[label.category]) log.LogDataLong(label.name, m_counts[label.category]);
    }
}

// A charset of one script, when there is only one beside ASCII. Japanese and Korean texts have ideographs, too.
int UnicodeInfo::suggestByScript() const {
    // The order matters, as the first category that occurs gives the code page. Kana and Hangul
    // come before the ideographs, so three kana and two ideographs give Shift-JIS, not GBK.
    static constexpr struct {
        int category, codePage;
    } choices[] = {{kJapanese, kShiftJis}, {kKorean, kUhc},    {kChinese, kGbk}, {kHebrew, 28598},
                   {kArabic, 28596},       {kCyrillic, 28595}, {kGreek, 28597},  {kThai, 874}};
    int numScripts = 0, codePage = 0;
    for (const auto& choice : choices) {
        if (!m_counts[choice.category]) continue;
        // Ideographs don't count as a script of their own, or Japanese text with kana and
        // ideographs would pass for mixed.
        if (choice.category != kChinese) ++numScripts;
        if (!codePage) codePage = choice.codePage;
    }
    // Kana beside Hangul make two scripts, and one accented Latin letter is enough as well: both
    // end in UTF-8. So does a text for which no choice was found, where codePage is still 0.
    const bool mixed = numScripts > 1 || m_counts[kLatin1] || m_counts[kCentralEuropean];
    return codePage && !mixed ? codePage : kUtf8;
}

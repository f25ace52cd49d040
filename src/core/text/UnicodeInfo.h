#pragma once

#include <cstdint>

class DataBuffer;
class LogBase;
class _zvCharset;

// Counts the characters of a text by script, and suggests a charset that holds it.
class UnicodeInfo {
  public:
    enum Category {
        kLatin1,  // with the curly quotes, dashes and letters that Windows-1252 adds
        kGreek,
        kHebrew,
        kArabic,
        kJapanese,  // kana
        kKorean,
        kChinese,  // ideographs of any language
        kThai,
        kCyrillic,
        kCentralEuropean,
        kAscii,
        kVietnamese,
        kDevanagari,
        kBengali,
        kGurmukhi,
        kGujarati,
        kOriya,
        kTamil,
        kTelugu,
        kKannada,
        kMalayalam,
        kSinhala,
        kLao,
        kTibetan,
        kMyanmar,
        kGeorgian,
        kTurkish,
        kBaltic,
        kUnknown,
        kNumCategories
    };

    virtual ~UnicodeInfo() {}

    // Units in the machine's byte order, at any address. Replaces the counts of an earlier text.
    void ExamineUnicode(const void* utf16, int numUnits);
    int GetCount(int category) const;

    // For the text that was examined, given once more as UTF-8. The preferred charset, which may be null, is taken when
    // it holds the text. ASCII text needs none: `out` is cleared.
    void suggestCharset(_zvCharset& out, const char* preferred, const DataBuffer& utf8, LogBase& log) const;

  private:
    // From this unit to the next range's.
    struct Range {
        uint16_t first;
        unsigned char category;
    };
    static const Range s_ranges[];
    static const int s_numRanges;
    static constexpr int kNotCounted = kNumCategories;  // marks and symbols that any text may have

    void logCounts(LogBase& log) const;
    int suggestByScript() const;

    int m_numUnits = 0;
    int m_counts[kNumCategories + 1] = {};
};

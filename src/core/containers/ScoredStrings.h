#pragma once

#include "core/base/ZelvaneQSorter.h"
#include "core/containers/ExtPtrArray.h"
#include "core/strings/StringBuffer.h"

// A text with a score.
class IntStr : public NonRefCountedObj {
  public:
    int m_score = 0;
    StringBuffer m_text;
};

// Texts to be ranked by their scores, such as mail exchangers.
class ScoredStrings : public ZelvaneQSorter {
  public:
    ScoredStrings() { m_strings.m_ownsObjects = true; }

    void SetScore(int score, const char* text);  // adds an element, also for a text that is there already
    void sortScoredStrings(bool ascending);
    int qsortCompare(int how, const void* a, const void* b) override;

    ExtPtrArray m_strings;  // of IntStr
};

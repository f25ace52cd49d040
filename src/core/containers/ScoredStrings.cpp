/*
 * Collects texts with integer scores and puts them in order of score, up or down. The sort gets
 * this object as its comparer together with a direction code, which qsortCompare reads as `how`.
 */
#include "core/containers/ScoredStrings.h"

#include <new>

static constexpr int kAscending = 10;
static constexpr int kDescending = 11;

void ScoredStrings::SetScore(int score, const char* text) {
    auto* element = new (std::nothrow) IntStr;
    if (!element) return;
    element->m_score = score;
    // A failed copy skips the append, so the element deleted here is never one that the array
    // holds.
    if (!element->m_text.appendMinSize(text) || !m_strings.appendPtr(element)) ZelvaneObject::deleteObject(element);
}

void ScoredStrings::sortScoredStrings(bool ascending) {
    m_strings.sortExtArray(ascending ? kAscending : kDescending, *this);
}

int ScoredStrings::qsortCompare(int how, const void* a, const void* b) {
    const IntStr* left = a ? *static_cast<const IntStr* const*>(a) : nullptr;
    const IntStr* right = b ? *static_cast<const IntStr* const*>(b) : nullptr;
    if (!left || !right) return 0;
    int order = (left->m_score > right->m_score) - (left->m_score < right->m_score);
    return how == kAscending ? order : how == kDescending ? -order : 0;
}

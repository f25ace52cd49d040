#pragma once

#include "core/containers/ExtIntArray.h"

// Where fields of a delimited text stand that somebody has passed: the last one, and every 64th. So the way to any of
// them is short, in whatever order they are read. Its owner forgets places when the text in front of them changes.
class FieldPlaces {
  public:
    struct Place {
        unsigned int number = 0;
        unsigned int start = 0;
    };

    // The nearest known one that isn't behind field n.
    Place before(unsigned int n) const {
        const int mark =
            static_cast<int>(n / kStep) < m_marks.getSize() ? static_cast<int>(n / kStep) : m_marks.getSize();
        const unsigned int number = static_cast<unsigned int>(mark) * kStep;
        if (m_last.number <= n && m_last.number >= number) return m_last;
        return mark == 0 ? Place() : Place{number, static_cast<unsigned int>(m_marks.elementAt(mark - 1))};
    }
    // To be told of every field on a way that `before` began.
    void pass(unsigned int number, unsigned int start) {
        if (number % kStep == 0 && number / kStep == static_cast<unsigned int>(m_marks.getSize()) + 1)
            m_marks.append(static_cast<int>(start));
    }
    void stopAt(unsigned int number, unsigned int start) { m_last = {number, start}; }
    void forgetBehind(unsigned int n) {
        while (static_cast<unsigned int>(m_marks.getSize()) * kStep > n) m_marks.pop();
        if (m_last.number > n) m_last = {};
    }

  private:
    static constexpr unsigned int kStep = 64;

    Place m_last;
    ExtIntArray m_marks;  // the starts of the fields 64, 128 …
};

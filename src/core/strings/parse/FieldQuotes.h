#pragma once

// What the bytes of a delimited record are, told one after another. A field is in double quotes when it begins with
// one, blanks in front of it aside. Any other quote is a letter, as in 19", but for the doubled one within quotes. A
// backslash makes the next byte a letter. Those who read other records than tables let quotes open anywhere.
class FieldQuotes {
  public:
    enum Opening { kAtStart, kAnywhere };
    FieldQuotes(bool quotes, bool escapes, Opening opening = kAtStart)
        : m_quotes(quotes), m_escapes(escapes), m_opening(opening) {}

    enum Meaning { kLetter, kEscapedLetter, kQuote, kBackslash };  // the last two are no part of the value
    Meaning read(char c) {
        const State before = m_state;
        if (m_isEscaped) {
            m_isEscaped = false;
            if (before != kQuoted) m_state = kPlain;
            return kEscapedLetter;
        }
        if (m_escapes && c == '\\') {
            m_isEscaped = true;
            return kBackslash;
        }
        if (m_quotes && c == '"' && (before != kPlain || m_opening == kAnywhere)) {
            m_state = before == kQuoted ? kBehindQuote : kQuoted;
            return before == kBehindQuote ? kLetter : kQuote;
        }
        if (before == kBehindQuote || (before == kStart && c != ' ' && c != '\t')) m_state = kPlain;
        return kLetter;
    }

    // Whether a delimiter that comes next ends the field. The next one begins then.
    bool mayEnd() const { return !m_isEscaped && m_state != kQuoted; }
    void beginField() { m_state = kStart; }

    enum State : unsigned char { kStart, kPlain, kQuoted, kBehindQuote };
    State state() const { return m_state; }
    bool mayOpen() const { return m_state == kStart || m_state == kBehindQuote; }
    bool isEscaped() const { return m_isEscaped; }
    void goOnFrom(State state) { m_state = state; }

  private:
    const bool m_quotes, m_escapes;
    const Opening m_opening;
    bool m_isEscaped = false;
    State m_state = kStart;
};

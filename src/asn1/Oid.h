#pragma once

class StringBuffer;

// An object identifier of at most ten arcs, as the code that builds a DigestInfo passes it on. Elsewhere identifiers
// travel as dotted text.
class Oid {
  public:
    static constexpr int kMaxArcs = 10;

    // Answers the count; 0, with nothing changed, for none or too many.
    int setByLongs(const unsigned int* arcs, int count);
    // Reads arcs as long as there are any. Too many leave it empty; null changes nothing.
    void setByString(const char* text);
    void getString(StringBuffer& out) const;  // appends
    int get_Count() const { return m_count; }
    const unsigned int* getLongs() const { return m_arcs; }

  private:
    unsigned int m_arcs[kMaxArcs] = {};
    int m_count = 0;
};

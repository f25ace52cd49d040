#pragma once

#include <zlib.h>

// One raw deflate stream of the zlib core. Give it input with start, then call next until nothing is pending.
class ZeeStream {
  public:
    // What must be in the output once nothing is pending: whatever there is so far; everything, so that it decodes
    // without later data; or the end of the stream, too.
    enum Goal { kAsItComes = Z_NO_FLUSH, kDecodable = Z_FULL_FLUSH, kEnded = Z_FINISH };

    ZeeStream() = default;
    ~ZeeStream();
    ZeeStream(const ZeeStream&) = delete;
    ZeeStream& operator=(const ZeeStream&) = delete;

    // Levels are 0 to 9; any other counts as 6. May be called again for the next stream, which costs less than another
    // object.
    bool initialize(int level, bool computeAdler);

    // The input must stay until nothing is pending; only then the level may change.
    void start(const void* input, unsigned int n, Goal goal);
    void start(const void* input, unsigned int n, Goal goal, int level);
    // Fills the room given and tells how much of it was needed. False when a stream that has ended gets more input.
    bool next(unsigned char* out, unsigned int room, unsigned int& produced);
    bool isPending() const { return m_pending; }

    unsigned int adler() const { return m_adler; }  // of all input

  private:
    z_stream m_core{};
    bool m_started = false;
    bool m_pending = false;
    int m_startLevel = 0;  // or -1, when it has changed since
    Goal m_goal = kAsItComes;
    int m_level = 0;
    int m_nextLevel = 0;
    bool m_computeAdler = false;
    unsigned int m_adler = 1;
};

#pragma once

class StringBuffer;

// Boundaries of multipart entities and form data.
class BoundaryGen {
  public:
    virtual ~BoundaryGen() = default;

    // Replaces `out` by 36 characters. Nobody compares them with the content: they can't be foreseen.
    static void generateBoundary(StringBuffer& out);
};

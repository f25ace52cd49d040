#pragma once

class StringBuffer;

// Random identifiers: MIME boundaries, Content-IDs, document ids.
class ZelvaneUuid {
  public:
    virtual ~ZelvaneUuid() = default;

    // Appends a version-4 UUID in lower case: 36 characters.
    static bool appendUuid(StringBuffer& out);
};

#pragma once

class StringBuffer;

// The process's table of named JSON texts: templates that objects load copies of. Threads share it. After the library's
// clean-up it stays closed.
class PredefinedJson {
  public:
    // Replaces `out`; false when there is no such name.
    static bool getPredefinedJson(const char* name, StringBuffer& out);
    // A text that is there already is replaced.
    static bool addPredefinedJson(const char* name, const StringBuffer& text);
    static void cleanupMemory();
};

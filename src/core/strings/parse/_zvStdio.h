#pragma once

// A small formatter and scanner in the manner of sprintf and sscanf, for fixed buffers. Every argument is passed by its
// address and must have exactly the size that its conversion names:
//
//   %s  a C string; scanning fills a StringBuffer     %d  int                      %u %x %X  unsigned int
//   %b  unsigned char                                 %w  unsigned short (formatting only)
//   %o  unsigned int (scanning only)
//
// A width cuts longer texts ("%2d" of 123 writes 12); with a leading 0 it also fills numbers up with zeros. Any other
// letter after a % is copied as it stands, and uses up an argument all the same.
class _zvStdio {
  public:
    virtual ~_zvStdio() = default;

    // Writes at most cap bytes, the terminator included. A conversion without an argument ends the text.
    static void _zvSprintf(char* buf, unsigned int cap, const char* format, int count, const void* const* args);

    static void _zvSprintf1(char* buf, unsigned int cap, const char* format, const void* a1) {
        const void* args[] = {a1};
        _zvSprintf(buf, cap, format, 1, args);
    }
    static void _zvSprintf2(char* buf, unsigned int cap, const char* format, const void* a1, const void* a2) {
        const void* args[] = {a1, a2};
        _zvSprintf(buf, cap, format, 2, args);
    }
    static void _zvSprintf3(char* buf, unsigned int cap, const char* format, const void* a1, const void* a2,
                            const void* a3) {
        const void* args[] = {a1, a2, a3};
        _zvSprintf(buf, cap, format, 3, args);
    }
    static void _zvSprintf4(char* buf, unsigned int cap, const char* format, const void* a1, const void* a2,
                            const void* a3, const void* a4) {
        const void* args[] = {a1, a2, a3, a4};
        _zvSprintf(buf, cap, format, 4, args);
    }
    static void _zvSprintf5(char* buf, unsigned int cap, const char* format, const void* a1, const void* a2,
                            const void* a3, const void* a4, const void* a5) {
        const void* args[] = {a1, a2, a3, a4, a5};
        _zvSprintf(buf, cap, format, 5, args);
    }
    static void _zvSprintf6(char* buf, unsigned int cap, const char* format, const void* a1, const void* a2,
                            const void* a3, const void* a4, const void* a5, const void* a6) {
        const void* args[] = {a1, a2, a3, a4, a5, a6};
        _zvSprintf(buf, cap, format, 6, args);
    }
    static void _zvSprintf7(char* buf, unsigned int cap, const char* format, const void* a1, const void* a2,
                            const void* a3, const void* a4, const void* a5, const void* a6, const void* a7) {
        const void* args[] = {a1, a2, a3, a4, a5, a6, a7};
        _zvSprintf(buf, cap, format, 7, args);
    }

    // Answers how many outputs were stored; the rest is left untouched. White space in the format matches any run of
    // it, also none.
    static int _zvSscanf(const char* input, const char* format, int count, void* const* outs);

    static int _zvSscanf1(const char* input, const char* format, void* o1) {
        void* outs[] = {o1};
        return _zvSscanf(input, format, 1, outs);
    }
    static int _zvSscanf2(const char* input, const char* format, void* o1, void* o2) {
        void* outs[] = {o1, o2};
        return _zvSscanf(input, format, 2, outs);
    }
    static int _zvSscanf3(const char* input, const char* format, void* o1, void* o2, void* o3) {
        void* outs[] = {o1, o2, o3};
        return _zvSscanf(input, format, 3, outs);
    }
    static int _zvSscanf4(const char* input, const char* format, void* o1, void* o2, void* o3, void* o4) {
        void* outs[] = {o1, o2, o3, o4};
        return _zvSscanf(input, format, 4, outs);
    }
    static int _zvSscanf5(const char* input, const char* format, void* o1, void* o2, void* o3, void* o4, void* o5) {
        void* outs[] = {o1, o2, o3, o4, o5};
        return _zvSscanf(input, format, 5, outs);
    }
    static int _zvSscanf6(const char* input, const char* format, void* o1, void* o2, void* o3, void* o4, void* o5,
                          void* o6) {
        void* outs[] = {o1, o2, o3, o4, o5, o6};
        return _zvSscanf(input, format, 6, outs);
    }
    static int _zvSscanf7(const char* input, const char* format, void* o1, void* o2, void* o3, void* o4, void* o5,
                          void* o6, void* o7) {
        void* outs[] = {o1, o2, o3, o4, o5, o6, o7};
        return _zvSscanf(input, format, 7, outs);
    }
    static int _zvSscanf8(const char* input, const char* format, void* o1, void* o2, void* o3, void* o4, void* o5,
                          void* o6, void* o7, void* o8) {
        void* outs[] = {o1, o2, o3, o4, o5, o6, o7, o8};
        return _zvSscanf(input, format, 8, outs);
    }

  private:
    static unsigned int sprintfArg(char* out, unsigned int room, const char*& format, const void* arg);
    static bool consumeArg(const char*& input, const char*& format, void* out);
};

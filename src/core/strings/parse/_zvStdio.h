#pragma once

#include <initializer_list>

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
        write(buf, cap, format, {a1});
    }
    static void _zvSprintf2(char* buf, unsigned int cap, const char* format, const void* a1, const void* a2) {
        write(buf, cap, format, {a1, a2});
    }
    static void _zvSprintf3(char* buf, unsigned int cap, const char* format, const void* a1, const void* a2,
                            const void* a3) {
        write(buf, cap, format, {a1, a2, a3});
    }
    static void _zvSprintf4(char* buf, unsigned int cap, const char* format, const void* a1, const void* a2,
                            const void* a3, const void* a4) {
        write(buf, cap, format, {a1, a2, a3, a4});
    }
    static void _zvSprintf5(char* buf, unsigned int cap, const char* format, const void* a1, const void* a2,
                            const void* a3, const void* a4, const void* a5) {
        write(buf, cap, format, {a1, a2, a3, a4, a5});
    }
    static void _zvSprintf6(char* buf, unsigned int cap, const char* format, const void* a1, const void* a2,
                            const void* a3, const void* a4, const void* a5, const void* a6) {
        write(buf, cap, format, {a1, a2, a3, a4, a5, a6});
    }
    static void _zvSprintf7(char* buf, unsigned int cap, const char* format, const void* a1, const void* a2,
                            const void* a3, const void* a4, const void* a5, const void* a6, const void* a7) {
        write(buf, cap, format, {a1, a2, a3, a4, a5, a6, a7});
    }

    // Answers how many outputs were stored; the rest is left untouched. White space in the format matches any run of
    // it, also none.
    static int _zvSscanf(const char* input, const char* format, int count, void* const* outs);

    static int _zvSscanf1(const char* input, const char* format, void* o1) { return read(input, format, {o1}); }
    static int _zvSscanf2(const char* input, const char* format, void* o1, void* o2) {
        return read(input, format, {o1, o2});
    }
    static int _zvSscanf3(const char* input, const char* format, void* o1, void* o2, void* o3) {
        return read(input, format, {o1, o2, o3});
    }
    static int _zvSscanf4(const char* input, const char* format, void* o1, void* o2, void* o3, void* o4) {
        return read(input, format, {o1, o2, o3, o4});
    }
    static int _zvSscanf5(const char* input, const char* format, void* o1, void* o2, void* o3, void* o4, void* o5) {
        return read(input, format, {o1, o2, o3, o4, o5});
    }
    static int _zvSscanf6(const char* input, const char* format, void* o1, void* o2, void* o3, void* o4, void* o5,
                          void* o6) {
        return read(input, format, {o1, o2, o3, o4, o5, o6});
    }
    static int _zvSscanf7(const char* input, const char* format, void* o1, void* o2, void* o3, void* o4, void* o5,
                          void* o6, void* o7) {
        return read(input, format, {o1, o2, o3, o4, o5, o6, o7});
    }
    static int _zvSscanf8(const char* input, const char* format, void* o1, void* o2, void* o3, void* o4, void* o5,
                          void* o6, void* o7, void* o8) {
        return read(input, format, {o1, o2, o3, o4, o5, o6, o7, o8});
    }

  private:
    static void write(char* buf, unsigned int cap, const char* format, std::initializer_list<const void*> args) {
        _zvSprintf(buf, cap, format, static_cast<int>(args.size()), args.begin());
    }
    static int read(const char* input, const char* format, std::initializer_list<void*> outs) {
        return _zvSscanf(input, format, static_cast<int>(outs.size()), outs.begin());
    }
    static unsigned int sprintfArg(char* out, unsigned int room, const char*& format, const void* arg);
    static bool consumeArg(const char*& input, const char*& format, void* out);
};

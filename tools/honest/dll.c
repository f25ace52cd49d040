// Has zv.py call the functions of the Windows DLL: dll.exe DLL PORT, under Wine. Each byte on standard input starts a
// thread, which takes calls over a connection of its own to that port of 127.0.0.1; the input's end ends the program.
#include <stdint.h>
#include <stdlib.h>
#include <string.h>
#include <winsock2.h>

enum { kArguments = 12, kText = -1, kDouble = -2 };

typedef struct {
    uint32_t size;     // of all this
    uint32_t offsets;  // a bit for each word that is one: it becomes a pointer
    int64_t wanted;    // how many bytes are wanted of what the result points to, or kText; or it is a kDouble
    // The folder, the function's name, its arguments, doubles by their bits. Without a name the first is the result.
    union {
        uint64_t words[2 + kArguments];
        struct {
            const wchar_t* folder;
            const char* function;
            double arguments[kArguments];
        };
    };
    char texts[];
} Call;

// Doubles for which no parameter is named go in both kinds of registers: these bits arrive whatever the function takes.
typedef uint64_t (*Function)(uint64_t, ...);
typedef double (*DoubleFunction)(uint64_t, ...);
#define ARGUMENTS c->words[2], a[1], a[2], a[3], a[4], a[5], a[6], a[7], a[8], a[9], a[10], a[11]

static HMODULE library;
static int port;

static uint64_t result(const Call* c) {
    const double* a = c->arguments;
    if (!*c->function) return c->words[2];
    static wchar_t here[MAX_PATH];
    if (wcscmp(here, c->folder) && SetCurrentDirectoryW(c->folder)) wcscpy(here, c->folder);
    void* function = (void*)GetProcAddress(library, c->function);
    if (!function) function = (void*)GetProcAddress(GetModuleHandleA("kernel32"), c->function);
    if (c->wanted != kDouble) return ((Function)function)(ARGUMENTS);
    const double value = ((DoubleFunction)function)(ARGUMENTS);
    uint64_t bits;
    memcpy(&bits, &value, sizeof bits);
    return bits;
}

static int receive(SOCKET s, void* to, int size) {
    for (int got; size > 0; to = (char*)to + got, size -= got)
        if ((got = recv(s, to, size, 0)) <= 0) return 0;
    return 1;
}

static DWORD WINAPI serve(void* unused) {
    (void)unused;
    const SOCKET s = socket(AF_INET, SOCK_STREAM, 0);
    const struct sockaddr_in address = {
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr.s_addr = htonl(INADDR_LOOPBACK)};
    connect(s, (const struct sockaddr*)&address, sizeof address);
    setsockopt(s, IPPROTO_TCP, TCP_NODELAY, (const char*)&(int){1}, sizeof(int));
    for (uint32_t size; receive(s, &size, sizeof size);) {
        Call* c = malloc(size);
        c->size = size;
        if (!receive(s, &c->offsets, size - sizeof size)) break;
        for (int i = 0; i < 2 + kArguments; i++)
            if (c->offsets >> i & 1) c->words[i] += (uint64_t)c;
        const uint64_t value = result(c);
        const int64_t length = !value || c->wanted == kDouble ? 0
                               : c->wanted == kText           ? 2 * (int64_t)wcslen((wchar_t*)value)
                                                              : c->wanted;
        WSABUF parts[] = {{sizeof value, (char*)&value}, {sizeof length, (char*)&length}, {length, (char*)value}};
        WSASend(s, parts, length ? 3 : 2, &(DWORD){0}, 0, NULL, NULL);
        free(c);
    }
    return 0;
}

int wmain(int argc, wchar_t** argv) {
    WSADATA data;
    WSAStartup(0x202, &data);
    library = argc == 3 ? LoadLibraryW(argv[1]) : NULL;
    if (!library) return 1;
    port = _wtoi(argv[2]);
    char byte;
    for (DWORD got; ReadFile(GetStdHandle(STD_INPUT_HANDLE), &byte, 1, &got, NULL) && got;)
        CreateThread(NULL, 0, serve, NULL, 0, NULL);
    return !TerminateProcess(GetCurrentProcess(), 0);  // whatever the DLL's threads are doing
}

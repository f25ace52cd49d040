#pragma once

#include <cstdint>

class LogBase;

// The part of PC/SC that the library uses, bound at run time. Its numbers are the platform's `unsigned long`.
namespace pcsc {

using Dword = unsigned long;
using Handle = uintptr_t;
using Byte = unsigned char;

constexpr uint32_t kUnknownReader = 0x80100009, kRemovedCard = 0x80100069;
constexpr Dword kAutoAllocate = ~Dword(0), kInfinite = 0xFFFFFFFF;
enum ShareMode : Dword { kShareExclusive = 1, kShareShared = 2, kShareDirect = 3 };
enum Disposition : Dword { kLeave = 0, kReset = 1, kUnpower = 2, kEject = 3 };
enum StateBit : Dword { kChanged = 0x2, kPresent = 0x20, kExclusive = 0x80, kMute = 0x200 };

constexpr Dword kT0 = 1, kT1 = 2;
#ifdef _WIN32
constexpr Dword kRaw = 0x10000, kMaxAtr = 36;
#else
constexpr Dword kRaw = 4, kMaxAtr = 33;
#endif

struct ReaderState {
    const char* reader;
    void* userData;
    Dword currentState, eventState, atrLength;
    Byte atr[kMaxAtr];
};
struct IoRequest {
    Dword protocol, length;
};

// `call` is null when the library lacks the function.
template <typename... Arguments>
struct Function {
    const char* name;
    long (*call)(Arguments...) = nullptr;
};

struct Functions {
    Function<Dword, void*, void*, Handle*> establishContext{"SCardEstablishContext"};
    Function<Handle> releaseContext{"SCardReleaseContext"};
    Function<Handle, const char*, char**, Dword*> listReaders{"SCardListReaders"};
    Function<Handle, char**, Dword*> listReaderGroups{"SCardListReaderGroups"};
    Function<Handle, const void*> freeMemory{"SCardFreeMemory"};
    Function<Handle, const char*, Dword, Dword, Handle*, Dword*> connect{"SCardConnect"};
    Function<Handle, Dword, Dword, Dword, Dword*> reconnect{"SCardReconnect"};
    Function<Handle, Dword> disconnect{"SCardDisconnect"};
    Function<Handle> beginTransaction{"SCardBeginTransaction"};
    Function<Handle, Dword> endTransaction{"SCardEndTransaction"};
    Function<Handle, char*, Dword*, Dword*, Dword*, Byte*, Dword*> status{"SCardStatus"};
    Function<Handle, Dword, ReaderState*, Dword> getStatusChange{"SCardGetStatusChange"};
    Function<Handle> cancel{"SCardCancel"};
    Function<Handle, const IoRequest*, const Byte*, Dword, IoRequest*, Byte*, Dword*> transmit{"SCardTransmit"};
    Function<Handle, Dword, const void*, Dword, void*, Dword, Dword*> control{"SCardControl"};
    Function<Handle, Dword, Byte*, Dword*> getAttrib{"SCardGetAttrib"};
};

// The first library that loads serves the whole process, for good. The path, which may be empty, is tried before the
// system's own.
bool load(const char* path, LogBase& log);
const Functions* loaded();  // null before that

struct ReturnCode {
    uint32_t value;
    const char* name;
    const char* message;  // may be null
};
const ReturnCode* findReturnCode(uint32_t value);  // null when it has no name

}  // namespace pcsc

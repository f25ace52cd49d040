#pragma once

#include <cstddef>
#include <cstdint>

// What the library and a card's driver, its card module, share: one block of data and functions, up to version 7.
namespace cardmod {

using Dword = uint32_t;
using Byte = unsigned char;

enum Status : Dword {
    kOk = 0,
    kFailed = 1,  // also of a module that has crashed
    kInvalidData = 13,
    kUnsupported = 22,
    kFileNotFound = 0x80100024,
    kSecurityViolation = 0x8010006A,
    kWrongPin = 0x8010006B,
    kPinBlocked = 0x8010006C,
};
enum Role : Dword { kUser = 1, kAdmin = 2, kLastRole = 7 };
enum KeySpec : Dword { kRsaExchange = 1, kRsaSignature = 2, kEcdsaP256 = 3, kEcdhP256 = 6 };  // then P-384 and P-521
enum Padding : Dword { kNoPadding = 1, kPkcs1 = 2, kPss = 4 };
enum Creation : Dword { kGenerateKey = 1, kImportKey = 2 };

struct FreeSpace {
    static constexpr Dword kUnknown = 0xFFFFFFFF;
    Dword version = 1, bytes = kUnknown, containers = kUnknown, maxContainers = kUnknown;
};

struct ContainerInfo {
    Dword version = 1, reserved = 0;
    Dword signatureKeySize = 0;
    Byte* signatureKey = nullptr;
    Dword exchangeKeySize = 0;
    Byte* exchangeKey = nullptr;
};

struct SigningInfo {
    Dword version = 1;
    Byte containerIndex = 0;
    Dword keySpec = 0, flags = 0, hashAlgorithm = 0;
    const Byte* data = nullptr;
    Dword dataSize = 0;
    Byte* signature = nullptr;
    Dword signatureSize = 0;
    void* paddingInfo = nullptr;
    Dword padding = 0;
};

// Whatever a module returns by pointer comes from `alloc`, and is the receiver's to free.
struct CardData {
    template <typename... Arguments>
    using Call = Dword (*)(CardData*, Arguments...);
    using Unused = void*;

    // ---- The library's side
    Dword version;
    Byte* atr;
    Dword atrSize;
    wchar_t* cardName;
    void* (*alloc)(size_t size);
    void* (*reAlloc)(void* block, size_t size);
    void (*free)(void* block);
    Dword (*cacheAdd)(void* cache, const wchar_t* tag, Dword flags, const Byte* data, Dword size);
    Dword (*cacheLookup)(void* cache, const wchar_t* tag, Dword flags, Byte** data, Dword* size);
    Dword (*cacheDelete)(void* cache, const wchar_t* tag, Dword flags);
    void* cache;
    Dword (*padData)(SigningInfo* info, Dword maxSize, Dword* size, Byte** padded);
    uintptr_t context, card;  // of PC/SC

    // ---- The module's side. Where a function takes a bare Dword, it is its flags.
    void* vendorSpecific;
    Call<> deleteContext;
    Unused queryCapabilities;
    Call<Byte /*index*/, Dword> deleteContainer;
    Call<Byte /*index*/, Dword, Dword /*keySpec*/, Dword /*bits*/, const Byte* /*blob*/> createContainer;
    Call<Byte /*index*/, Dword, ContainerInfo*> getContainerInfo;
    Call<const wchar_t* /*user*/, const Byte* /*pin*/, Dword /*size*/, Dword* /*triesLeft*/> authenticatePin;
    Unused getChallenge, authenticateChallenge, unblockPin, changeAuthenticator, deauthenticate;
    Unused createDirectory, deleteDirectory, reserved[2];
    Call<const char* /*dir*/, const char* /*file*/, Dword /*size*/, Dword /*access*/> createFile;
    Call<const char*, const char*, Dword, Byte** /*data*/, Dword* /*size*/> readFile;
    Call<const char*, const char*, Dword, const Byte* /*data*/, Dword /*size*/> writeFile;
    Call<const char*, const char*, Dword> deleteFile;
    Call<const char* /*dir*/, Byte** /*names*/, Dword* /*size*/, Dword> enumFiles;
    Unused getFileInfo;
    Call<Dword, FreeSpace*> queryFreeSpace;
    Unused queryKeySizes;
    Call<SigningInfo*> signData;
    Unused rsaDecrypt, constructDhAgreement;

    // ---- Version 5
    Unused deriveKey, destroyDhAgreement, getDhAgreement;

    // ---- Version 6
    Unused getChallengeEx;
    Call<Dword /*role*/, Dword, const Byte* /*pin*/, Dword /*size*/, Byte** /*sessionPin*/, Dword* /*size*/,
         Dword* /*triesLeft*/>
        authenticateEx;
    Call<Dword, Dword /*role*/, const Byte* /*pin*/, Dword /*size*/, Dword /*role*/, const Byte* /*newPin*/,
         Dword /*size*/, Dword /*tries*/, Dword* /*triesLeft*/>
        changeAuthenticatorEx;
    Call<Dword /*roles*/, Dword> deauthenticateEx;
    Unused getContainerProperty, setContainerProperty;
    Call<const wchar_t* /*name*/, void* /*value*/, Dword /*room*/, Dword* /*size*/, Dword> getProperty;
    Unused setProperty;

    // ---- Version 7
    Dword (*unpadData)(void* info, Dword* size, Byte** data);  // the library's
    Unused sessionKeyFunctions[9];
    Call<Byte, Dword, Dword, Dword, const Byte*, Dword /*role*/> createContainerEx;

    Unused roomForLaterVersions[32];
};

// Calls a function with ten words. When it crashes or throws, the result is kFailed.
extern "C" Dword zvGuardedCall(void* function, const uintptr_t* words);

template <typename Type>
struct Exactly {
    using type = Type;
};

// Every call into a module goes through here.
template <typename... Parameters>
Dword call(CardData& card, CardData::Call<Parameters...> function, typename Exactly<Parameters>::type... arguments) {
    const uintptr_t words[10] = {uintptr_t(&card), uintptr_t(arguments)...};
    return zvGuardedCall(reinterpret_cast<void*>(function), words);
}

// The memory that both sides use. Null for a size of 0, or of more than 32 bits.
void* allocate(size_t size);
void* reallocate(void* block, size_t size);
void release(void* block);

// A block that a module has returned.
struct Returned {
    Returned(Byte* block = nullptr, Dword blockSize = 0) : data(block), size(blockSize) {}
    Returned(const Returned&) = delete;
    ~Returned() { release(data); }

    Byte* data;
    Dword size;
};

}  // namespace cardmod

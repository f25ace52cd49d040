#pragma once

// The part of PKCS #11 that the library uses. Its numbers are the platform's `unsigned long`, and on Windows its
// structures are packed.
namespace cryptoki {

using Ulong = unsigned long;
using Byte = unsigned char;

enum ReturnValue : Ulong {
    kOk = 0,
    kHostMemory = 0x2,
    kFunctionFailed = 0x6,
    kCantLock = 0xA,
    kAttributeTypeInvalid = 0x12,
    kDataLenRange = 0x21,
    kDeviceRemoved = 0x32,
    kPinIncorrect = 0xA0,
    kPinInvalid = 0xA1,
    kPinLenRange = 0xA2,
    kPinLocked = 0xA4,
    kSessionClosed = 0xB0,
    kSessionHandleInvalid = 0xB3,
    kTokenNotPresent = 0xE0,
    kUserAlreadyLoggedIn = 0x100,
    kUserNotLoggedIn = 0x101,
    kAlreadyInitialized = 0x191
};
enum UserType { kSecurityOfficer = 0, kUser = 1, kContextSpecific = 2 };
enum AttributeType : Ulong {
    kClass = 0,
    kToken = 1,
    kValue = 0x11,
    kCertificateType = 0x80,
    kKeyType = 0x100,
    kSubject = 0x101,
    kModulus = 0x120
};
enum ObjectClass : Ulong { kCertificate = 1, kPrivateKey = 3 };
enum MechanismType : Ulong { kRsaPkcs = 1, kRsaPkcsPss = 0xD, kDsa = 0x11, kEcdsa = 0x1041 };

constexpr Ulong kX509 = 0, kRsaKey = 0;
constexpr Ulong kOsLockingOk = 2;
constexpr Ulong kRwSession = 2, kSerialSession = 4;
constexpr Ulong kTokenPresent = 1, kRemovableDevice = 2, kHardwareSlot = 4;

#ifdef _WIN32
#pragma pack(push, 1)
#endif

// Texts are padded with spaces and have no terminator.
struct Version {
    Byte majorNumber, minorNumber;
};
struct InitializeArgs {
    void* mutexFunctions[4];
    Ulong flags;
    void* reserved;
};
struct Info {
    Version cryptokiVersion;
    char manufacturerId[32];
    Ulong flags;
    char libraryDescription[32];
    Version libraryVersion;
};
struct SlotInfo {
    char description[64], manufacturerId[32];
    Ulong flags;
    Version hardwareVersion, firmwareVersion;
};
struct TokenInfo {
    char label[32], manufacturerId[32], model[16], serialNumber[16];
    Ulong flags;
    Ulong counters[10];
    Version hardwareVersion, firmwareVersion;
    char utcTime[16];
};
struct MechanismInfo {
    Ulong minKeySize, maxKeySize, flags;
};
struct Attribute {
    Ulong type;
    void* value;
    Ulong length;
};
struct Mechanism {
    Ulong type;
    void* parameter;
    Ulong parameterLength;
};
struct PssParams {
    Ulong hash, mgf, saltLength;
};

#ifdef _WIN32
#pragma pack(pop)
#endif

// A function of a module; `call` is null when the module lacks it.
template <typename... Arguments>
struct Function {
    const char* name;
    Ulong (*call)(Arguments...) = nullptr;
};

struct Functions {
    Function<InitializeArgs*> initialize{"C_Initialize"};
    Function<Info*> getInfo{"C_GetInfo"};
    Function<Byte, Ulong*, Ulong*> getSlotList{"C_GetSlotList"};
    Function<Ulong, SlotInfo*> getSlotInfo{"C_GetSlotInfo"};
    Function<Ulong, TokenInfo*> getTokenInfo{"C_GetTokenInfo"};
    Function<Ulong, Ulong*, Ulong*> getMechanismList{"C_GetMechanismList"};
    Function<Ulong, Ulong, MechanismInfo*> getMechanismInfo{"C_GetMechanismInfo"};
    Function<Ulong, Ulong, void*, void*, Ulong*> openSession{"C_OpenSession"};
    Function<Ulong> closeSession{"C_CloseSession"};
    Function<Ulong, Ulong, const void*, Ulong> login{"C_Login"};
    Function<Ulong> logout{"C_Logout"};
    Function<Ulong, const void*, Ulong, const void*, Ulong> setPin{"C_SetPIN"};
    Function<Ulong, const void*, Ulong> initPin{"C_InitPIN"};
    Function<Ulong, const void*, Ulong, const char*> initToken{"C_InitToken"};
    Function<Ulong, Attribute*, Ulong> findObjectsInit{"C_FindObjectsInit"};
    Function<Ulong, Ulong*, Ulong, Ulong*> findObjects{"C_FindObjects"};
    Function<Ulong> findObjectsFinal{"C_FindObjectsFinal"};
    Function<Ulong, Ulong, Attribute*, Ulong> getAttributeValue{"C_GetAttributeValue"};
    Function<Ulong, Mechanism*, Ulong> signInit{"C_SignInit"};
    Function<Ulong, const Byte*, Ulong, Byte*, Ulong*> sign{"C_Sign"};
};

}  // namespace cryptoki

#include <algorithm>
#include <cstring>
#include <list>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/random/_zvPrngR250.h"
#include "pki/smartcard/Pcsc.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"
#include "support/Hex.h"
#include "support/StandInCard.h"
#include "windows/card/CardModule.h"
// The system's header comes last.
#include "windows/platform/Registry.h"

using namespace cardmod;
using std::string;

namespace {

constexpr char kDatabase[] = "SOFTWARE/Microsoft/Cryptography/Calais/SmartCards";
constexpr Dword kNoKey = 0x80100030, kRevisionMismatch = 1306;

StandInCard* card;

// ---- The reader ----

long establishContext(pcsc::Dword, void*, void*, pcsc::Handle* context) { return *context = ++card->openHandles, 0; }
long closeHandle(pcsc::Handle) { return --card->openHandles, 0; }

long listReaders(pcsc::Handle, const char*, const char** names, pcsc::Dword* size) {
    *names = "Reader 0\0";
    *size = sizeof "Reader 0\0";
    return 0;
}

long connectCard(pcsc::Handle, const char* reader, pcsc::Dword, pcsc::Dword, pcsc::Handle* handle, pcsc::Dword*) {
    if (strcmp(reader, StandInCard::kReader) != 0) return static_cast<long>(pcsc::kUnknownReader);
    return *handle = ++card->openHandles, 0;
}

long status(pcsc::Handle, char* name, pcsc::Dword*, pcsc::Dword* state, pcsc::Dword* protocol, Byte* atr,
            pcsc::Dword* atrSize) {
    strcpy(name, StandInCard::kReader);
    *state = card->isInserted ? 6 : 1;
    *protocol = pcsc::kT1;
    *atrSize = card->atr.copy(reinterpret_cast<char*>(atr), *atrSize);
    return 0;
}

long getStatusChange(pcsc::Handle, pcsc::Dword, pcsc::ReaderState* states, pcsc::Dword) {
    states->eventState = card->isInserted ? pcsc::Dword{pcsc::kPresent} : 0x10;
    return 0;
}

long nothingToDo() { return 0; }

// ---- The module ----

// Whether the function is to go on.
bool enter(const char* name) {
    ++card->calls[name];
    if (card->crashingFunction == name) asm volatile("xor %ebx, %ebx; xor %esi, %esi; xor %edi, %edi; movl $0, (%rbx)");
    return card->failingFunction != name;
}

Dword give(CardData* data, const string& bytes, Byte** out, Dword* size) {
    *out = static_cast<Byte*>(data->alloc(bytes.size()));
    *size = bytes.copy(reinterpret_cast<char*>(*out), bytes.size());
    return kOk;
}

string words(std::initializer_list<Dword> list) {
    return string(reinterpret_cast<const char*>(list.begin()), 4 * list.size());
}
string pathOf(const char* dir, const char* file) { return string(dir ? dir : "") + "/" + file; }

Dword login(Dword role, const Byte* pin, Dword size, Dword* triesLeft) {
    if (!enter("authenticate")) return kFailed;
    if (card->triesLeft == 0) return kPinBlocked;
    const bool right = card->pins[role] == string(pin, pin + size);
    *triesLeft = card->triesLeft = right ? 3 : card->triesLeft - 1;
    if (right) card->loggedIn.insert(role);
    return right ? kOk : kWrongPin;
}

void importRsa(const Byte* blob, _zvPublicKey& key) {
    key.initNewKey(_zvPublicKey::kRsa);
    rsa_key& rsa = *key.getRsaKey_careful();
    const Dword size = reinterpret_cast<const Dword*>(blob)[3] / 8;
    blob += 16;
    for (mp_int* number : {&rsa.e, &rsa.n, &rsa.p, &rsa.q, &rsa.dP, &rsa.dQ, &rsa.qInv, &rsa.d}) {
        const Dword length = number == &rsa.e ? 4 : number == &rsa.n || number == &rsa.d ? size : size / 2;
        DataBuffer bytes;
        bytes.appendReverse(blob, length, true);
        ZelvaneMp::mpint_from_bytes(*number, bytes.getData2(), length);
        blob += length;
    }
    rsa.isPrivate = true;
}

Dword createContainer(CardData*, Byte index, Dword how, Dword keySpec, Dword bits, const Byte* blob) {
    if (!enter("createContainer")) return kFailed;
    if (!card->loggedIn.count(kUser)) return kSecurityViolation;
    card->lastKeySpec = keySpec;
    LogNull log;
    const auto key = card->keys[{index, keySpec >= kRsaSignature && keySpec < kEcdhP256}] =
        std::make_shared<_zvPublicKey>();
    const char* const curve = keySpec % 3 == 0 ? "secp256r1" : keySpec % 3 == 1 ? "secp384r1" : "secp521r1";
    if (keySpec <= kRsaSignature && how == kImportKey) {
        importRsa(blob, *key);
    } else if (keySpec <= kRsaSignature) {
        key->initNewKey(_zvPublicKey::kRsa);
        Rsa2::make_key(bits / 8, 65537, *key->getRsaKey_careful(), log);
    } else if (how == kImportKey) {
        if (bits != 0 || memcmp(blob, keySpec < kEcdhP256 ? "ECS" : "ECK", 3) != 0 || blob[3] != '2' + keySpec % 3 * 2)
            return kInvalidData;
        DataBuffer secret;
        secret.append(blob + 8 + 2 * blob[4], blob[4]);
        key->loadEccPrivateRaw(curve, secret, log);
    } else {
        _zvPrngR250 random;
        key->initNewKey(_zvPublicKey::kEcc);
        key->getEccKey_careful()->generateNewKey(StringBuffer(curve), random, log);
    }
    return kOk;
}

string publicBlob(const StandInCard::Slot& slot) {
    if (!card->keys.count(slot)) return "";
    const _zvPublicKey& key = *card->keys[slot];
    LogNull log;
    DataBuffer bytes;
    if (key.isRsa()) {
        ZelvaneMp::unsigned_mpint_to_db(key.getRsaKey_careful()->n, bytes);
        bytes.reverseBytes();
        return words({0x0206, slot.second ? 0x2400u : 0xA400u, 0x31415352, key.getBitLength(), 65537}) +
               stringOf(bytes);
    }
    key.getEccKey_careful()->exportEccPoint(bytes, log);
    const Dword size = bytes.getSize() / 2;
    return string(slot.second ? "ECS" : "ECK") +
           (size == 32   ? '1'
            : size == 48 ? '3'
                         : '5') +
           words({size}) + stringOf(bytes).substr(1);
}

Dword signData(CardData* data, SigningInfo* info) {
    if (!enter("signData")) return kFailed;
    if (card->whileSigning) card->whileSigning();
    if (!card->loggedIn.count(kUser)) return kSecurityViolation;
    const Dword keySpec = card->lastKeySpec = info->keySpec;
    const StandInCard::Slot slot{info->containerIndex, keySpec >= kRsaSignature && keySpec < kEcdhP256};
    if (!card->keys.count(slot)) return kNoKey;
    const _zvPublicKey& key = *card->keys[slot];
    LogNull log;
    DataBuffer block, signature;
    if (key.isEcc()) {
        _zvPrngR250 random;
        key.getEccKey_careful()->eccSignHash(info->data, info->dataSize, random, false, signature, log);
    } else {
        Returned padded;
        if (const Dword status = data->padData(info, key.getBitLength() / 8, &padded.size, &padded.data)) return status;
        block.appendReverse(padded.data, padded.size, true);
        Rsa2::decryptAndUnpad(block.getData2(), block.getSize(), nullptr, 0, 0, 0, Rsa2::kPkcs15, true,
                              *key.getRsaKey_careful(), 1, true, signature, log);
    }
    if (key.isRsa()) {  // cards give all bytes of the number, also zeros that lead it
        const string zeros(key.getBitLength() / 8 - signature.getSize(), '\0');
        signature.prepend(zeros.data(), static_cast<unsigned int>(zeros.size()));
    }
    if (key.isRsa() || card->reversesEcdsa) signature.reverseBytes();
    return give(data, stringOf(signature), &info->signature, &info->signatureSize);
}

Dword getProperty(CardData*, const wchar_t* name, void* value, Dword room, Dword* size, Dword flags) {
    const auto names = [](const auto& list) { return string(reinterpret_cast<const char*>(list), sizeof list); };
    const std::map<std::wstring, string> properties = {
        {L"Free Space", words({1, 5000, 7, 12})},
        {L"Capabilities", words({1, 0, 1})},
        {L"Cache Mode", words({2})},
        {L"Card Identifier", words({0x00112233, 0x66774455, 0xBBAA9988, 0xFFEEDDCC})},
        {L"PIN List", words({0x6})},
        {L"PIN Information",
         flags == kUser ? words({6, 0, 5, 0x2, 0xC, 6, 1, 30, 0}) : words({6, 2, 9, 0, 0, 6, 9, 0, 1})},
        {L"PIN Strength Verify", words({1})},
        {L"Algorithms", flags == 1 ? names(L"AES\0RSA\0") : names(L"RSA\0ECDSA_P256\0")},
        {L"Padding Schemes", words({0x7})},
        {L"Chaining Modes", names(L"CBCxx").substr(0, 6)},  // without its end
    };
    if (!enter("getProperty") || !properties.count(name)) return kUnsupported;
    *size = properties.at(name).copy(static_cast<char*>(value), room);
    return kOk;
}

void offerFiles(CardData& data) {
    data.readFile = [](CardData* data, const char* dir, const char* file, Dword, Byte** bytes, Dword* size) -> Dword {
        if (!enter("readFile")) return kFailed;
        return card->files.count(pathOf(dir, file)) ? give(data, card->files[pathOf(dir, file)], bytes, size)
                                                    : kFileNotFound;
    };
    data.createFile = [](CardData*, const char* dir, const char* file, Dword, Dword) -> Dword {
        return card->files[pathOf(dir, file)], kOk;
    };
    data.writeFile = [](CardData*, const char* dir, const char* file, Dword, const Byte* bytes, Dword size) -> Dword {
        if (!enter("writeFile")) return kFailed;
        if (!card->loggedIn.count(kUser)) return kSecurityViolation;
        if (!card->files.count(pathOf(dir, file))) return kFileNotFound;
        return card->files[pathOf(dir, file)].assign(bytes, bytes + size), kOk;
    };
    data.deleteFile = [](CardData*, const char* dir, const char* file, Dword) -> Dword {
        return !enter("deleteFile") ? kFailed : card->files.erase(pathOf(dir, file)) ? kOk : kFileNotFound;
    };
    data.enumFiles = [](CardData* data, const char* dir, Byte** names, Dword* size, Dword) -> Dword {
        const string start = pathOf(dir, "");
        string list;
        for (const auto& file : card->files)
            if (file.first.rfind(start, 0) == 0) list += file.first.substr(start.size()) + '\0';
        return enter("enumFiles") ? give(data, list + '\0', names, size) : kFailed;
    };
}

void offerKeys(CardData& data) {
    data.createContainer = createContainer;
    data.signData = signData;
    data.deleteContainer = [](CardData*, Byte index, Dword) -> Dword {
        return card->keys.erase({index, false}) + card->keys.erase({index, true}) ? kOk : kNoKey;
    };
    data.getContainerInfo = [](CardData* data, Byte index, Dword, ContainerInfo* info) {
        give(data, publicBlob({index, true}), &info->signatureKey, &info->signatureKeySize);
        return give(data, publicBlob({index, false}), &info->exchangeKey, &info->exchangeKeySize);
    };
    data.authenticatePin = [](CardData*, const wchar_t* user, const Byte* pin, Dword size, Dword* triesLeft) {
        return login(wcscmp(user, L"admin") == 0 ? kAdmin : kUser, pin, size, triesLeft);
    };
}

void offerVersion6(CardData& data) {
    data.getProperty = getProperty;
    data.authenticateEx = [](CardData*, Dword role, Dword, const Byte* pin, Dword size, Byte**, Dword*, Dword* left) {
        return login(role, pin, size, left);
    };
    data.changeAuthenticatorEx = [](CardData*, Dword, Dword role, const Byte* pin, Dword size, Dword target,
                                    const Byte* newPin, Dword newSize, Dword, Dword* triesLeft) {
        const Dword status = login(role, pin, size, triesLeft);
        if (status == kOk) card->pins[target].assign(newPin, newPin + newSize);
        return status;
    };
    data.deauthenticateEx = [](CardData*, Dword roles, Dword) -> Dword {
        for (Dword role = kUser; role <= kLastRole; ++role)
            if (roles >> role & 1) card->loggedIn.erase(role);
        return kOk;
    };
}

Dword acquireContext(CardData* data, Dword) {
    if (!enter("acquireContext")) return kFailed;
    if (data->version > card->version) {
        if (card->tellsVersion) data->version = card->version;
        return kRevisionMismatch;
    }
    // As real ones do, it uses the cache at once.
    Returned cached;
    if (card->atr != string(data->atr, data->atr + data->atrSize) ||
        data->cacheLookup(data->cache, L"atr", 0, &cached.data, &cached.size) == kOk ||
        data->cacheAdd(data->cache, L"atr", 0, data->atr, data->atrSize) != kOk ||
        data->cacheLookup(data->cache, L"atr", 0, &cached.data, &cached.size) != kOk || cached.size != data->atrSize)
        return kInvalidData;
    ++card->openHandles;
    data->deleteContext = [](CardData*) -> Dword { return --card->openHandles, kOk; };
    data->queryFreeSpace = [](CardData*, Dword, FreeSpace* space) -> Dword { return space->maxContainers = 12, kOk; };
    offerFiles(*data);
    offerKeys(*data);
    if (data->version >= 6) offerVersion6(*data);
    if (data->version >= 7) {
        data->createContainerEx = [](CardData* data, Byte index, Dword how, Dword keySpec, Dword bits, const Byte* blob,
                                     Dword) { return createContainer(data, index, how, keySpec, bits, blob); };
    }
    return kOk;
}

}  // namespace

struct StandInCard::System {
    const std::string root = "Software/StandInCard" + std::to_string(GetCurrentProcessId());
    const StandInLibrary service{"winscard.dll", StandInLibrary::kPresent},
        module{"msclmd.dll", StandInLibrary::kPresent};
    const StandInFunction functions[9] = {
        {"SCardEstablishContext", establishContext},
        {"SCardReleaseContext", closeHandle},
        {"SCardListReaders", listReaders},
        {"SCardFreeMemory", nothingToDo},
        {"SCardConnect", connectCard},
        {"SCardDisconnect", closeHandle},
        {"SCardStatus", status},
        {"SCardGetStatusChange", getStatusChange},
        {"CardAcquireContext", acquireContext},
    };
};

StandInCard::StandInCard() : m_system(new System) {
    card = this;
    RegOverridePredefKey(HKEY_LOCAL_MACHINE, RegKeyOwner(regOpenOrCreateKeyCurrentUser(m_system->root.c_str())));
    const RegKeyOwner database(regOpenOrCreateKeyLocalMachine(kDatabase));
}

StandInCard::~StandInCard() {
    RegOverridePredefKey(HKEY_LOCAL_MACHINE, nullptr);
    RegDeleteTreeA(RegKeyOwner(regOpenOrCreateKeyCurrentUser("Software")), strchr(m_system->root.c_str(), '/') + 1);
    card = nullptr;
}

void StandInCard::addType(const char* name, const string& atr, const string& mask, const wchar_t* module) {
    const RegKeyOwner type(regOpenOrCreateKeyLocalMachine((string(kDatabase) + "/" + name).c_str()));
    RegSetValueExW(type, L"ATR", 0, REG_BINARY, reinterpret_cast<const BYTE*>(atr.data()), atr.size());
    RegSetValueExW(type, L"ATRMask", 0, REG_BINARY, reinterpret_cast<const BYTE*>(mask.data()), mask.size());
    if (module)
        RegSetValueExW(type, L"80000001", 0, REG_SZ, reinterpret_cast<const BYTE*>(module), 2 * wcslen(module) + 2);
}

#include "ssh/kex/SshAlgorithms.h"

#include <algorithm>

#include "core/log/LogBase.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HashState.h"
#include "crypto/random/ZelvaneRand.h"

// Each table is in the order of preference. SHA-1 and DSS are there for old servers.
static constexpr SshKexMethod kKexMethods[] = {
    {"curve25519-sha256", SshKexMethod::kX25519, &kSha256, nullptr, 0},
    {"curve25519-sha256@libssh.org", SshKexMethod::kX25519, &kSha256, nullptr, 0},
    {"ecdh-sha2-nistp256", SshKexMethod::kEcdh, &kSha256, "nistp256", 0},
    {"ecdh-sha2-nistp384", SshKexMethod::kEcdh, &kSha384, "nistp384", 0},
    {"ecdh-sha2-nistp521", SshKexMethod::kEcdh, &kSha512, "nistp521", 0},
    {"diffie-hellman-group-exchange-sha256", SshKexMethod::kGroupExchange, &kSha256, nullptr, 0},
    {"diffie-hellman-group16-sha512", SshKexMethod::kFixedGroup, &kSha512, nullptr, 16},
    {"diffie-hellman-group14-sha256", SshKexMethod::kFixedGroup, &kSha256, nullptr, 14},
    {"diffie-hellman-group14-sha1", SshKexMethod::kFixedGroup, &kSha1, nullptr, 14},
    {"diffie-hellman-group-exchange-sha1", SshKexMethod::kGroupExchange, &kSha1, nullptr, 0},
};
static constexpr SshSignatureMethod kSignatureMethods[] = {
    {"rsa-sha2-512", "ssh-rsa", _zvHash::idSha512},
    {"rsa-sha2-256", "ssh-rsa", _zvHash::idSha256},
    {"ssh-ed25519", "ssh-ed25519", _zvHash::idNone},
    {"ecdsa-sha2-nistp256", "ecdsa-sha2-nistp256", _zvHash::idSha256},
    {"ecdsa-sha2-nistp384", "ecdsa-sha2-nistp384", _zvHash::idSha384},
    {"ecdsa-sha2-nistp521", "ecdsa-sha2-nistp521", _zvHash::idSha512},
    {"ssh-rsa", "ssh-rsa", _zvHash::idSha1},
    {"ssh-dss", "ssh-dss", _zvHash::idSha1},
};
static constexpr SshCipher kCiphers[] = {
    {"aes128-gcm@openssh.com", 16, true},
    {"aes256-gcm@openssh.com", 32, true},
    {"aes128-ctr", 16, false},
    {"aes256-ctr", 32, false},
    {"aes192-ctr", 24, false},
};
static constexpr SshMac kMacs[] = {
    {"hmac-sha2-256-etm@openssh.com", &kSha256, true},
    {"hmac-sha2-512-etm@openssh.com", &kSha512, true},
    {"hmac-sha2-256", &kSha256, false},
    {"hmac-sha2-512", &kSha512, false},
    {"hmac-sha1", &kSha1, false},
};
static constexpr SshCompression kCompressions[] = {
    {"zlib@openssh.com", SshCompression::kAfterLogin},
    {"zlib", SshCompression::kAtOnce},
    {"none", SshCompression::kNever},
};

static constexpr unsigned int kCookieSize = 16;

template <typename Row, size_t N>
static const Row* rowNamed(const Row (&table)[N], SshBytes name) {
    const Row* const row = std::find_if(table, table + N, [&](const Row& each) { return name.equals(each.name); });
    return row == table + N ? nullptr : row;
}

template <typename Row, size_t N>
static StringBuffer namesOf(const Row (&table)[N]) {
    StringBuffer names;
    for (const Row& row : table) names.append2(&row == table ? "" : ",", row.name);
    return names;
}

static StringBuffer forcedCipherOf(const SshPreferences& preferences) {
    StringBuffer name(preferences.forcedCipher);
    name.trim2();
    name.toLowerCase();
    return name;
}

bool SshAlgorithms::check(const SshPreferences& preferences, LogBase& log) {
    const StringBuffer forced = forcedCipherOf(preferences);
    if (forced.getSize() == 0 || rowNamed(kCiphers, {forced.getString(), forced.getSize()})) return true;
    log.LogDataSb("forceCipher", forced);
    log.LogDataSb("supportedCiphers", namesOf(kCiphers));
    return failWith(log, "The forced cipher is not supported.");
}

const SshSignatureMethod* SshAlgorithms::findSignatureMethod(const char* name) {
    return name ? rowNamed(kSignatureMethods, {name, static_cast<unsigned int>(strlen(name))}) : nullptr;
}

bool SshAlgorithms::makeKexInit(const SshPreferences& preferences, const SshSignatureMethod* hostKey, DataBuffer& out) {
    StringBuffer methods = namesOf(kKexMethods), hostKeys = namesOf(kSignatureMethods);
    if (hostKey) {
        hostKeys.setString(hostKey->name);
    } else {
        methods.append(",ext-info-c,kex-strict-c-v00@openssh.com");
        if (preferences.prefersDss && hostKeys.replaceFirstOccurance(",ssh-dss", "", false))
            hostKeys.prepend("ssh-dss,");
        if (preferences.avoidsRsaSha2) hostKeys.replaceFirstOccurance("rsa-sha2-512,rsa-sha2-256,", "", false);
    }
    const StringBuffer forced = forcedCipherOf(preferences);
    const StringBuffer ciphers = forced.getSize() ? forced : namesOf(kCiphers), macs = namesOf(kMacs);
    const StringBuffer compressions = preferences.compression ? namesOf(kCompressions) : "none", languages;

    out.clear();
    SshMessage::pack_byte(SshMessage::kKexInit, out);
    if (!ZelvaneRand::randomBytes(kCookieSize, out)) return false;
    SshMessage::pack_sb(methods, out);
    SshMessage::pack_sb(hostKeys, out);
    for (const StringBuffer* list : {&ciphers, &macs, &compressions, &languages}) {
        SshMessage::pack_sb(*list, out);
        SshMessage::pack_sb(*list, out);
    }
    SshMessage::pack_bool(false, out);  // we never guess
    SshMessage::pack_uint32(0, out);
    return !out.isIncomplete();
}

namespace {

struct KexInit {
    // The lists of ciphers, MACs and compressions are two each: to the server, then from it.
    enum List { kMethods = 0, kHostKeys = 1, kCipherLists = 2, kMacLists = 4, kCompressionLists = 6, kCount = 10 };

    bool parse(SshBytes payload) {
        SshMessage::Reader fields(payload);
        return fields.skip(1 + kCookieSize) &&
               std::all_of(lists, lists + kCount, [&](SshBytes& list) { return fields.parseBytes(list); }) &&
               fields.parseBool(guessFollows);
    }

    SshBytes lists[kCount];
    bool guessFollows = false;
};

SshBytes firstNameOf(SshBytes list) {
    return {list.data, static_cast<unsigned int>(std::find(list.data, list.data + list.size, ',') - list.data)};
}

class Chooser {
  public:
    Chooser(const KexInit& ours, const KexInit& servers, LogBase& log) : m_ours(ours), m_servers(servers), m_log(log) {}

    template <typename Row, size_t N>
    bool choose(const Row (&table)[N], int list, const char* kind, const Row*& chosen) const {
        SshMessage::Reader ours(m_ours.lists[list]);
        do {
            const SshBytes name = firstNameOf(ours.rest());
            chosen = rowNamed(table, name);
            if (chosen && SshMessage::listContains(m_servers.lists[list], chosen->name)) return true;
            ours.skip(name.size);
        } while (ours.skip(1));
        m_log.LogError("The server has none of our algorithms of one kind.");
        m_log.LogData("kind", kind);
        SshMessage::logPeerText("clientAlgorithms", m_ours.lists[list], m_log);
        SshMessage::logPeerText("serverAlgorithms", m_servers.lists[list], m_log);
        return false;
    }

    bool chooseSuite(int direction, SshSuite& suite) const {
        return choose(kCiphers, KexInit::kCipherLists + direction, "cipher", suite.cipher) &&
               (suite.cipher->isGcm || choose(kMacs, KexInit::kMacLists + direction, "mac", suite.mac)) &&
               choose(kCompressions, KexInit::kCompressionLists + direction, "compression", suite.compression);
    }

    bool beginAlike(int list) const {
        const SshBytes ours = firstNameOf(m_ours.lists[list]), servers = firstNameOf(m_servers.lists[list]);
        return ours.size == servers.size && !memcmp(ours.data, servers.data, ours.size);
    }

  private:
    const KexInit &m_ours, &m_servers;
    LogBase& m_log;
};

}  // namespace

bool SshAlgorithms::choose(SshBytes ourKexInit, SshBytes serversKexInit, SshChoice& choice, LogBase& log) {
    KexInit ours, servers;
    if (!ours.parse(ourKexInit) || !servers.parse(serversKexInit)) return failWith(log, "Invalid KEXINIT message.");
    const Chooser chooser(ours, servers, log);
    SshChoice found;
    if (!chooser.choose(kKexMethods, KexInit::kMethods, "keyExchange", found.kex) ||
        !chooser.choose(kSignatureMethods, KexInit::kHostKeys, "hostKey", found.hostKey) ||
        !chooser.chooseSuite(0, found.out) || !chooser.chooseSuite(1, found.in))
        return false;
    found.serverIsStrict = SshMessage::listContains(servers.lists[KexInit::kMethods], "kex-strict-s-v00@openssh.com");
    found.serverHasRsaSha256 = SshMessage::listContains(servers.lists[KexInit::kHostKeys], "rsa-sha2-256");
    found.serverGuessedWrong =
        servers.guessFollows && !(chooser.beginAlike(KexInit::kMethods) && chooser.beginAlike(KexInit::kHostKeys));
    choice = found;
    return true;
}

void SshChoice::logTo(LogBase& log) const {
    log.LogData("keyExchangeAlg", kex->name);
    log.LogData("hostKeyAlg", hostKey->name);
    for (const SshSuite* suite : {&out, &in}) {
        StringBuffer names(suite->cipher->name);
        if (suite->mac) names.append2(", ", suite->mac->name);
        names.append2(", ", suite->compression->name);
        log.LogDataSb(suite == &out ? "clientToServer" : "serverToClient", names);
    }
}

// Gives every member secrets that can be recognised, and looks for them in all that the library tells about its work.
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <regex>
#include <set>

#include "api/members/Fence.h"
#include "api/members/Members.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

// ---- What is recognised: the secret repeats itself, so that each of its codings has few faces ----

const std::string kPattern = "Zq7Secrt";
const std::string kSecret = kPattern + kPattern + kPattern + kPattern;

std::string base64(const std::string& bytes) {
    constexpr char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string out;
    for (size_t i = 0; i < bytes.size(); i += 3) {
        unsigned int group = 0;
        for (size_t j = i; j < i + 3; ++j)
            group = group << 8 | (j < bytes.size() ? static_cast<unsigned char>(bytes[j]) : 0);
        for (int shift = 18; shift >= 0; shift -= 6) out += kDigits[group >> shift & 63];
    }
    const size_t padding = (3 - bytes.size() % 3) % 3;
    return out.replace(out.size() - padding, padding, padding, '=');
}

std::string wide(const std::string& ascii) {
    std::string out;
    for (char c : ascii) out += c, out += '\0';
    return out;
}

std::string lower(std::string text) {
    std::transform(text.begin(), text.end(), text.begin(), [](unsigned char c) { return tolower(c); });
    return text;
}

// Where a secret begins, or npos: as it is, in hex or in base64, also of UTF-16.
size_t findSecret(const std::string& text) {
    static const std::vector<std::string> inBase64 = [] {
        std::vector<std::string> faces;
        for (size_t i = 0; i < kPattern.size(); ++i) faces.push_back(base64(kSecret.substr(i, 6)));
        for (size_t i = 0; i < 2 * kPattern.size(); ++i) faces.push_back(base64(wide(kSecret).substr(i, 9)));
        return faces;
    }();
    for (const std::string& face : inBase64)
        if (const size_t at = text.find(face); at != std::string::npos) return at;

    const std::string folded = lower(text);
    if (const size_t at = folded.find(lower(kPattern)); at != std::string::npos) return at;
    std::string digits;  // without what may stand between them
    std::vector<size_t> places;
    for (size_t i = 0; i < folded.size(); ++i) {
        if (strchr(" %:-", folded[i])) continue;
        digits += folded[i];
        places.push_back(i);
    }
    for (const std::string& bytes : {kPattern, wide(kPattern)})
        if (const size_t at = digits.find(lower(toHex(bytes))); at != std::string::npos) return places[at];
    return std::string::npos;
}

// ---- What the library tells ----

char running[200];
std::set<std::string> found;

void inspect(const std::string& where, const std::string& text) {
    const size_t at = findSecret(text);
    if (at == std::string::npos) return;
    const size_t start = text.rfind('\n', at) + 1;
    const std::string line = text.substr(start, std::min<size_t>(text.find_first_of("\r\n", at) - start, 160));
    if (found.insert(running + line.substr(0, line.find(':'))).second)
        fprintf(stderr, "%s: %s: %s\n", running, where.c_str(), line.c_str());
}

void onProgress(const uint16_t* name, const uint16_t* value) {
    // This event is the request itself.
    if (utf8(name) != "HttpRequestBegin") inspect("ProgressInfo", utf8(name) + ": " + utf8(value));
}
void onText(const uint16_t* text) { inspect("TextData", utf8(text)); }

void inspectObject(const std::string& cls, uintptr_t handle) {
    for (const char* log : {"_lastErrorTextW", "_lastErrorXmlW", "_lastErrorHtmlW", "_sessionLogW", "_tunnelLogW",
                            "_acceptLogW", "_smtpSessionLogW", "_pop3SessionLogW", "_resultErrorTextW"}) {
        if (isExported(cls + log)) inspect(log, utf8(reinterpret_cast<const void*>(call(cls + log, {handle}))));
    }
}

// ---- What it is given ----

// In which the secrets come, and the name of a coding that fits.
struct Form {
    std::string text, encoding;
};

// Whether an argument or a property of that name is a secret, or a text that may have one in it.
bool mayBeSecret(const std::string& name) {
    static const std::regex kSecret(
        ".*(pass|pin|secret|key|token|auth|cookie|session|credential|claims|jwe|jwk|jws|json|xml|pem|data|text|value|"
        "content|body|encoded|mime|html|message|hex|params|entropy|query|csv|fields|wrapped).*|"
        "[pqrs]|rss|mht|other|xfdl|word|line",
        std::regex::icase);
    static const std::regex kNever(
        ".*(alg|canon|container|date.*|dir|directives|domain|extension|filter|format|header|id|location|login|method|"
        "name|path|pattern|pinset|prefix|protection|protocol|type|unpack|url|endpoint|realm|callback|selector|"
        "charset)s?|public.*|xmllisting|key(words|spec|info.*)|context.*|(aws)?accesskey|.*consumerkey|pathormime",
        std::regex::icase);
    static std::map<std::string, bool> known;
    const auto [entry, isNew] = known.try_emplace(name);
    if (isNew) entry->second = std::regex_match(name, kSecret) && !std::regex_match(name, kNever);
    return entry->second;
}

std::string valueFor(const std::string& name, const Form& form) {
    static const std::map<std::string, std::string> kValues = {
        {"charset", "utf-8"},
        {"hashalg", "sha256"},
        {"hashalgorithm", "sha256"},
        {"signingalg", "sha256"},
        {"cryptalgorithm", "aes"},
        {"curve", "secp256r1"},
        {"url", "http://user:" + kSecret + "@loopback.test:9/a?access_token=" + kSecret},
        {"urlpath", "/a?access_token=" + kSecret},
        {"verb", "POST"},
        {"contenttype", "application/x-www-form-urlencoded"},
        {"path", "secret.txt"},
        {"inpath", "secret.txt"},
        {"localpath", "secret.txt"},
        {"outpath", "out"},
        {"dirpath", "."},
        {"sessionlogfilename", "session.log"},
        {"tunnellogpath", "session.log"},
        {"acceptlogpath", "session.log"},
        {"jsonpath", "password"},
        {"tagpath", "password"},
        {"tag", "password"},
        {"attrname", "password"},
        {"name", "Authorization"},
        {"uncommonoptions", ""},
        {"authmethod", ""},
    };
    const std::string folded = lower(name);
    const auto contains = [&](const char* word) { return folded.find(word) != std::string::npos; };
    const auto known = kValues.find(folded);
    if (known != kValues.end()) return known->second;
    if (contains("host")) return "loopback.test";
    if (contains("ipaddress")) return "";
    if (name == "command") return (running == strstr(running, "ZvImapU") ? "LOGIN user " : "PASS ") + kSecret;
    if (contains("encoding")) return form.encoding;
    return mayBeSecret(name) ? form.text : "x";
}

// What one call is given, until it has returned.
class Given {
  public:
    uintptr_t text(const std::string& ascii) {
        return reinterpret_cast<uintptr_t>(
            m_texts.emplace_back(new std::u16string(ascii.begin(), ascii.end()))->c_str());
    }

    uintptr_t object(const std::string& cls, const std::string& name, const Form& form) {
        static const std::map<std::string, const char*> kLoaders = {
            {"ZvSecureStringU", "_AppendW"}, {"ZvStringBuilderU", "_AppendW"}, {"ZvJsonObjectU", "_LoadW"},
            {"ZvXmlU", "_LoadXmlW"},         {"ZvPrivateKeyU", "_LoadPemW"},   {"ZvSshKeyU", "_FromOpenSshPrivateKeyW"},
            {"ZvStringArrayU", "_AppendW"},  {"ZvStringTableU", "_AppendW"},
        };
        const uintptr_t handle = m_objects.emplace_back(new Object(cls))->handle();
        const bool isList = cls == "ZvStringArrayU" || cls == "ZvStringTableU";
        const uintptr_t content = text(name == "username" || isList ? "x"
                                       : name == "params"           ? "{\"password\":\"" + kSecret + "\"}"
                                                                    : form.text);
        if (const auto loader = kLoaders.find(cls); loader != kLoaders.end()) {
            call(cls + loader->second, {handle, content});
        } else if (cls == "ZvBinDataU" && name != "reply") {
            call("ZvBinDataU_AppendStringW", {handle, content, text("utf-8")});
        } else if (cls == "ZvByteData") {
            const std::string bytes = valueFor(name, form);
            call("ZvByteData_append2", {handle, reinterpret_cast<uintptr_t>(bytes.data()), bytes.size()});
        } else if (cls == "ZvHttpRequestU") {
            call("ZvHttpRequestU_AddParamW", {handle, text("password"), content});
            call("ZvHttpRequestU_AddHeaderW", {handle, text("Authorization"), text("Bearer " + kSecret)});
        }
        return handle;
    }

  private:
    std::vector<std::unique_ptr<Object>> m_objects;
    std::vector<std::unique_ptr<std::u16string>> m_texts;
};

// ---- The calls ----

void turnLogsOn(const std::string& cls, uintptr_t self) {
    Given given;
    const auto set = [&](const char* member, uintptr_t value) {
        if (isExported(cls + member)) call(cls + member, {self, value});
    };
    for (const char* member :
         {"_putVerboseLoggingW", "_putKeepSessionLogW", "_putKeepTunnelLogW", "_putKeepAcceptLogW"})
        set(member, 1);
    set("_putDebugLogFilePathW", given.text("debug.log"));
    set("_setFnProgressInfoW", reinterpret_cast<uintptr_t>(onProgress));
    set("_setFnTextDataW", reinterpret_cast<uintptr_t>(onText));
}

void tryMember(const std::string& cls, const Function& f, uintptr_t self, const Form& form) {
    snprintf(running, sizeof running, "%s", f.name.c_str());
    alarm(120);
    const size_t put = f.name.find("_put");
    alignas(8) char record[128] = {};
    Given given;
    Words words{self};
    size_t next = 1;
    for (size_t i = 1; i < f.parameters.size(); ++i) {
        const auto& [type, declared] = f.parameters[i];
        if (type == "double") continue;
        const std::string name = declared == "newVal" ? f.name.substr(put + 4, f.name.size() - put - 5) : declared;
        uintptr_t& word = words.at(next++);
        if (const std::string other = classIn(type); !other.empty())
            word = given.object(other, name, form);
        else if (type == "const uint16_t*")
            word = given.text(valueFor(name, form));
        else if (type == "const void*")
            word = reinterpret_cast<uintptr_t>(form.text.data());
        else if (type.back() == '*')
            word = reinterpret_cast<uintptr_t>(record);
        else if (f.parameters[i - 1].type == "const void*")
            word = form.text.size();
        else if (type.rfind("Zv", 0) != 0)                         // else it is a function to call back
            word = lower(name).find("port") == std::string::npos;  // nobody answers at port 0
    }
    const uintptr_t result = call(f.name, words);
    if (const std::string other = classIn(f.result); !other.empty() && result) {
        const Object returned(other, result);
        if (other == "ZvTaskU") call("ZvTaskU_RunSynchronouslyW", {result});
        inspectObject(other, result);
    }
    inspectObject(cls, self);
    for (const char* file : {"debug.log", "session.log"}) {
        if (std::filesystem::exists(file)) inspect(file, TempDir::read(file));
        std::filesystem::remove(file);
    }
}

// Left out: twins that only return their text in another way, what would turn the logs off, and members that are there
// to log, to find something by its name or date, or to write what everybody may read.
bool isTried(const std::string& member) {
    static const std::regex kLeftOut(
        "\\w+_((?!put)[a-z].*|put(VerboseLogging|Keep|DebugLog|TunnelLog|AcceptLog)W|.*SleepMs.*|SaveLastError.*|"
        "FindCertBy.*|SetEncoded(Aad|AuthTag|IV|Salt)W|LoadBy.*|.*LogLine.*|AspUnpack.*)|Zv(Cache|DateTime|Log|Xmp)U_."
        "*");
    return !std::regex_match(member, kLeftOut);
}

std::vector<Form> forms() {
    const std::string rsa = TempDir::read(TEST_DATA_DIR "/api/recognisable.pem");
    const std::string ec =
        "-----BEGIN PRIVATE KEY-----\n"
        "MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgWnE3U2VjcnRacTdT\n"
        "ZWNydFpxN1NlY3J0WnE3U2VjcnShRANCAARE4J/T2WbKC2I896PMTRUFiWkPU2R/\n"
        "/9KPvUyVYLnYC46WceItVsHBVxuMvDd6M92AysbzK0yJdp3C6Ldbss9A\n"
        "-----END PRIVATE KEY-----\n";
    const auto rewritten = [](const std::string& pem, const char* member) {
        const Object key("ZvPrivateKeyU");
        call("ZvPrivateKeyU_LoadPemW", {key.handle(), Given().text(pem)});
        return utf8(reinterpret_cast<const void*>(call(member, {key.handle()})));
    };
    return {
        {kSecret, "utf-8"},
        {toHex(kSecret), "hex"},
        {rsa, "base64"},
        {ec.substr(28, ec.rfind("\n-----") - 27), "base64"},
        {rewritten(rsa, "ZvPrivateKeyU_getXmlW"), "base64"},
        {rewritten(ec, "ZvPrivateKeyU_getJwkW"), "base64"},
        {"{\"password\":\"" + kSecret + "\",\"access_token\":\"" + kSecret + "\"}", "base64"},
        {"ya29." + kSecret, "base64"},
        {"Authorization: Basic " + base64("user:" + kSecret) + "\r\nCookie: session=" + kSecret + "\r\n\r\n", "base64"},
    };
}

void sayWhatRan(int signal) {
    fprintf(stderr, "%s in %s\n", signal == SIGALRM ? "No end" : "A crash", running);
    _exit(1);
}

// In a process of its own, as in EveryMemberPosixTest.cpp.
[[noreturn]] void tryClass(const std::string& cls, const std::string& folder) {
    Fence::raise(folder);
    signal(SIGALRM, sayWhatRan);
    {
        const std::vector<Function> members = membersOf(cls);
        std::vector<Form> given = forms();
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
        given.resize(3);  // the logs are the same there, and the calls take long
#endif
        bool isFirst = true;
        for (const Form& form : given) {
            const std::string create = cls + "_Create2W";
            const Object one(cls, isExported(create) ? call(create, {1}) : call(cls + "_CreateW"));
            for (const Function& f : members) {
                if (!isTried(f.name) || (!isFirst && f.name.find("Async") != std::string::npos)) continue;
                // Some file systems write a file that is cut short to the disk at once.
                std::error_code ignored;
                std::filesystem::remove("secret.txt", ignored);
                std::ofstream("secret.txt") << form.text;
                turnLogsOn(cls, one.handle());
                tryMember(cls, f, one.handle(), form);
            }
            isFirst = false;
        }
    }
    exit(found.empty() ? 0 : 1);
}

using SlowSecrets = testing::TestWithParam<std::string>;

TEST_P(SlowSecrets, StayOutOfEveryLog) {
    const TempDir dir;
    EXPECT_EXIT(tryClass(GetParam(), dir.dir()), testing::ExitedWithCode(0), "");
}

INSTANTIATE_TEST_SUITE_P(, SlowSecrets, testing::ValuesIn(exportedClasses()),
                         [](const auto& info) { return info.param; });

TEST(SecretsTest, AreRecognised) {
    for (const std::string& text : {kSecret, lower(kSecret), toHex(kSecret), base64("a" + kSecret),
                                    base64("ab" + kSecret), base64(wide(kSecret)), toHex(wide(kSecret))})
        EXPECT_NE(findSecret("x" + text), std::string::npos) << text;
}

}  // namespace

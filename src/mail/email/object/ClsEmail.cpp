// The object as a whole: its life, its copies, and mail merge.
#include <algorithm>
#include <new>

#include "core/strings/StringPair.h"
#include "crypto/cipher/_zvCryptAes2.h"
#include "crypto/cipher/_zvSymSettings.h"
#include "mail/email/object/ClsEmailCall.h"

// Taking a reference rules out a null tree. The object owns the node from here on, so it must come
// from new and have no other owner: the destructor deletes it.
ClsEmail::ClsEmail(Email2& tree) : m_root(&tree) {
    m_clsType = 8;
    m_replacements.m_ownsObjects = true;
}

ClsEmail::~ClsEmail() { delete m_root; }

ClsEmail* ClsEmail::createNewCls() { return createNewClsEm(onFreshCommon(Email2::createNewObject)); }

// A failed allocation gives null instead of an exception, and the tree is then deleted here, so
// callers can pass a fresh clone straight in without keeping a pointer for cleanup. A null tree
// takes the same path, where the delete does nothing.
ClsEmail* ClsEmail::createNewClsEm(Email2* tree) {
    ClsEmail* object = tree ? new (std::nothrow) ClsEmail(*tree) : nullptr;
    if (!object) delete tree;
    return object;
}

void ClsEmail::Clear() { replaceTree(Email2::createNewObject); }

void ClsEmail::put_UncommonOptions(const XString& keywords) {
    CritSecExitor lock(this);
    ClsBase::put_UncommonOptions(keywords);
    const bool forbids = keywords.containsSubstringUtf8("NO_FORMAT_FLOWED");
    // A static member of _zvContentType, so it holds for the whole process: the latest call on any
    // ClsEmail decides it, also when the keywords lack the option.
    _zvContentType::m_noFormatFlowed = forbids;
    if (forbids) m_root->refreshContentTypeHeader();
}

int ClsEmail::get_Size() {
    CritSecExitor lock(this);
    StringBuffer told;
    // With neither parts nor a body in the tree, measuring it would count the header alone, so the
    // field wins if it is there: 52000 in it gives 52000.
    const bool isHeaderOnly = m_root->getNumParts() == 0 && m_root->getNonMultipartBody3().empty();
    if (isHeaderOnly && m_root->getHeaderFieldUtf8("zvx-imap-totalSize", told)) return told.intValue();
    // The cap keeps the cast from turning negative: 3000000000 bytes become 2147483647.
    return static_cast<int>(std::min<unsigned int>(m_root->getEmailSize(), INT32_MAX));
}

unsigned int ClsEmail::getSendCost() const {
    CritSecExitor lock(this);
    // Multiplied in 64 bits because 2000000000 * 3 does not fit in 32. That figure gives
    // 3000000000, while 4000000000 would give 6000000000 and is capped at 4294967295.
    return static_cast<unsigned int>(std::min<uint64_t>(uint64_t{m_root->getSendCost()} * 3 / 2, UINT32_MAX));
}

bool ClsEmail::GenerateFilename(XString& out) {
    CritSecExitor lock(this);
    m_root->genEmailFilename(emptiedText(out));
    return true;
}

bool ClsEmail::GetFileContent(const XString& path, DataBuffer& out) {
    MethodCall call(*this, "GetFileContent");
    out.clear();
    return call.ends(out.loadFileX(path, m_log));
}

bool ClsEmail::ApplyFixups(const XString& keywords) {
    MethodCall call(*this, "ApplyFixups");
    if (!keywords.containsSubstringNoCaseUtf8("FixRelated")) return true;
    m_log.LogInfo("Applying fixup: FixRelated");
    m_root->fixRelated(m_log);
    return true;
}

// ---- Copies ----

static const StringPair* pairAt(const ExtPtrArray& pairs, int i) {
    // The cast relies on the array holding nothing but StringPairs. Callers pass indexes outside
    // it, -1 included, and test for null, so elementAt has to answer those with null.
    return static_cast<StringPair*>(pairs.elementAt(i));
}

ClsEmail* ClsEmail::Clone() {
    MethodCall call(*this, "Clone");
    ClsEmail* copy = createNewClsEm(m_root->clone_v3(false));
    bool ok = copy != nullptr;
    // Stops at the first pair that cannot be appended. With a null copy ok is false from the
    // start, so the body never uses one.
    for (int i = 0; ok && i < m_replacements.getSize(); i++)
        ok = copy->m_replacements.appendStringPair(pairAt(m_replacements, i)->getKey(),
                                                   pairAt(m_replacements, i)->getValue());
    if (!ok) {
        m_log.LogError("Clone failed!");
        return keptIf(false, copy);
    }
    copy->m_security = m_security;
    copy->m_prependHeaders = get_PrependHeaders();
    copy->m_unpackUseRelPaths = get_UnpackUseRelPaths();
    copy->put_VerboseLogging(get_VerboseLogging());
    return copy;
}

ClsEmail* ClsEmail::cloneForBundle() const {
    CritSecExitor lock(this);
    LogNull log;
    ClsEmail* copy = createNewClsEm(m_root->clone_v3(false));
    if (copy) copy->m_security = m_security;
    // A copy whose certificates could not be merged counts as failed. The && keeps a null copy
    // from being used.
    return keptIf(copy && copy->mergeSysCerts(*this, log), copy);
}

ClsEmail* ClsEmail::createAnswer(const char* method, bool isReply) {
    MethodCall call(*this, method);
    // The conversion works on a clone, so this e-mail stays as it is. If cloning fails, null skips
    // both branches and passes through createNewClsEm to the caller.
    Email2* answer = m_root->clone_v3(false);
    if (answer && isReply) {
        answer->convertToReply(m_log);
        answer->dropAllButTexts();
    } else if (answer) {
        answer->convertToForward(m_log);
    }
    return call.ends(createNewClsEm(answer));
}

ClsEmail* ClsEmail::CreateReply() { return createAnswer("CreateReply", true); }
ClsEmail* ClsEmail::CreateForward() { return createAnswer("CreateForward", false); }

// ---- Bodies under a password. Weak, but stored e-mails need exactly this. ----

bool ClsEmail::cryptBodies(const char* method, bool encrypt, const XString& password) {
    MethodCall call(*this, method);
    _zvCryptAes2 aes;
    _zvSymSettings settings;
    // Both directions share the key length and the way the password becomes a key. Changing either
    // would leave e-mails encrypted earlier unreadable.
    settings.setKeyLength(128, _zvCrypt::kAes);
    settings.setKeyByNullTerminated(secret(password).getAnsi());
    if (encrypt) return call.ends(m_root->aesStandardEncryptAnsi(aes, settings, m_log));
    const bool legacy = m_log.hasOption("LEGACY_AES_DECRYPT");
    if (legacy) m_log.LogInfo("Using legacy AES decrypt for email.");
    return call.ends(m_root->aesStandardDecryptAnsi(aes, legacy, settings, m_log));
}

bool ClsEmail::AesEncrypt(const XString& password) { return cryptBodies("AesEncrypt", true, password); }
bool ClsEmail::AesDecrypt(const XString& password) { return cryptBodies("AesDecrypt", false, password); }

// ---- Mail merge ----

int ClsEmail::findPattern(const char* pattern) const {
    for (int i = 0; i < m_replacements.getSize(); i++) {
        // The comparison is exact, so {City} and {city} are two patterns.
        if (strcmp(pairAt(m_replacements, i)->getKey(), pattern) == 0) return i;
    }
    return -1;
}

int ClsEmail::get_NumReplacePatterns() {
    CritSecExitor lock(this);
    return m_replacements.getSize();
}

bool ClsEmail::hasReplaceStrings() const {
    CritSecExitor lock(this);
    return m_replacements.getSize() != 0;
}

bool ClsEmail::SetReplacePattern(const XString& pattern, const XString& replacement) {
    MethodCall call(*this, "SetReplacePattern");
    if (pattern.isEmpty()) return failWith(m_log, "Pattern is empty");
    m_log.LogDataX("pattern", pattern);
    m_log.LogDataX("replace_string", replacement);
    // Removing the old pair first keeps the keys unique. For a new pattern the index is -1, and
    // delete ignores the null that removeAt must then return. A pattern set again moves to the
    // end: A, B becomes B, A.
    delete m_replacements.removeAt(findPattern(pattern.getUtf8()));
    return m_replacements.appendStringPair(pattern.getUtf8(), replacement.getUtf8());
}

bool ClsEmail::getReplacement(const char* method, int index, bool value, XString& out) {
    MethodCall call(*this, method);
    out.clear();
    if (const StringPair* pair = pairAt(m_replacements, index))
        return setText(out, value ? pair->getValue() : pair->getKey());
    m_log.LogError("No pattern at the specified index");
    m_log.LogDataLong("index", index);
    return false;
}

bool ClsEmail::GetReplacePattern(int index, XString& out) {
    return getReplacement("GetReplacePattern", index, false, out);
}
bool ClsEmail::GetReplaceString(int index, XString& out) {
    return getReplacement("GetReplaceString", index, true, out);
}

bool ClsEmail::GetReplaceString2(const XString& pattern, XString& out) {
    MethodCall call(*this, "GetReplaceString2");
    out.clear();
    if (pattern.isEmpty()) return failWith(m_log, "Pattern is empty");
    if (const StringPair* pair = pairAt(m_replacements, findPattern(pattern.getUtf8())))
        return setText(out, pair->getValue());
    notFound(m_log, "pattern", pattern.getUtf8());
    m_log.LogError("Pattern not found");
    m_log.LogDataX("pattern", pattern);
    return false;
}

Email2* ClsEmail::cloneWithReplacements(bool forSending, LogBase& log) const {
    CritSecExitor lock(this);
    Email2* copy = m_root->clone_v3(forSending);
    // hasReplaceStrings takes the lock that is already held here, so the lock must let the same
    // thread enter twice.
    if (!copy || !hasReplaceStrings()) return copy;
    LogContextExitor context(log, "cloneWithReplacements");
    for (int i = 0; i < m_replacements.getSize(); i++) {
        StringBuffer line;
        line.append3("Replacing [", pairAt(m_replacements, i)->getKey(), "] with [");
        line.append2(pairAt(m_replacements, i)->getValue(), "]");
        log.LogInfo(line.getString());
    }
    // The loop above only logs; the text changes here, and in the copy alone.
    copy->replaceStrings(m_replacements, log);
    return copy;
}

void ClsEmail::getSmtpReversePath(StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    m_root->getSmtpReversePathUtf8(out, log);
    // The sender's address in the tree may still contain patterns. Without this step the envelope
    // would carry them unreplaced.
    Email2::replaceStringsSb(m_replacements, out);
}

bool ClsEmail::getAllRecipientAddressesA(ExtPtrArraySb& out) const {
    CritSecExitor lock(this);
    return m_root->getAllRecipientAddressesA(out, &m_replacements);
}

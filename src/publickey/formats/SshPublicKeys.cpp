/*
 * Reads and writes public SSH keys as a binary blob, as a one-line text and as an SSH2 block with
 * headers. Both text readers only cut out and decode the Base64 part, then leave the key to
 * loadPublicBlob, where the name inside the blob selects the type and so the fields that must
 * follow. Both text writers and the fingerprint start from SshKeyFields::writeBlob, which fails
 * for a key without an SSH name, so the name they write afterwards isn't null.
 */
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/HashState.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/dsa/dsa_key.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/formats/SshKeyFields.h"
#include "publickey/formats/SshKeyFormats.h"
#include "publickey/rsa/rsa_key.h"

static constexpr char kEcdsaPrefix[] = "ecdsa-sha2-";

// kNone for a name that we don't have.
static int keyTypeOf(const StringBuffer& name) {
    if (name.equals("ssh-rsa")) return _zvPublicKey::kRsa;
    if (name.equals("ssh-dss")) return _zvPublicKey::kDsa;
    if (name.equals("ssh-ed25519")) return _zvPublicKey::kEd25519;
    for (const char* ecdsa : {"ecdsa-sha2-nistp256", "ecdsa-sha2-nistp384", "ecdsa-sha2-nistp521"}) {
        if (name.equals(ecdsa)) return _zvPublicKey::kEcc;
    }
    // loadPublicBlob and loadOpenSshLine use the result as a condition, so kNone has to be 0 and
    // the types mustn't be.
    return _zvPublicKey::kNone;
}

// `fields` must stand just behind the name. The order of the numbers is that of the SSH format, e
// before n for RSA.
static bool readPublicFields(const StringBuffer& name, SshKeyFields& fields, _zvPublicKey& key, LogBase& log) {
    if (!key.initNewKey(keyTypeOf(name))) return false;
    if (rsa_key* rsa = key.getRsaKey_careful()) return fields.numbers({&rsa->e, &rsa->n}) && !rsa->isEmpty();
    if (dsa_key* dsa = key.getDsaKey_careful())
        return fields.numbers({&dsa->p, &dsa->q, &dsa->g, &dsa->y}) && !dsa->isEmpty();
    DataBuffer point;
    // loadEd25519Public gets a bare pointer, so the size has to be checked first.
    if (key.isEd25519())
        return fields.string(point) && point.getSize() == 32 && key.loadEd25519Public(point.getData2());
    StringBuffer curve;
    // The curve is named twice and both must agree: behind "ecdsa-sha2-nistp256" comes the field
    // "nistp256".
    return fields.text(curve) && curve.equals(name.getString() + strlen(kEcdsaPrefix)) && fields.string(point) &&
           key.getEccKey_careful()->loadSshPubKey(curve.getString(), point, log);
}

bool SshKeyFormats::loadPublicBlob(const DataBuffer& blob, _zvPublicKey& key, LogBase& log) {
    SshKeyFields fields(blob);
    StringBuffer name;
    if (fields.text(name) && readPublicFields(name, fields, key, log) && fields.atEnd()) return true;
    // A failure may come after some fields have been stored, and bytes behind the last field are a
    // failure too.
    key.clearPublicKey();
    log.LogError(keyTypeOf(name) ? "Invalid SSH public key." : "Unsupported SSH key type.");
    log.LogDataSbN("keyType", name, 64);
    return false;
}

// Takes what stands before the next of the separators, and passes over those in front of it.
static bool nextPiece(const char*& text, const char* separators, StringBuffer& piece) {
    // Moves the caller's pointer to the end of the piece but not past the separator, so that
    // loadOpenSshLine can still see whether the line ends there. False at the end of the text.
    text += strspn(text, separators);
    const auto length = static_cast<unsigned int>(strcspn(text, separators));
    piece.clear();
    const bool ok = length && piece.appendN(text, length);
    text += length;
    return ok;
}

bool SshKeyFormats::loadOpenSshLine(const char* text, _zvPublicKey& key, StringBuffer& comment, LogBase& log) {
    constexpr char kWhiteSpace[] = " \t\r\n";
    key.clearPublicKey();
    comment.clear();
    StringBuffer name, encoded, innerName;
    name.setSecureBuf(true);  // the text may be anything that happens to hold a key's name
    // In "no-pty ssh-rsa AAAA" this skips "no-pty" and stops with `text` behind "ssh-rsa". If no
    // name turns up, the text is used up and the next nextPiece fails.
    while (nextPiece(text, kWhiteSpace, name) && !keyTypeOf(name)) {
    }
    DataBuffer blob;
    // The blob repeats the key's name, and the two must be the same.
    if (!nextPiece(text, kWhiteSpace, encoded) ||
        !ContentCoding::decodeBase64ToDb(encoded.getString(), encoded.getSize(), blob) ||
        !SshKeyFields(blob).text(innerName) || !innerName.equals(name)) {
        return failWith(log, "Invalid OpenSSH public key.");
    }
    comment.appendN(text, static_cast<unsigned int>(strcspn(text, "\r\n")));
    comment.trim2();
    return loadPublicBlob(blob, key, log);
}

// A header line, with those that continue it.
static void readHeader(const char*& text, StringBuffer& line, StringBuffer& comment) {
    constexpr char kComment[] = "Comment:";
    // The backslash goes before the next line is added, and the new last character is tested
    // again: `ab\` and `cd` give `abcd`.
    for (StringBuffer more; line.lastChar() == '\\' && nextPiece(text, "\r\n", more); line.append(more))
        line.shorten(1);
    // Other headers are dropped only now, after joining; otherwise their continuation lines would
    // be taken for Base64.
    if (!line.beginsWithIgnoreCase(kComment)) return;
    comment.setString(line.getString() + strlen(kComment));
    comment.trim2();
    // A lone quote is both first and last character, hence the test of the size.
    if (comment.getSize() < 2 || comment.charAt(0) != '"' || comment.lastChar() != '"') return;
    comment.shorten(1);
    comment.removeChunk(0, 1);
}

bool SshKeyFormats::loadRfc4716(const char* text, _zvPublicKey& key, StringBuffer& comment, LogBase& log) {
    key.clearPublicKey();
    comment.clear();
    StringBuffer line, encoded;
    while (nextPiece(text, "\r\n", line) && !line.containsSubstring("BEGIN SSH")) {
    }
    while (nextPiece(text, "\r\n", line)) {
        // Base64 has no colon, so one marks a header.
        if (line.containsChar(':')) {
            readHeader(text, line, comment);
        } else if (!line.containsSubstring("END SSH")) {
            encoded.append(line);
        } else {
            DataBuffer blob;
            return ContentCoding::decodeBase64ToDb(encoded.getString(), encoded.getSize(), blob) &&
                   loadPublicBlob(blob, key, log);
        }
    }
    return failWith(log, "The SSH2 public key has no BEGIN or no END line.");
}

// ---- Writing ----

const char* SshKeyFormats::keyName(const _zvPublicKey& key, LogBase& log) {
    if (key.isRsa()) return "ssh-rsa";
    if (key.isDsa()) return "ssh-dss";
    if (key.isEd25519()) return "ssh-ed25519";
    StringBuffer curve;
    // For a key of another kind the curve stays empty, matches nothing below, and the error is
    // logged.
    if (key.isEcc()) key.getEccKey_careful()->getJwkCurveName(curve, log);
    if (curve.equals("P-256")) return "ecdsa-sha2-nistp256";
    if (curve.equals("P-384")) return "ecdsa-sha2-nistp384";
    if (curve.equals("P-521")) return "ecdsa-sha2-nistp521";
    log.LogError(key.isEcc() ? "SSH has ECDSA keys only on the curves P-256, P-384 and P-521." : "No public key.");
    return nullptr;
}

bool SshKeyFormats::fingerprint(const _zvPublicKey& key, StringBuffer& out, LogBase& log) {
    DataBuffer blob;
    Digest digest;
    out.clear();
    return SshKeyFields::writeBlob(key, blob, log) && digestOf(kMd5, blob, digest) &&
           out.append2(keyName(key, log), " ") && out.append(key.getBitLength()) && out.appendChar(' ') &&
           DataBuffer::toHexString2(digest, kMd5.digestSize, true, out, true);
}

bool SshKeyFormats::writeOpenSshLine(const _zvPublicKey& key, const char* comment, StringBuffer& out, LogBase& log) {
    DataBuffer blob;
    out.clear();
    return SshKeyFields::writeBlob(key, blob, log) && out.append2(keyName(key, log), " ") &&
           ContentCoding::encodeBase64_noCrLf(blob.getData2(), blob.getSize(), out) &&
           (!*comment || out.append2(" ", SshKeyFields::oneLine(comment).getString()));
}

static void writeCommentHeader(const char* comment, StringBuffer& out) {
    constexpr size_t kLongestLine = 72;
    StringBuffer header;
    header.append3("Comment: \"", SshKeyFields::oneLine(comment).getString(), "\"");
    const char* rest = header.getString();
    // Each cut line has at most 71 bytes and the backslash. A header of 100 ASCII characters
    // becomes 71 and 29.
    while (strlen(rest) > kLongestLine) {
        unsigned int n = kLongestLine - 1;
        // A UTF-8 character has at most three continuation bytes. If bytes 70 and 71 are such, n
        // becomes 69 and the whole character moves to the next line.
        for (int back = 0; back < 3 && (rest[n] & 0xC0) == 0x80; ++back) --n;  // not inside a character
        out.appendN(rest, n);
        out.append("\\\r\n");
        rest += n;
    }
    out.append2(rest, "\r\n");
}

bool SshKeyFormats::writeRfc4716(const _zvPublicKey& key, const char* comment, StringBuffer& out, LogBase& log) {
    constexpr unsigned int kLineWidth = 64;
    DataBuffer blob;
    out.clear();
    if (!SshKeyFields::writeBlob(key, blob, log)) return false;
    out.append("---- BEGIN SSH2 PUBLIC KEY ----\r\n");
    if (*comment) writeCommentHeader(comment, out);
    // The appends above go untested, so isIncomplete has to answer for them here.
    return SshKeyFields::writeBase64Lines(blob, kLineWidth, "\r\n", out) &&
           out.append("---- END SSH2 PUBLIC KEY ----\r\n") && !out.isIncomplete();
}

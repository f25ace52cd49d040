/*
 * Walks the tree of a message's parts and passes roles, each with its reason, to a callback. The
 * type of an enclosure picks the walk: related and fax enclosures go to judgeRelated, mixed ones
 * to judgeMixed, the children of alternative and signed ones are judged one by one, and the
 * remaining kinds are skipped. The walks call judgeParts again for nested enclosures. A single
 * part is decided by judgePart, where the first matching test wins.
 */
#include "mail/common/PartRoles.h"

using namespace mimetext;

static bool hasEnding(Text name, std::initializer_list<Text> endings) {
    for (Text ending : endings) {
        if (name.size() >= ending.size() && equalsNoCase(name.substr(name.size() - ending.size()), ending)) return true;
    }
    return false;
}

// There is no slash in the prefix, so a bare "multipart" counts as an enclosure as well.
static bool isMultipart(Text type) { return beginsWith(type, "multipart"); }

static bool isMediaType(Text type) {
    return beginsWith(type, "image/") || beginsWith(type, "audio/") || beginsWith(type, "video/");
}

bool isMixedType(Text type) {
    return isMultipart(type) &&
           !isOneOf(type, {"multipart/alternative", "multipart/related", "multipart/signed", "multipart/report",
                           "multipart/digest", "multipart/encrypted", "multipart/appledouble", "multipart/fax-message",
                           "multipart/voice-message"});
}

bool isStrictAttachment(const PartFacts& part) {
    if (isMultipart(part.type) || part.type == "message/rfc822") return false;
    if (!beginsWith(part.type, "application/")) return equalsNoCase(part.disposition, "attachment");
    // An application part needs no disposition to count. Only a name with both characters, such as
    // "get?a=1&b=2", rules it out.
    return !contains(part.name, '?') || !contains(part.name, '&');  // else it is named after a URL
}

// An image/png with neither name nor disposition shows what underMixed does: it is an attachment
// when the flag is set and falls through to the last line when it isn't.
PartRole judgePart(const PartFacts& part, bool underMixed) {
    const bool saysAttachment = equalsNoCase(part.disposition, "attachment");
    if (isMultipart(part.type)) return {PartRole::kOther, "No (multipart enclosure)"};
    if (part.type == "message/rfc822") {
        if (saysAttachment && hasEnding(part.filename, {".mht"})) return {PartRole::kAttachment, "Yes (MHT)"};
        return {PartRole::kOther, "No (message/rfc822)"};
    }
    if (contains(part.type, "pkcs7-signature")) {
        if (saysAttachment) return {PartRole::kAttachment, "Yes (pkcs7-signature AND disposition=attachment)"};
        return {PartRole::kOther, "No (pkcs7-signature)"};
    }
    if (saysAttachment) return {PartRole::kAttachment, "Yes (disposition=attachment)"};
    if (!part.type.empty() && !contains(part.type, '/'))
        return {PartRole::kAttachment, "Yes (a type without a subtype)"};
    if (beginsWith(part.type, "application/")) return {PartRole::kAttachment, "Yes (content-type=application)"};
    const bool isMedia = underMixed && isMediaType(part.type);
    // An inline part is settled within this block, so the later tests for base64 and for file
    // suffixes don't reach it.
    if (equalsNoCase(part.disposition, "inline")) {
        if (!part.filename.empty()) return {PartRole::kAttachment, "Yes, inline AND has filename"};
        if (isMedia) return {PartRole::kAttachment, "Yes, under multipart-mixed AND image/application/audio/video"};
        if (beginsWith(part.type, "image/") && contains(part.type, "-tiff"))
            return {PartRole::kAttachment, "Yes, image/*-tiff"};
        return {PartRole::kOther, "No, inline AND no filename"};
    }
    if (isMedia) return {PartRole::kAttachment, "Yes, under multipart-mixed AND image/audio/video"};
    if (underMixed && part.type == "text/plain" && part.isStoredMessage)
        return {PartRole::kAttachment, "Yes, because of Content-Class header."};
    if (!part.name.empty() && part.isBase64)
        return {PartRole::kAttachment, "Yes, has name attribute and base64 encoding."};
    if (hasEnding(part.name, {".pem", ".pmi", ".gtr"}))
        return {PartRole::kAttachment, "Yes, special name file suffixes: pem, pmi, gtr"};
    return {PartRole::kOther, "No, attachment is not indicated."};
}

static void judgeParts(const PartFacts& message, bool underMixed, const TakeRole& take);

static void judgeRelated(const PartFacts& message, const TakeRole& take) {
    for (const PartFacts& part : message.parts) {
        // The first part is recognized by its address, so the loop has to use references into
        // message.parts; a copy would never match.
        const bool isBody =
            &part == &message.parts[0] || part.type == "text/html" || (part.type == "text/plain" && part.name.empty());
        // The strict test comes before the body test, so a first part that is marked as an
        // attachment is still taken as one.
        if (isMultipart(part.type))
            judgeParts(part, false, take);
        else if (isStrictAttachment(part))
            take(part, {PartRole::kAttachment, "Yes (multipart related/fax AND strict attachment)"});
        else if (!isBody)
            take(part, {PartRole::kRelatedItem, "No (related item)"});
    }
}

// Encrypted and voice messages are walked like mixed ones here, although isMixedType leaves them
// out.
static bool isMixed(Text type) {
    return isMixedType(type) || isOneOf(type, {"multipart/encrypted", "multipart/voice-message"});
}

static void judgeMixed(const PartFacts& message, const TakeRole& take) {
    // seenLetter is set by the first single part that isn't an attachment. seenBody means that the
    // letter is complete, so single parts behind it are attachments, except for message/rfc822.
    // isAfterPlainText tells whether the last single part was the plain text that opened the
    // letter.
    bool seenLetter = false, seenBody = false, isAfterPlainText = false;
    for (const PartFacts& part : message.parts) {
        if (isMultipart(part.type)) {
            const bool isBody = isOneOf(part.type, {"multipart/alternative", "multipart/related", "multipart/signed"});
            seenBody = seenBody || isBody;
            if (isBody || part.type == "multipart/fax-message" || isMixed(part.type)) judgeParts(part, true, take);
            continue;
        }
        // Behind the letter, a text with a name of its own is a file.
        const bool isNamedText = beginsWith(part.type, "text/") && !part.name.empty();
        const PartRole role = seenBody && part.type != "message/rfc822"
                                  ? PartRole{PartRole::kAttachment, "Yes (follows multipart/mixed)"}
                              : seenLetter && isNamedText ? PartRole{PartRole::kAttachment, "Yes (a text with a name)"}
                                                          : judgePart(part, true);
        take(part, role);
        const bool isText = role.kind != PartRole::kAttachment;
        // Two forms of one letter, as in multipart/alternative.
        seenBody = seenBody || (isText && part.type == "text/html" && isAfterPlainText);
        // This has to come after the use of the old value above and before seenLetter changes, or
        // it would never be true. With unnamed parts text/plain, text/html, text/plain, the first
        // sets this flag, the second sets seenBody, and the third becomes an attachment.
        isAfterPlainText = isText && !seenLetter && part.type == "text/plain";
        seenLetter = seenLetter || isText;
    }
}

static void judgeParts(const PartFacts& message, bool underMixed, const TakeRole& take) {
    const Text type = message.type;
    if (!isMultipart(type)) return take(message, judgePart(message, underMixed));
    if (isOneOf(type, {"multipart/related", "multipart/fax-message"})) return judgeRelated(message, take);
    if (isMixed(type)) return judgeMixed(message, take);
    if (!isOneOf(type, {"multipart/alternative", "multipart/signed"})) return;
    for (const PartFacts& part : message.parts) judgeParts(part, false, take);
}

void judgeParts(const PartFacts& message, const TakeRole& take) {
    // A message that is itself an image, audio or video is judged as if it stood in a mixed
    // enclosure, and so counts as an attachment.
    judgeParts(message, isMediaType(message.type), take);
}

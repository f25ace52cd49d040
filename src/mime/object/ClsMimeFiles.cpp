// Files as bodies, and bodies as files.
#include <algorithm>
#include <memory>

#include "core/codings/ContentCoding.h"
#include "mime/header/MimeText.h"
#include "mime/header/MimeTypes.h"
#include "mime/object/ClsMimeCall.h"
#include "objects/ClsStringArray.h"

using namespace mimetext;

// The encoding in an XML declaration; empty when there is none.
static Text declaredCharset(Text xml) {
    constexpr char kAttribute[] = "encoding=";
    constexpr char kAround[] = " \t\r\n\"'";
    // Without a declaration the search gives npos, and min turns that into the whole length, which
    // empties the view. Removing more than the view holds would be undefined.
    xml.remove_prefix(std::min(findNoCase(xml, "<?xml"), xml.size()));
    // Ends the search at the declaration, so that an "encoding=" further down in the document
    // isn't taken for it.
    xml = xml.substr(0, find(xml, "?>"));
    const size_t at = findNoCase(xml, kAttribute);
    // sizeof counts the closing zero, hence the - 1: the attribute is 9 characters long. In <?xml
    // version="1.0" encoding="UTF-8"?> it is found at 20, the search goes on at 29, skips the
    // quote and starts the name at 30.
    const size_t start = at == npos ? npos : xml.find_first_not_of(kAround, at + sizeof kAttribute - 1);
    // With no closing quote the search gives npos, and the length is then so large that substr
    // runs to the end of the view.
    return start == npos ? Text() : xml.substr(start, xml.find_first_of(kAround, start) - start);
}

// 0: the bytes stay as they are, under no label.
static int codePageOfText(const MimeMessage2& entity, Text type, Text text) {
    // The order decides which source wins: the XML's own declaration, then the charset the entity
    // already has, then the bytes themselves. A declared name that gives code page 0 falls through
    // to the next source.
    if (const int declared = type == "text/xml" ? codePageOf(declaredCharset(text)) : 0) return declared;
    if (entity.getCharsetCodePage()) return entity.getCharsetCodePage();
    // Asked before isUtf8, because pure 7-bit text is valid UTF-8 too and would otherwise never be
    // labelled as US-ASCII.
    if (is7bit(text)) return kUsAscii;
    return isUtf8(text) ? kUtf8 : 0;
}

static bool decodePkcs7Text(DataBuffer& data, LogBase& log) {
    log.LogInfo("Input file contains only 7bit bytes, perhaps this is Base64 encoded data?");
    StringBuffer text;
    text.takeFromDb(data);
    // The armour lines aren't Base64 and have to go before decoding. Input without them passes
    // through unchanged.
    text.replaceFirstOccurance("-----BEGIN PKCS7-----", "", false);
    text.replaceFirstOccurance("-----END PKCS7-----", "", false);
    const bool ok = ContentCoding::decodeBase64ToDb(text.getString(), text.getSize(), data);
    log.LogDataUint32("NumBytesAfterBase64Decoding", data.getSize());
    return ok;
}

// An unreadable file changes nothing.
static bool loadFile(MimeMessage2& entity, const XString& path, bool asAttachment, LogBase& log) {
    log.LogDataX("path", path);
    DataBuffer data;
    if (!data.loadFileX(path, log)) return false;
    // Both kinds of slash end the folder part: "dir/a.txt" has its last one at 3, so the name
    // starts at 4. With no slash, npos + 1 wraps round to 0 and the whole path is the name.
    const char* name = path.getUtf8() + (textOf(path.getUtf8Sb()).find_last_of("/\\") + 1);
    const char* dot = strrchr(name, '.');
    const Text type = zvExtensionToContentType(dot ? dot + 1 : "");
    if (endsWith(type, "pkcs7-mime") && is7bit(textOf(data)) && !decodePkcs7Text(data, log)) return false;

    // The view must be taken after the PKCS7 decoding, which rewrites data; an earlier one could
    // point at bytes that are gone.
    const Text bytes = textOf(data);
    const bool isText = beginsWith(type, "text/");
    if (!isText || asAttachment) entity.setFilenameUtf8(name, log);
    // Zero, 0x7F and everything above make the text quoted-printable. An empty file passes the
    // test and is labelled 7bit.
    const bool isPlain =
        isText && std::all_of(bytes.begin(), bytes.end(), [](unsigned char c) { return c && c < 0x7F; });
    if (isText) {
        entity.setContentEncoding(isPlain ? "7bit" : "quoted-printable", log);
    } else {
        entity.setContentEncoding("base64", log);
    }

    _zvCharset charset;
    // codePageOfText looks at the entity's present charset, so it has to run before setCharset
    // replaces that.
    charset.setByCodePage(isText ? codePageOfText(entity, type, bytes) : 0);
    entity.setCharset(charset, log);
    const bool isNamed = asAttachment || !(isText || beginsWith(type, "x-world/"));
    entity.setContentType({type.data(), isNamed ? name : "", "", "", ""}, log);
    if (charset.getCodePage()) return entity.setMimeBody8Bit_2(bytes.data(), sizeOf(bytes), charset, true, log);
    entity.takeMimeBody(data);
    return true;
}

bool ClsMime::SetBodyFromFile(const XString& path) {
    return changeEntity("SetBodyFromFile", [&](Entity& entity) { return loadFile(*entity, path, false, m_log); });
}

bool ClsMime::AppendPartFromFile(const XString& path) {
    MethodCall call(*this, "AppendPartFromFile");
    std::unique_ptr<MimeMessage2> part(MimeMessage2::createNewObject());
    // The file is read before prepareToAddPart, so an unreadable one doesn't touch the tree.
    // release comes last: until appendPart is reached, the unique_ptr frees the part on every
    // failure.
    return call.ends(part && loadFile(*part, path, true, m_log) && prepareToAddPart() && appendPart(part.release()));
}

ClsStringArray* ClsMime::ExtractPartsToFiles(const XString& dirPath) {
    ClsStringArray* written = nullptr;
    withEntity("ExtractPartsToFiles", [&](Entity& entity) {
        m_log.LogDataX("dirPath", dirPath);
        if (!(written = ClsStringArray::createNewCls())) return false;
        ExtPtrArraySb paths;
        paths.m_ownsObjects = true;
        const bool all = entity->extractPartsToFiles(paths, dirPath, m_log);
        written->put_Unique(true);
        // The append stands first so that the paths already written are listed even when
        // extracting some part failed. The list is returned in that case too; null comes back only
        // if it was never created.
        return written->appendPtrArray(paths) && all;
    });
    return written;
}

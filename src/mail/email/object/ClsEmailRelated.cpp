// Related items: the images and other files that the HTML refers to.
#include <string>
#include <unordered_map>

#include "core/strings/ConvertText.h"
#include "crypto/random/ZelvaneRand.h"
#include "mail/email/object/ClsEmailCall.h"
#include "objects/ClsBinData.h"

using namespace mimetext;

// ---- Adding ----

static constexpr char kContentFailure[] = "Failed to add related content";
static constexpr char kFileFailure[] = "Failed to add related file";

// The item may be null, and so may the place for its Content-ID.
bool ClsEmail::addRelated(Email2* item, const char* failure, XString* contentId) {
    // Clearing comes first, so an add that fails leaves an empty id instead of the one from an
    // earlier call.
    if (contentId) contentId->clear();
    // A null item is passed on unchecked, so addRelatedContent has to answer false for it. The
    // item is used again below, which means it must still be alive after an add that succeeds.
    if (!m_root->addRelatedContent(item)) return failWith(m_log, failure);
    if (!contentId) return true;
    item->getBareContentId(emptiedText(*contentId));
    m_log.LogDataX("contentId", *contentId);
    return true;
}

// The contentId pointer decides more than whether an id is returned. When it is null, the item is
// also made by a different factory, createRelatedFromDataNoCid, and no id is read back.
bool ClsEmail::addRelatedData(const char* filename, const DataBuffer& data, XString* contentId) {
    LogContextExitor context(m_log, "addRelatedData");
    m_log.LogData("path", filename);
    m_log.LogDataUint32("numBytes", data.getSize());
    // The name is read through the pointer, so it may be empty but never null.
    if (!*filename) return failWith(m_log, "A related item needs a file name.");
    return addRelated(contentId ? Email2::createRelatedFromDataUtf8(common(), filename, data, m_log)
                                : Email2::createRelatedFromDataNoCid(common(), filename, data),
                      kContentFailure, contentId);
}

bool ClsEmail::AddRelatedData(const XString& filename, const DataBuffer& data, XString& out) {
    MethodCall call(*this, "AddRelatedData");
    return call.ends(addRelatedData(filename.getUtf8(), data, &out));
}

bool ClsEmail::AddRelatedBd(const XString& filename, ClsBinData& data, XString& out) {
    MethodCall call(*this, "AddRelatedBd");
    return call.ends(addRelatedData(filename.getUtf8(), data.m_data, &out));
}

void ClsEmail::AddRelatedData2(const DataBuffer& data, const XString& filename) {
    MethodCall call(*this, "AddRelatedData2");
    call.ends(addRelatedData(filename.getUtf8(), data, nullptr));
}

bool ClsEmail::AddRelatedBd2(ClsBinData& data, const XString& filename) {
    MethodCall call(*this, "AddRelatedBd2");
    return call.ends(addRelatedData(filename.getUtf8(), data.m_data, nullptr));
}

// An empty path is only logged at this point. The attempt still goes on, and its result decides
// what the caller gets.
bool ClsEmail::AddRelatedFile(const XString& path, XString& out) {
    MethodCall call(*this, "AddRelatedFile");
    if (path.isEmpty()) m_log.LogError("The path is empty.");
    return addRelated(Email2::createRelatedFromFileUtf8(common(), path.getUtf8(), m_log), kFileFailure, &out);
}

// The path and the name are separate arguments, and both go to the factory. No id is asked for,
// hence the null at the end.
bool ClsEmail::AddRelatedFile2(const XString& path, const XString& filename) {
    MethodCall call(*this, "AddRelatedFile2");
    return addRelated(Email2::createRelatedFromFileNoCid(common(), path.getUtf8(), filename.getUtf8(), m_log),
                      kFileFailure, nullptr);
}

// The text is first turned into bytes in the wanted charset and then added like any other data.
// The code page can only be set afterwards, because it belongs to the item that addRelatedData
// creates.
bool ClsEmail::addRelatedString(const XString& filename, const XString& text, const XString& charset,
                                XString* contentId) {
    // The conversion can fail before addRelated gets the chance to clear the id, so it is cleared
    // here too.
    if (contentId) contentId->clear();
    DataBuffer bytes;
    int codePage;
    // A failed conversion ends the condition early, so nothing is added. codePage has no starting
    // value: textToFileBytes must set it whenever it returns true.
    if (!textToFileBytes(text, charset, bytes, codePage, m_log) ||
        !addRelatedData(trimmedText(filename).getString(), bytes, contentId))
        return false;
    // The new item is taken to be the last one: with three related items it has index 2. This
    // holds only as long as addRelatedContent puts items at the end.
    if (Email2* item = m_root->getRelatedItem(m_root->getNumRelatedItems() - 1)) item->setOwnCodePage(codePage);
    return true;
}

bool ClsEmail::AddRelatedString(const XString& filename, const XString& text, const XString& charset, XString& out) {
    MethodCall call(*this, "AddRelatedString");
    return addRelatedString(filename, text, charset, &out);
}

void ClsEmail::AddRelatedString2(const XString& filename, const XString& text, const XString& charset) {
    MethodCall call(*this, "AddRelatedString2");
    addRelatedString(filename, text, charset, nullptr);
}

// ---- Reading ----

int ClsEmail::get_NumRelatedItems() {
    const PropertyRead read(*this);
    return m_root->getNumRelatedItems();
}

// The range check is left to getRelatedItem, which gives null for a bad index. The error is logged
// here, so callers need only test the pointer.
Email2* ClsEmail::findRelatedItem(int index) {
    Email2* item = m_root->getRelatedItem(index);
    if (item) return item;
    m_log.LogError("The email has no related item at that index.");
    m_log.LogDataLong("indexOutOfRange", index);
    return nullptr;
}

// Shared frame of the getters that return one text per item. The reader writes straight into the
// buffer of out, which is emptied before the lookup, so a bad index leaves it empty. The result
// says only whether the item exists: a reader returns nothing and can't report a missing value.
template <typename Read>
bool ClsEmail::readRelatedItem(const char* method, int index, XString& out, Read read) {
    MethodCall call(*this, method);
    StringBuffer& text = emptiedText(out);
    const Email2* item = findRelatedItem(index);
    if (item) read(*item, text);
    return call.ends(item != nullptr);
}

bool ClsEmail::GetRelatedFilename(int index, XString& out) {
    return readRelatedItem("GetRelatedFilename", index, out,
                           [](const Email2& item, StringBuffer& text) { item.getFilenameUtf8(text); });
}

bool ClsEmail::GetRelatedContentType(int index, XString& out) {
    return readRelatedItem("GetRelatedContentType", index, out,
                           [](const Email2& item, StringBuffer& text) { text.append(item.getContentType()); });
}

// The id is read in the same form as addRelated returns it, so the two can be compared directly.
bool ClsEmail::GetRelatedContentID(int index, XString& out) {
    return readRelatedItem("GetRelatedContentID", index, out,
                           [](const Email2& item, StringBuffer& text) { item.getBareContentId(text); });
}

bool ClsEmail::GetRelatedContentLocation(int index, XString& out) {
    return readRelatedItem("GetRelatedContentLocation", index, out, [](const Email2& item, StringBuffer& text) {
        item.getHeaderFieldUtf8("Content-Location", text);
    });
}

bool ClsEmail::GetRelatedAttr(int index, const XString& name, const XString& attrName, XString& out) {
    MethodCall call(*this, "GetRelatedAttr");
    // The lookup result goes on unchecked, so getPartAttr must accept null, as it must in
    // getAttachedMessageAttr.
    return call.ends(getPartAttr(findRelatedItem(index), name, attrName, out));
}

bool ClsEmail::GetRelatedData(int index, DataBuffer& out) {
    MethodCall call(*this, "GetRelatedData");
    const Email2* item = findRelatedItem(index);
    // An item with sub-parts is refused, since its content lies in those parts. The null test has
    // to stay in front of the two calls on the item.
    return call.ends(item && !item->getNumParts() && out.append(item->getNonMultipartBody3()));
}

bool ClsEmail::getRelatedString(int index, const XString& charset, bool crlf, XString& out) {
    MethodCall call(*this, "GetRelatedString");
    StringBuffer& text = emptiedText(out);
    const Email2* item = findRelatedItem(index);
    if (!item || item->getNumParts()) return call.ends(false);
    // A code page of 0 is replaced with UTF-8, so a charset that codePageOf doesn't resolve is no
    // error.
    const int codePage = codePageOf(charset.getUtf8());
    const bool isRead = item->getOwnText(text, codePage ? codePage : kUtf8);
    // These three bytes are the UTF-8 byte order mark. It marks a file's encoding and isn't part
    // of the text.
    if (text.beginsWith("\xEF\xBB\xBF")) text.removeChunk(0, 3);
    if (crlf) {
        // Line ends are first reduced to \n and then expanded: "a\r\nb\nc" becomes "a\nb\nc" and
        // then "a\r\nb\r\nc". Without the first step an existing \r\n would turn into \r\r\n.
        text.replaceAllOccurances("\r\n", "\n");
        text.replaceAllOccurances("\n", "\r\n");
    }
    // The completeness test comes last so that it covers the replacements as well. When the result
    // is false, out may still hold some text.
    return call.ends(isRead && !text.isIncomplete());
}

bool ClsEmail::GetRelatedString(int index, const XString& charset, XString& out) {
    return getRelatedString(index, charset, false, out);
}
bool ClsEmail::GetRelatedStringCrLf(int index, const XString& charset, XString& out) {
    return getRelatedString(index, charset, true, out);
}

// ---- Changing and removing ----

bool ClsEmail::SetRelatedFilename(int index, const XString& filename) {
    MethodCall call(*this, "SetRelatedFilename");
    m_log.LogDataLong("index", index);
    m_log.LogDataX("filename", filename);
    Email2* item = findRelatedItem(index);
    if (item) item->setFilenameUtf8(filename.getUtf8());
    return call.ends(item != nullptr);
}

void ClsEmail::AddRelatedHeader(int index, const XString& name, const XString& value) {
    MethodCall call(*this, "AddRelatedHeader");
    m_log.LogDataLong("index", index);
    Email2* item = m_root->getRelatedItem(index);
    if (item) item->setHeaderField(name.getUtf8(), value.getUtf8());
    // failWith runs only when the item is null, and its false then becomes the outcome.
    call.ends(item || failWith(m_log, "Failed to find related sub-part."));
}

void ClsEmail::DropRelatedItem(int index) {
    MethodCall call(*this, "DropRelatedItem");
    m_log.LogDataLong("index", index);
    m_root->dropRelatedItem(index);
}

void ClsEmail::DropRelatedItems() {
    MethodCall call(*this, "DropRelatedItems");
    m_root->dropRelatedItems();
}

// ---- Images that stand in the HTML as data ----

// Where the URL of the next one begins.
static size_t findDataImage(Text html, size_t from) {
    // Each hit moves the position five characters on, past the opening quote, so the next search
    // can't find the same attribute again. In <img src="data:image/png… the attribute begins at 5
    // and the result is 10. A URL such as data:text/plain is passed over.
    for (size_t at = from; (at = find(html, "src=\"data:", at)) != npos;) {
        at += strlen("src=\"");
        // The last three forms have no "image/" in front. decodeDataImage copes with them when it
        // works out the subtype.
        for (const char* start : {"data:image", "data:jpeg", "data:png", "data:jpg"}) {
            if (beginsWith(html.substr(at), start)) return at;
        }
    }
    return npos;
}

// data:image/png;base64,…
static bool decodeDataImage(Text url, StringBuffer& filename, DataBuffer& bytes, LogBase& log) {
    constexpr size_t kLongestWord = 50;
    // The URL must begin with "data:", as findDataImage ensures. In data:image/png;base64,AAAA the
    // semicolon is at 14 and the comma at 21, so the type has 9 characters and the encoding name
    // 6.
    const size_t start = strlen("data:"), semicolon = url.find(';'), comma = url.find(',', semicolon);
    // Each position is tested for npos before it is used in a subtraction. Otherwise a missing
    // sign would be reported as a word that is too large.
    if (semicolon == npos) return failWith(log, "Did not find semicolon terminating the image content-type");
    if (semicolon - start > kLongestWord) return failWith(log, "Invalid image content-type (too large)");
    if (comma == npos) return failWith(log, "Did not find comma terminating the image encoding name");
    if (comma - semicolon - 1 > kLongestWord) return failWith(log, "Invalid image encoding name (too large)");
    const Text type = url.substr(start, semicolon - start), parameters = url.substr(0, comma);
    // Without a slash, npos + 1 wraps round to 0 and the whole type is the subtype, so data:png
    // gives "png".
    const Text subtype = type.substr(type.find('/') + 1);
    filename.setString("image_");
    ZelvaneRand::randomEncoded(6, "hex", filename);
    // The subtype becomes the file extension: "svg+xml" is cut to "svg", while "jpg" and a bare
    // "image" become "jpeg".
    filename.append(".") &&
        append(filename, isOneOf(subtype, {"jpg", "image"}) ? "jpeg" : subtype.substr(0, subtype.find('+')));
    // Only the last parameter names the encoding: ";charset=utf-8;base64" gives "base64".
    const StringBuffer encoding = stringOf(parameters.substr(parameters.rfind(';') + 1));
    // The URL is a piece of the HTML with no terminating zero of its own, so it is copied before
    // it is passed as a C string.
    return bytes.appendEncoded(stringOf(url.substr(comma + 1)).getString(), encoding.getString());
}

bool ClsEmail::ConvertInlineImages() {
    MethodCall call(*this, "ConvertInlineImages");
    StringBuffer source;
    if (!getHtmlBodyUtf8(source, m_log)) return failWith(m_log, "No HTML body found.");
    // This text and the keys of the map below point into source, which must stay unchanged until
    // the method ends. The new HTML is therefore built in a separate buffer.
    const Text html = textOf(source);
    std::unordered_map<Text, std::string> contentIds;  // by URL
    // The caller asks only for URLs that aren't in the map yet, so emplace is expected to insert.
    const auto addImage = [&](Text url) {
        StringBuffer filename;
        DataBuffer bytes;
        XString id;
        return decodeDataImage(url, filename, bytes, m_log) && addRelatedData(filename.getString(), bytes, &id) &&
               contentIds.emplace(url, id.getUtf8()).second;
    };
    XString result;
    StringBuffer& text = emptiedText(result);
    bool ok = true;
    size_t done = 0;
    // done marks how far the source has been copied. For <img src="data:image/png;base64,AAAA">
    // start is 10 and end is 36; the text up to 10 is copied, the cid: URL follows, and the
    // closing quote at 36 comes along with the next piece.
    for (size_t start; (start = findDataImage(html, done)) != npos;) {
        const size_t end = html.find('"', start);
        // Without an end quote the length is far too large, but substr cuts it to what is left,
        // and the test below then rejects it.
        const Text url = html.substr(start, end - start);
        if (end == npos) {
            ok = failWith(m_log, "Did not find end quote terminating the image data");
        } else if (!contentIds.count(url)) {
            // An image that occurs twice under the same URL is added once, and both places get the
            // same id.
            ok = addImage(url);
        }
        if (!ok) break;
        append(text, html.substr(done, start - done));
        text.append2("cid:", contentIds[url].c_str());
        done = end;
    }
    // After a break this copies the failed image and all that follows unchanged. If the second of
    // three images fails, the first refers to its item and the other two stay as data.
    append(text, html.substr(done));
    // This counts distinct URLs, not the places where they occur.
    m_log.LogDataLong("numImagesMoved", static_cast<int>(contentIds.size()));
    // With no image moved, the body isn't touched. ok stands last so that the body is still
    // written after a partial run: the items already added would otherwise have nothing referring
    // to them. The method then returns false all the same.
    return (contentIds.empty() || (!text.isIncomplete() && setHtmlBody(result))) && ok;
}

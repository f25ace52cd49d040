#include <cstring>

#include "codec/deflate/ZelvaneDeflate.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/files/FileSys.h"
#include "core/streams/_zvIoParams.h"
#include "crypto/cipher/EasyAes.h"
#include "xml/ClsXmlCall.h"

// Contents in other forms: encoded words, encrypted, compressed, and bytes as base64.

// ---- Steps, each in place. A failure leaves the bytes as they were. ----

static constexpr int kKeyBits = 128;

static bool encrypt(DataBuffer& bytes, const char* password, LogBase& log) {
    DataBuffer result;
    if (!EasyAes::encryptData(kKeyBits, password, DataBuffer(), bytes.getData2(), bytes.getSize(), result, log)) {
        return false;
    }
    bytes.takeData(result);
    return true;
}

static bool decrypt(DataBuffer& bytes, const char* password, LogBase& log) {
    DataBuffer result;
    if (!EasyAes::decryptData(kKeyBits, password, DataBuffer(), bytes.getData2(), bytes.getSize(), result, log)) {
        return false;
    }
    // Where there is no padding, the password is another one.
    if (result.getSize() == bytes.getSize() && !bytes.empty()) {
        return failWith(log, "The password is wrong, or the data are damaged.");
    }
    bytes.takeData(result);
    return true;
}

static bool compress(DataBuffer& bytes, LogBase& log) {
    constexpr int kLevel = 6;
    DataBuffer result;
    if (!ZelvaneDeflate::deflateDb(false, bytes, result, kLevel, nullptr, log)) return false;
    bytes.takeData(result);
    return true;
}

// Such data don't say how long they are; but a byte behind their end must stay unread.
static bool decompress(DataBuffer& bytes, LogBase& log) {
    DataBuffer result;
    _zvIoParams io(nullptr);
    unsigned int bytesLeft = 0;
    if (!bytes.appendChar(0)) return false;
    bool ok =
        ZelvaneDeflate::inflateMemory(false, bytes.getData2(), bytes.getSize(), bytesLeft, result, false, io, log);
    bytes.shorten(1);
    if (!ok || bytesLeft == 0) return false;
    bytes.takeData(result);
    return true;
}

static bool setBase64(TreeNode& node, const DataBuffer& bytes) {
    StringBuffer text;
    return ContentCoding().encodeBase64(bytes.getData2(), bytes.getSize(), text) &&
           node.setTnContentN(text.getString(), text.getSize());
}

static bool getBase64(const TreeNode& node, DataBuffer& out) { return node.decodeContentBase64(out) && !out.empty(); }

static bool getDecoded(const TreeNode& node, DataBuffer& out) {
    StringBuffer text;
    return node.copyDecodeContent(text) && out.append(text);
}

// ---- Encoded words ----

bool ClsXml::QEncodeContent(const XString& charset, const DataBuffer& bytes) {
    Call call(*this, "QEncodeContent");
    if (!call || bytes.empty()) return call && failWith(m_log, "There are no bytes to encode.");
    StringBuffer word;
    const char* name = charset.isEmpty() ? "utf-8" : charset.getUtf8();
    return ContentCoding().qEncodeData2(bytes.getData2(), bytes.getSize(), name, word) &&
           call->setTnContentUtf8(word.getString());
}

bool ClsXml::BEncodeContent(const XString& charset, const DataBuffer& bytes) {
    Call call(*this, "BEncodeContent");
    if (!call || bytes.empty()) return call && failWith(m_log, "There are no bytes to encode.");
    StringBuffer word;
    return ContentCoding::bEncodeData2(bytes.getData2(), bytes.getSize(), charset.getUtf8(), word) &&
           call->setTnContentUtf8(word.getString());
}

bool ClsXml::DecodeContent(DataBuffer& out) {
    Call call(*this, "DecodeContent");
    StringBuffer text;
    if (!call || !call->copyDecodeContent(text)) return false;
    bool isEncoded = text.containsSubstringNoCase("?Q?") || text.containsSubstringNoCase("?B?");
    if (!isEncoded) return out.append(text);
    DataBuffer decoded;
    return ContentCoding::QB_Decode(text, decoded) && out.append(decoded);
}

// ---- Encrypted and compressed contents. An element without content stays as it is. ----

bool ClsXml::EncryptContent(const XString& password) {
    Call call(*this, "EncryptContent");
    if (!call) return false;
    DataBuffer bytes;
    return !call->hasContent() || (getDecoded(*call.node(), bytes) && encrypt(bytes, password.getUtf8(), m_log) &&
                                   setBase64(*call.node(), bytes));
}

bool ClsXml::DecryptContent(const XString& password) {
    Call call(*this, "DecryptContent");
    if (!call) return false;
    if (!call->hasContent()) return true;
    DataBuffer bytes;
    if (!getBase64(*call.node(), bytes)) return failWith(m_log, "Failed to decrypt data, Base64 data is invalid");
    return decrypt(bytes, password.getUtf8(), m_log) && call->setTnContentUtf8Data(bytes);
}

bool ClsXml::ZipContent() {
    Call call(*this, "ZipContent");
    if (!call) return false;
    DataBuffer bytes;
    return !call->hasContent() || (getDecoded(*call.node(), bytes) && compress(bytes, m_log) &&
                                   setBase64(*call.node(), bytes) && call->setCdata(true));
}

// The decompressed content of an element that has one.
static bool unzip(const TreeNode& node, DataBuffer& out, LogBase& log) {
    if (getBase64(node, out)) return decompress(out, log);
    return failWith(log, "Failed to decode base64 data");
}

bool ClsXml::UnzipContent() {
    Call call(*this, "UnzipContent");
    if (!call) return false;
    DataBuffer text;
    return !call->hasContent() || (unzip(*call.node(), text, m_log) && call->setTnContentUtf8Data(text));
}

// ---- Compressed trees ----

bool ClsXml::ZipTree() {
    Call call(*this, "ZipTree");
    StringBuffer xml;
    DataBuffer bytes;
    if (!call || !call->createXML(true, xml) || !bytes.append(xml) || !compress(bytes, m_log)) return false;
    return call->removeAllChildren() && setBase64(*call.node(), bytes) && call->setCdata(true);
}

// The tag and the attributes stay as they are.
bool ClsXml::UnzipTree() {
    Call call(*this, "UnzipTree");
    if (!call) return false;
    if (!call->hasContent()) return true;
    DataBuffer xml;
    if (!unzip(*call.node(), xml, m_log)) return false;
    TreeNode* root = xml.containsChar('<') ? TreeNode::customParseDb(xml, {}) : nullptr;
    if (!root) return failWith(m_log, "Failed to parse unzipped XML");
    TreeOwner owner(root);
    if (!call->cloneContent(*root)) return false;
    while (TreeNode* child = root->getFirstChild()) call->moveHere(call->getNumChildren(), child);
    return true;
}

// ---- Bytes ----

bool ClsXml::setBinaryContent(const DataBuffer& bytes, bool doCompress, bool doEncrypt, const char* password,
                              LogBase& log) {
    Call call(*this);
    DataBuffer data;
    return call && data.append(bytes) && (!doCompress || compress(data, log)) &&
           (!doEncrypt || encrypt(data, password, log)) && setBase64(*call.node(), data);
}

bool ClsXml::SetBinaryContent(const DataBuffer& bytes, bool doCompress, bool doEncrypt, const XString& password) {
    Frame frame(*this, "SetBinaryContent");
    return frame && setBinaryContent(bytes, doCompress, doEncrypt, password.getUtf8(), m_log);
}

bool ClsXml::SetBinaryContent2(const DataBuffer& bytes, bool doCompress, bool doEncrypt, const XString& password) {
    Frame frame(*this, "SetBinaryContent2");
    if (!frame) return false;
    bool ok = setBinaryContent(bytes, doCompress, doEncrypt, password.getUtf8(), m_log);
    logSuccessFailure(ok);
    return ok;
}

bool ClsXml::SetBinaryContentFromFile(const XString& path, bool doCompress, bool doEncrypt, const XString& password) {
    Frame frame(*this, "SetBinaryContentFromFile");
    if (!frame) return false;
    m_log.LogDataX("path", path);
    m_log.LogDataBool("zipFlag", doCompress);
    m_log.LogDataBool("encryptFlag", doEncrypt);
    DataBuffer bytes;
    if (!bytes.loadFileUtf8(path.getUtf8(), &m_log)) return false;
    m_log.LogDataUint32("numBytes", bytes.getSize());
    bool ok = setBinaryContent(bytes, doCompress, doEncrypt, password.getUtf8(), m_log);
    logSuccessFailure(ok);
    return ok;
}

bool ClsXml::getBinaryContent(bool doDecompress, bool doDecrypt, const char* password, DataBuffer& out,
                              LogBase& log) const {
    Call call(*this);
    out.clear();
    if (!call) return false;
    StringBuffer decoded;
    const char* text = call->getContentPtr();
    if (!call->contentIsPlain()) text = call->copyDecodeContent(decoded) ? decoded.getString() : text;
    const bool isBlank = text[strspn(text, " \t\r\n")] == '\0';
    if (isBlank) return true;
    DataBuffer bytes;
    if (!getBase64(*call.node(), bytes) || (doDecrypt && !decrypt(bytes, password, log)) ||
        (doDecompress && !decompress(bytes, log))) {
        return false;
    }
    out.takeData(bytes);
    return true;
}

bool ClsXml::GetBinaryContent(bool doDecompress, bool doDecrypt, const XString& password, DataBuffer& out) {
    Frame frame(*this, "GetBinaryContent");
    return frame && getBinaryContent(doDecompress, doDecrypt, password.getUtf8(), out, m_log);
}

bool ClsXml::SaveBinaryContent(const XString& path, bool doDecompress, bool doDecrypt, const XString& password) {
    Frame frame(*this, "SaveBinaryContent");
    DataBuffer bytes;
    return frame && getBinaryContent(doDecompress, doDecrypt, password.getUtf8(), bytes, m_log) &&
           FileSys::writeFileX(path, reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize(), &m_log);
}

// ---- Values as children ----

bool ClsXml::serializeSb(const char* tagPath, const StringBuffer& text) {
    StringBuffer encoded;
    return DataBuffer::encodeDB2("qp", text.getString(), text.getSize(), encoded) &&
           appendNewChild2(tagPath, encoded.getString());
}

bool ClsXml::serializeDb(const char* tagPath, const DataBuffer& bytes) {
    StringBuffer encoded;
    return bytes.encodeDB("base64", encoded) && appendNewChild2(tagPath, encoded.getString());
}

void ClsXml::serializeBool(const char* tagPath, bool flag) { appendNewChild2(tagPath, flag ? "true" : "false"); }

bool ClsXml::unserializeSb(const char* tagPath, StringBuffer& out) const {
    StringBuffer encoded;
    DataBuffer text;
    out.clear();
    return getChildContentUtf8(tagPath, encoded, true) &&
           (encoded.getSize() == 0 ||
            ContentCoding().decodeQuotedPrintable(encoded.getString(), encoded.getSize(), text)) &&
           out.append(text);
}

bool ClsXml::unserializeDb(const char* tagPath, DataBuffer& out) const {
    StringBuffer encoded;
    out.clear();
    return getChildContentUtf8(tagPath, encoded, true) &&
           ContentCoding::decodeBase64ToDb(encoded.getString(), encoded.getSize(), out);
}

bool ClsXml::unserializeBool(const char* tagPath, bool& flag) const {
    StringBuffer text;
    bool found = getChildContentUtf8(tagPath, text, true);
    if (found) flag = text.equals("true");
    return found;
}

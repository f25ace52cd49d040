#include "xml/ClsXml.h"

#include <new>

#include "core/buffers/DataBuffer.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/strings/ConvertText.h"
#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "xml/ClsXmlCall.h"
#include "xml/XmlCharset.h"

// ---- Life ----

static constexpr int kClassId = 25;

ClsXml::ClsXml() : m_tree(TreeNode::createRoot("unnamed")) {
    m_clsType = kClassId;
    if (m_tree) m_tree->incTreeRefCount();
}

ClsXml::ClsXml(TreeNode& node, const ClsXml& settings)
    : m_tree(&node), m_emitXmlDecl(settings.m_emitXmlDecl), m_sortCaseInsensitive(settings.m_sortCaseInsensitive) {
    m_clsType = kClassId;
    m_tree->incTreeRefCount();
}

ClsXml::~ClsXml() { removeTree(); }

ClsXml* ClsXml::createNewCls() {
    auto* xml = new (std::nothrow) ClsXml;
    if (!xml || xml->m_tree) return xml;
    xml->deleteSelf();
    return nullptr;
}

ClsXml* ClsXml::createFromTn(TreeNode* node) const { return node ? new (std::nothrow) ClsXml(*node, *this) : nullptr; }

void ClsXml::removeTree() {
    if (m_tree && m_tree->checkTreeNodeValidity()) {
        TreeLock lock(m_tree);
        m_tree->releaseHandle();
    }
    m_tree = nullptr;
}

bool ClsXml::moveTo(TreeNode* node) {
    if (!node) return false;
    node->incTreeRefCount();
    m_tree->releaseHandle();
    m_tree = node;
    return true;
}

void ClsXml::takeXml(ClsXml& other) {
    if (&other == this) return;
    _clsPairLock lock(*this, other);
    if (!assert_m_tree(nullptr) || !other.assert_m_tree(nullptr)) return;
    removeTree();
    m_tree = other.m_tree;
    other.m_tree = nullptr;
    m_emitXmlDecl = other.m_emitXmlDecl;
    m_sortCaseInsensitive = other.m_sortCaseInsensitive;
}

void ClsXml::CopyRef(const ClsXml& other) {
    PairCall call(*this, &other, "CopyRef");
    if (call) moveTo(call.other());
}

bool ClsXml::Clear() {
    Frame frame(*this, "Clear");
    TreeNode* root = frame ? TreeNode::createRoot("unnamed") : nullptr;
    if (!root) return false;
    root->incTreeRefCount();
    removeTree();
    m_tree = root;
    return true;
}

// An element that went although a handle pointed at it is a fault of this library. The call fails; the next ones have
// an empty document, whose root tells from which kind of call it comes.
bool ClsXml::assert_m_tree(LogBase* log) const {
    if (m_tree && m_tree->checkTreeNodeValidity()) return true;
    if (log) log->LogError(m_tree ? "m_tree is invalid." : "m_tree is null.");
    if (m_tree) m_tree = TreeNode::createRoot(log ? "rroot" : "rRoot");
    if (m_tree) m_tree->incTreeRefCount();
    return false;
}

// ---- Loading ----

bool ClsXml::replaceDocument(TreeNode* root) {
    if (!root) return false;
    root->incTreeRefCount();
    {
        TreeLock lock(m_tree);
        root->setEmitBom(m_tree->getEmitBom());
        root->setEmitCompact(m_tree->getEmitCompact());
    }
    removeTree();
    m_tree = root;
    return true;
}

static TreeNode::ParseOptions parseOptions(bool trim, LogBase* faults = nullptr) {
    TreeNode::ParseOptions options;
    options.trim = trim;
    options.faults = faults;
    return options;
}

bool ClsXml::loadXml(const StringBuffer& text, bool trim, LogBase* faults) {
    Frame frame(*this);
    return frame && replaceDocument(TreeNode::customParseString(text, parseOptions(trim, faults)));
}

bool ClsXml::loadXmlFile(const char* path, bool trim, LogBase& log) {
    Frame frame(*this);
    StringBuffer trimmedPath(path);
    trimmedPath.trim2();
    return frame && replaceDocument(TreeNode::customParseFile(trimmedPath.getString(), parseOptions(trim, &log), log));
}

static TreeNode* parseBytes(const DataBuffer& bytes, const TreeNode::ParseOptions& options, LogBase& log) {
    const unsigned char* data = bytes.getData2();
    unsigned int size = bytes.getSize();
    constexpr char kEscape = 0x1B;  // where the charset changes in ISO-2022 texts
    bool isUtf8 =
        size == 0 || (_zvUtf::isValidUtf8(data, size, size) && !memchr(data, 0, size) && !memchr(data, kEscape, size));
    if (isUtf8) return TreeNode::customParseDb(bytes, options);
    DataBuffer utf8;
    const bool ok = utf8.append(bytes) && utf8.convertXmlToUtf8(log);
    return ok ? TreeNode::customParseDb(utf8, options) : nullptr;
}

bool ClsXml::loadDb(const DataBuffer& bytes, LogBase& log) {
    Frame frame(*this);
    return frame && replaceDocument(parseBytes(bytes, parseOptions(true), log));
}

bool ClsXml::loadWhole(const DataBuffer& bytes, LogBase& log) {
    Frame frame(*this);
    TreeNode::ParseOptions options = parseOptions(true, &log);
    options.refusesCutOff = true;
    return frame && replaceDocument(parseBytes(bytes, options, log));
}

bool ClsXml::loadWhole(const StringBuffer& text, bool trim, LogBase& log) {
    Frame frame(*this);
    TreeNode::ParseOptions options = parseOptions(trim, &log);
    options.refusesCutOff = true;
    return frame && replaceDocument(TreeNode::customParse(text.getString(), text.getSize(), options));
}

static constexpr char kNoXml[] = "There is no XML to load.";

bool ClsXml::LoadBd(const ClsBinData& bytes, bool trim) {
    Frame frame(*this, "LoadBd");
    if (!frame) return false;
    if (bytes.m_data.empty()) return failWith(m_log, kNoXml);
    return replaceDocument(parseBytes(bytes.m_data, parseOptions(trim, &m_log), m_log));
}

bool ClsXml::loadTextOrFile(const char* methodName, const XString& text, bool trim) {
    constexpr unsigned int kMaxPath = 99;
    Frame frame(*this, methodName);
    if (!frame) return false;
    const StringBuffer& utf8 = text.getUtf8Sb();
    bool isPath = utf8.getSize() <= kMaxPath && !utf8.containsChar('<') && utf8.endsWithIgnoreCase(".xml");
    if (isPath) return loadXmlFile(utf8.getString(), trim, m_log);
    return utf8.getSize() ? loadXml(utf8, trim, &m_log) : failWith(m_log, kNoXml);
}

bool ClsXml::LoadXml(const XString& textOrPath) { return loadTextOrFile("LoadXml", textOrPath, true); }
bool ClsXml::LoadXml2(const XString& textOrPath, bool trim) { return loadTextOrFile("LoadXml2", textOrPath, trim); }
bool ClsXml::LoadSb(const ClsStringBuilder& textOrPath, bool trim) {
    return loadTextOrFile("LoadSb", textOrPath.m_str, trim);
}

bool ClsXml::loadFile(const char* methodName, const XString& path, bool trim) {
    Frame frame(*this, methodName);
    if (!frame) return false;
    m_log.LogDataX("path", path);
    bool ok = loadXmlFile(path.getUtf8(), trim, m_log);
    logSuccessFailure(ok);
    return ok;
}

bool ClsXml::LoadXmlFile(const XString& path) { return loadFile("LoadXmlFile", path, true); }
bool ClsXml::LoadXmlFile2(const XString& path, bool trim) { return loadFile("LoadXmlFile2", path, trim); }

// ---- Writing ----

bool ClsXml::getXml(bool compact, StringBuffer& out) const {
    Call call(*this);
    if (!call || (!call->getParent() && !call->checkSetDocEncoding("utf-8"))) return false;
    return call->createXML(compact, out, !m_emitXmlDecl);
}

bool ClsXml::getXml2(StringBuffer& out) const {
    Call call(*this);
    return call && call->createXML(call->getEmitCompact(), out, true);
}

// In blocks, whose bytes the processor takes together.
static bool hasControls(const char* p, size_t size) {
    constexpr size_t kBlock = 128;
    unsigned char found = 0;
    const auto look = [&](size_t count) {
        for (size_t i = 0; i < count; ++i)
            found |= (static_cast<unsigned char>(p[i]) < ' ') & (p[i] != '\t') & (p[i] != '\n') & (p[i] != '\r');
    };
    for (; size >= kBlock && !found; p += kBlock, size -= kBlock) look(kBlock);
    look(size);
    return found != 0;
}

static bool warnOfControls(const StringBuffer& xml, LogBase& log) {
    if (hasControls(xml.getString(), xml.getSize()))
        log.LogData("warning", "There are control characters in the XML, and other programs may refuse it.");
    return true;
}

bool ClsXml::emitXml(StringBuffer& out, LogBase& log) const {
    Call call(*this);
    return call && getXml(call->getEmitCompact(), out) && warnOfControls(out, log);
}

bool ClsXml::GetXml(XString& out) {
    Frame frame(*this, "GetXml");
    out.clear();
    StringBuffer text;
    return frame && emitXml(text, m_log) && out.takeFromUtf8Sb(text);
}

bool ClsXml::_toString(XString& out) const {
    out.clear();
    StringBuffer text;
    LogNull log;
    return emitXml(text, log) && out.takeFromUtf8Sb(text);
}

bool ClsXml::GetXmlSb(ClsStringBuilder& out) {
    Frame frame(*this, "GetXmlSb");
    StringBuffer text;
    return frame && emitXml(text, m_log) && out.m_str.appendSbUtf8(text);
}

// Encodings such as base64 have code pages too, and hold no text.
static bool isCharset(const char* name) {
    const int codePage = CharsetNaming::GetCodePage_p(name);
    DataBuffer converted;
    return codePage && convertText(kUtf8, codePage, "<", 1, converted);
}

bool ClsXml::toBytes(DataBuffer& out, LogBase& log) const {
    Call call(*this);
    StringBuffer encoding, text;
    bool found = false;
    if (!call || !call->checkSetDocEncoding("utf-8") || !call->getDocEncoding(encoding, found)) return false;
    if (encoding.getSize() > 0 && !isCharset(encoding.getString())) {
        log.LogInfo("The encoding is unknown. The XML is written as utf-8, and says so.");
        log.LogDataSb("encoding", encoding);
        encoding.setString("utf-8");
        call->setDocEncoding("utf-8");
    }
    bool isUtf8 = encoding.equalsIgnoreCase("utf-8");
    bool withBom = call->getEmitBom();
    if (isUtf8 && withBom) text.append("\xEF\xBB\xBF");
    if (!call->createXML(call->getEmitCompact(), text, !m_emitXmlDecl)) return false;
    warnOfControls(text, log);
    return isUtf8 ? out.append(text) : xmlToCharset(text, encoding.getString(), withBom, out, log);
}

bool ClsXml::GetXmlBd(ClsBinData& out) {
    Frame frame(*this, "GetXmlBd");
    return frame && toBytes(out.m_data, m_log);
}

bool ClsXml::saveXml(const char* path, LogBase& log) const {
    Frame frame(*this);
    StringBuffer trimmedPath(path);
    trimmedPath.trim2();
    DataBuffer bytes;
    return frame && toBytes(bytes, log) && FileSys::writeFileUtf8(trimmedPath.getString(), bytes, &log);
}

bool ClsXml::SaveXml(const XString& path) {
    Frame frame(*this, "SaveXml");
    return frame && saveXml(path.getUtf8(), m_log);
}

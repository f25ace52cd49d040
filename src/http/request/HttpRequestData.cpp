#include "http/request/HttpRequestData.h"

#include <initializer_list>

#include "core/base/_clsOwner.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/containers/_zvParamSet.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"
#include "http/Pieces.h"
#include "mime/header/MimeText.h"
#include "xml/ClsXml.h"

void HttpRequestData::copyFrom(const HttpRequestData& other) {
    if (&other == this) return;
    altBody.copy(other.altBody);
    altBodyCharset = other.altBodyCharset;
    bodyFile.filename = other.bodyFile.filename;
    hasNewerItems = other.hasNewerItems;
    encodedBody = other.encodedBody;
    multipartSize = other.multipartSize;
    fileOffset = other.fileOffset;
    fileChunkSize = other.fileChunkSize;
    removeAllParams();
    for (int i = 0; i < other.getNumParams(); ++i) addRequestItem(other.getHttpRequestItem(i)->cloneRequestItem());
}

// ---- Items ----

static uint64_t hashOf(const ZelvaneObject& item) {
    return mimetext::hashOfName(mimetext::textOf(static_cast<const HttpRequestItem&>(item).name));
}

bool HttpRequestData::isIndexed() const {
    constexpr int kMany = 64;
    if (m_index && m_index->isSparse()) ItemIndex::drop(m_index);
    if (!m_index && getNumParams() >= kMany) m_index = ItemIndex::create(m_items, hashOf);
    return m_index && m_index->knowNames();
}

int HttpRequestData::findSlot(const char* name, bool anyCase) const {
    const auto fits = [&](int slot) {
        const StringBuffer& found = itemInSlot(slot)->name;
        return anyCase ? found.equalsIgnoreCase(name) : found.equals(name);
    };
    if (isIndexed()) {
        int slot = m_index->firstWith(mimetext::hashOfName(mimetext::textOf(name)));
        while (slot >= 0 && !fits(slot)) slot = m_index->nextLike(slot);
        return slot;
    }
    ItemIndex::drop(m_index);
    for (int i = 0; i < getNumParams(); ++i) {
        if (fits(i)) return i;
    }
    return -1;
}

// Of a streamed item, the file's content.
static bool appendValue(const HttpRequestItem& item, StringBuffer& out) {
    DataBuffer content;
    const bool isOnDisk = item.isFile() && !item.isRead;
    if (isOnDisk && !content.loadFileUtf8(item.filename.getString(), nullptr)) return false;
    return out.append(isOnDisk ? content : item.data);
}

bool HttpRequestData::addRequestItem(HttpRequestItem* item) {
    if (!item || !m_items.appendPtr(item)) {
        delete item;
        return false;
    }
    if (m_index && !m_index->add()) ItemIndex::drop(m_index);
    return true;
}

void HttpRequestData::addWrittenParam(const StringBuffer& piece) {
    NameAndValue pair(piece);
    for (StringBuffer* text : {&pair.name, &pair.value}) _zvUrlEncode::urlDecodeSb(*text);
    addRequestParamUtf8(pair.name.getString(), pair.value.getString(), !pair.hasEquals);
    if (HttpRequestItem* const item = getHttpRequestItem(getNumParams() - 1)) item->written = piece;
}

void HttpRequestData::addRequestParamUtf8(const char* name, const char* value, bool noEquals) {
    HttpRequestItem* const item = HttpRequestItem::createNewObject();
    if (!item) return;
    item->name.append(name);
    item->data.appendStr(value);
    item->strUtf8 = true;
    item->noEquals = noEquals;
    addRequestItem(item);
}

void HttpRequestData::removeRequestParamUtf8(const char* name) {
    const int slot = findSlot(name, false);
    ZelvaneObject::deleteObject(m_index ? m_index->remove(slot) : m_items.removeAt(slot));
}

void HttpRequestData::removeAllParams() {
    ItemIndex::drop(m_index);
    m_items.removeAllObjects();
}

bool HttpRequestData::getParamNameUtf8(int i, StringBuffer& out) const {
    const HttpRequestItem* const item = getHttpRequestItem(i);
    out.setString(item ? item->name.getString() : "");
    return out.getSize() > 0;
}

bool HttpRequestData::getParamValueUtf8(int i, StringBuffer& out) const {
    out.clear();
    const HttpRequestItem* const item = getHttpRequestItem(i);
    return item && appendValue(*item, out);
}

bool HttpRequestData::getParamUtf8(int i, StringBuffer& nameOut, StringBuffer& valueOut) const {
    getParamValueUtf8(i, valueOut);
    return getParamNameUtf8(i, nameOut);
}

bool HttpRequestData::getParamByNameUtf8(const char* name, StringBuffer& out) const {
    out.clear();
    const HttpRequestItem* const item = itemInSlot(findSlot(name, true));
    return item && appendValue(*item, out);
}

bool HttpRequestData::setSubHeaderFieldUtf8(int i, const char* name, const char* value, bool allowEmpty, LogBase& log) {
    HttpRequestItem* const item = i >= 0 && name ? getHttpRequestItem(i) : nullptr;
    if (!item) return failWith(log, "No HTTP request part at the specified index.");
    StringBuffer field(name);
    field.trim2();
    if (field.equalsIgnoreCase("Content-Type")) {
        item->contentType.setString(value);
        item->contentType.trim2();
    } else {
        item->subHeader.replaceMimeFieldUtf8_a(name, value ? value : "", false, allowEmpty, log);
    }
    return true;
}

bool HttpRequestData::copyToParamSet(_zvParamSet& set, LogBase& log) const {
    LogContextExitor context(log, "copyToParamSet");
    set.clearAllParams();
    for (int i = 0; i < getNumParams(); ++i) {
        const HttpRequestItem& item = *getHttpRequestItem(i);
        StringBuffer value;
        if (!value.append(item.data) || !set.addParam(item.name.getString(), value.getString(), true)) return false;
    }
    return true;
}

template <typename Fits>
static bool hasItem(const HttpRequestData& data, Fits fits) {
    for (int i = 0; i < data.getNumParams(); ++i) {
        if (fits(*data.getHttpRequestItem(i))) return true;
    }
    return false;
}

bool HttpRequestData::hasUploads() const {
    return hasItem(*this, [](const HttpRequestItem& item) { return item.isUpload(); });
}

bool HttpRequestData::hasLoneValue() const {
    return hasItem(*this, [](const HttpRequestItem& item) {
        return item.name.getSize() == 0 && !item.data.empty() && item.written.getSize() == 0;
    });
}

// ---- The items as text ----

const char* HttpRequestData::charsetThatHolds(const char* charsetName) const {
    const int codePage = charsetName && *charsetName ? CharsetNaming::GetCodePage_p(charsetName) : 0;
    if (codePage == 0 || codePage == kUtf8) return charsetName;
    if (isWideCodePage(codePage)) return "utf-8";  // no server reads a form that is full of zero bytes
    LogNull quiet;
    EncodingConvert converter;
    const auto isHeld = [&](const unsigned char* text, unsigned int n) {
        DataBuffer converted;
        return converter.EncConvert(kUtf8, codePage, text, n, converted, quiet);
    };
    for (int i = 0; i < getNumParams(); ++i) {
        const HttpRequestItem& item = *getHttpRequestItem(i);
        for (const StringBuffer* text : {&item.name, &item.filename}) {
            if (!isHeld(reinterpret_cast<const unsigned char*>(text->getString()), text->getSize())) return "utf-8";
        }
        if (item.strUtf8 && !isHeld(item.data.getData2(), item.data.getSize())) return "utf-8";
    }
    return charsetName;
}

void HttpRequestData::appendPairs(StringBuffer& out, const char* charsetName, bool urlEncoded) {
    charsetName = charsetThatHolds(charsetName);
    const int codePage = charsetName && *charsetName ? CharsetNaming::GetCodePage_p(charsetName) : 0;
    LogNull quiet;
    EncodingConvert converter;
    const char* separator = "";
    for (int i = 0; i < getNumParams(); ++i) {
        const HttpRequestItem& item = *getHttpRequestItem(i);
        if (item.name.getSize() == 0 || item.isUpload()) continue;
        DataBuffer name, value;
        converter.EncConvert(kUtf8, codePage, reinterpret_cast<const unsigned char*>(item.name.getString()),
                             item.name.getSize(), name, quiet);
        converter.EncConvert(kUtf8, codePage, item.data.getData2(), item.data.getSize(), value, quiet);
        out.append(separator);
        separator = "&";
        if (urlEncoded && item.written.getSize() > 0) {
            _zvUrlEncode::urlEncodeWritten(item.written.getString(), out);
        } else if (urlEncoded) {
            _zvUrlEncode::urlEncodeName(name.getData2(), name.getSize(), out);
            if (!value.empty() || !item.noEquals) out.appendChar('=');
            _zvUrlEncode::urlEncode(value, out);
        } else {
            out.append(name);
            out.appendChar('=');
            out.append(value);
        }
    }
    encodedBody = out;
}

void HttpRequestData::getEncodedData2(StringBuffer& out, const char* charsetName) {
    appendPairs(out, charsetName, true);
}
void HttpRequestData::getNameValueData(StringBuffer& out, const char* charsetName) {
    appendPairs(out, charsetName, false);
}

// ---- Sizes and bodies ----

bool HttpRequestData::measureBodyFile(int64_t& size, LogBase& log) {
    const bool ok = bodyFile.measureFile(log);
    const int64_t fileSize = bodyFile.countedSize;
    size = fileChunkSize != 0 ? fileChunkSize : fileSize;
    const char* problem = nullptr;
    if (!ok) {
        problem = "The file of the request body can't be read.";
    } else if (fileOffset < 0 || size < 0 || (fileOffset != 0 && fileChunkSize == 0) || size > fileSize - fileOffset) {
        problem = "The file of the request body lacks the range that is to be sent.";
    }
    m_measuredFileSize = problem ? -1 : size;
    if (problem) log.LogDataSb("filePath", bodyFile.filename);
    return !problem || failWith(log, problem);
}

bool HttpRequestData::writeBodyFile(_zvOutput& output, _zvIoParams& params, LogBase& log) {
    int64_t size = m_measuredFileSize;
    return (size >= 0 || measureBodyFile(size, log)) && bodyFile.sendFile(output, fileOffset, size, params, log);
}

void HttpRequestData::takeBody(DataBuffer& bytes, const char* textCharset) {
    altBody.takeData(bytes);
    altBodyCharset.setString(textCharset);
    hasNewerItems = false;
    bodyFile.forgetFile();
    bodyFile.filename.clear();
}

void HttpRequestData::setBodyFile(const char* path, int64_t offset, int64_t size) {
    altBody.clear();
    hasNewerItems = false;
    bodyFile.forgetFile();
    bodyFile.filename.setString(path);
    fileOffset = offset;
    fileChunkSize = size;
}

void HttpRequestData::dropBody() {
    DataBuffer none;
    takeBody(none);
    ItemIndex::drop(m_index);
    for (int i = m_items.getSize(); i-- > 0;) {
        if (itemInSlot(i)->isUpload()) ZelvaneObject::deleteObject(m_items.removeAt(i));
    }
}

void HttpRequestData::forgetFiles() {
    bodyFile.forgetFile();
    m_measuredFileSize = -1;
    for (int i = 0; i < getNumParams(); ++i) getHttpRequestItem(i)->forgetFile();
}

int64_t HttpRequestData::computeMultipartFormDataSize(LogBase& log) {
    _zvIoParams unwatched;
    genMultipartFormData(nullptr, nullptr, nullptr, unwatched, log);
    return multipartSize;
}

int64_t HttpRequestData::computeRequestDataSize(int rqdType, LogBase& log) {
    int64_t size = m_measuredFileSize;
    switch (rqdType) {
        case kRqdFormData:
        case kRqdMultipart:
            return multipartSize > 0 ? multipartSize : computeMultipartFormDataSize(log);
        case kRqdEncoded:
            return encodedBody.getSize();
        case kRqdFile:
            return size >= 0 || measureBodyFile(size, log) ? size : 0;
        case kRqdAltBody:
            return altBody.getSize();
        default:
            return 0;
    }
}

bool HttpRequestData::genRequestBody(int rqdType, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    OutputDataBuffer sink(&out);
    return sink.seekToEnd(log) && genRequestBodyOut(rqdType, sink, params, log);
}

bool HttpRequestData::genRequestBodyOut(int rqdType, _zvOutput& output, _zvIoParams& params, LogBase& log) {
    switch (rqdType) {
        case kRqdFormData:
        case kRqdMultipart:
            return genMultipartFormData(nullptr, nullptr, &output, params, log);
        case kRqdEncoded:
            return output.writeSb(encodedBody, params, log);
        case kRqdFile:
            return writeBodyFile(output, params, log);
        case kRqdAltBody:
            return output.writeDb(altBody, params, log);
        default:
            return true;
    }
}

// ---- The log and XML ----

void HttpRequestData::logRequestData(LogBase& log) const {
    LogContextExitor context(log, "requestParams");
    for (int i = 0; i < getNumParams(); ++i) getHttpRequestItem(i)->logRequestItem(log);
}

void HttpRequestData::reqDataToXml(ClsXml& element) const {
    for (int i = 0; i < getNumParams(); ++i) {
        ClsXml* const child = element.newChild("item", "");
        if (!child) return;
        getHttpRequestItem(i)->reqItemToXml(*child);
        child->deleteSelf();
    }
}

void HttpRequestData::reqDataFromXml(const ClsXml& element) {
    for (int i = 0; i < element.get_NumChildren(); ++i) {
        ClsXml* const child = element.getChild(i);
        _clsOwner owner;
        owner.m_object = child;
        HttpRequestItem* const item = child ? HttpRequestItem::createNewObject() : nullptr;
        if (item) item->reqItemFromXml(*child);
        if (!addRequestItem(item)) return;
    }
}

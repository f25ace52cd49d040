#include "pdf/syntax/PdfFilter.h"

#include <algorithm>

#include "codec/deflate/InflateState.h"
#include "codec/deflate/ZelvaneDeflate.h"
#include "core/streams/_zvIoParams.h"
#include "pdf/document/_zvPdf.h"

namespace {

constexpr uint32_t kNoPredictor = 1, kPngUp = 12;
constexpr unsigned char kRowTagUp = 2;

// The value that stands alone, or alone in an array. False for what can't be that.
bool getSingleValue(_zvPdf& doc, PdfText token, PdfText& value, LogBase& log) {
    constexpr size_t kLongest = 1024;  // many streams may share it
    value = doc.resolve(token, log);
    if (value.size() <= kLongest && beginsWith(value, "[")) {
        PdfElements elements(value);
        PdfText second;
        if (!elements.next(value)) value = "null";
        if (elements.next(second)) return false;
        value = doc.resolve(value, log);
    }
    if (value.size() > kLongest || (value.empty() && !token.empty())) return false;
    if (value == "null") value = {};
    return true;
}

bool readParameter(PdfText parameters, PdfText key, int64_t most, uint32_t& value) {
    const PdfText token = PdfElements::findValue(parameters, key);
    if (token.empty()) return true;
    const int64_t number = PdfScanner::integerOf(token);
    value = static_cast<uint32_t>(number);
    return PdfScanner::kindOf(token) == PdfKind::kNumeric && number >= 1 && number <= most;
}

}  // namespace

PdfFilter::PdfFilter(_zvPdf& doc, const _zvPdfDict& stream, LogBase& log) {
    PdfText name, parameters;
    if (!getSingleValue(doc, stream.getDictRawData("/Filter"), name, log)) return;
    if (name.empty() || name == "/DCTDecode") m_class = kPlain;
    if (name != "/FlateDecode") return;
    if (getSingleValue(doc, stream.getDictRawData("/DecodeParms"), parameters, log) && getFilterInfo(parameters, log) &&
        (m_predictor == kNoPredictor || m_predictor == kPngUp))
        m_class = kFlate;
}

bool PdfFilter::getFilterInfo(PdfText parameters, LogBase& log) {
    if (!parameters.empty() && !beginsWith(parameters, "<<")) return pdfParseError(31461, log);
    if (!readParameter(parameters, "/Columns", 10000000, m_columns)) return pdfParseError(31462, log);
    return readParameter(parameters, "/Predictor", 32, m_predictor) || pdfParseError(31463, log);
}

bool PdfFilter::decode(PdfText stored, uint64_t& budget, DataBuffer& out, bool& isWhole, LogBase& log) const {
    constexpr size_t kZlibHeaderSize = 2;
    out.clear();
    const PdfText deflated = stored.substr(std::min(stored.size(), kZlibHeaderSize));
    isWhole = stored.empty();
    if (deflated.empty()) return true;

    // Without the checksum, and as far as it goes: viewers show streams that are cut off, too.
    InflateState inflater(InflateDecoder::kRaw);
    inflater.m_maxOutput = budget;
    _zvIoParams params;
    unsigned int bytesLeft = 0;
    const bool inflated = inflater.inflateMemory(deflated.data(), sizeOf(deflated), bytesLeft, out, params, log);
    budget -= std::min(budget, inflater.size());
    if (!inflated) {
        log.LogError("Failed to inflate.");
        return pdfParseError(41908, log);
    }
    isWhole = inflater.isFinished();
    return m_predictor == kNoPredictor || predictorDecode(out, log) || pdfParseError(41909, log);
}

bool PdfFilter::encode(const DataBuffer& data, DataBuffer& out, LogBase& log) const {
    constexpr int kLevel = 6;
    if (!isCompressed()) return out.append(data) || pdfParseError(71013, log);
    DataBuffer rows;
    if (m_predictor == kPngUp && !predictorEncode(data, rows)) return pdfParseError(71028, log);
    return ZelvaneDeflate::deflateDb(true, m_predictor == kPngUp ? rows : data, out, kLevel, nullptr, log) ||
           pdfParseError(71014, log);
}

// In place. A row that isn't complete is dropped.
bool PdfFilter::predictorDecode(DataBuffer& data, LogBase& log) const {
    const size_t numRows = data.getSize() / (m_columns + 1);
    for (size_t row = 0; row < numRows; ++row) {
        const unsigned char* from = data.getData2() + row * (m_columns + 1);
        unsigned char* to = data.getData2() + row * m_columns;
        if (*from++ != kRowTagUp)
            return failWith(log, row ? "Unexpected data in PNG predictor decoding."
                                     : "Unexpected data in PNG predictor decoding (1)");
        for (uint32_t i = 0; i < m_columns; ++i)
            to[i] = static_cast<unsigned char>(from[i] + (row ? (to - m_columns)[i] : 0));
    }
    return data.resize(static_cast<unsigned int>(numRows * m_columns));
}

bool PdfFilter::predictorEncode(const DataBuffer& data, DataBuffer& out) const {
    for (uint32_t i = 0; i < data.getSize(); ++i) {
        if (i % m_columns == 0) out.appendChar(kRowTagUp);
        out.appendChar(static_cast<unsigned char>(data.byteAt(i) - (i < m_columns ? 0 : data.byteAt(i - m_columns))));
    }
    return data.getSize() % m_columns == 0 && !out.isIncomplete();
}

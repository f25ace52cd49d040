/*
 * Undoes and applies deflate compression of streams, with or without PNG row prediction. The
 * constructor sorts a stream by its /Filter and /DecodeParms: plain, deflated, or neither, which
 * refuse() reports. decode() inflates and then removes the prediction, encode() goes the opposite
 * way. Both rely on the row and pixel sizes that getFilterInfo works out, so these must be set
 * before data with a predictor is touched.
 */
#include "pdf/syntax/PdfFilter.h"

#include <algorithm>
#include <cstdlib>

#include "codec/deflate/InflateState.h"
#include "codec/deflate/ZelvaneDeflate.h"
#include "core/streams/_zvIoParams.h"
#include "pdf/document/_zvPdf.h"

namespace {

constexpr uint32_t kNoPredictor = 1, kFirstOfPng = 10, kLastOfPng = 15;

// How a row was made, which stands in front of it.
enum RowTag : unsigned char { kAsItIs, kLeft, kUp, kAverage, kPaeth };

int predict(unsigned char tag, int left, int up, int corner) {
    // These are the distances of left + up - corner from each neighbour. With left 10, up 20 and
    // corner 12 that sum is 18, the distances are 8, 2 and 6, and kPaeth takes up. On a tie left
    // goes before up, and up before corner.
    const int toLeft = abs(up - corner), toUp = abs(left - corner), toCorner = abs(left + up - 2 * corner);
    switch (tag) {
        case kLeft:
            return left;
        case kUp:
            return up;
        case kAverage:
            return (left + up) / 2;
        case kPaeth:
            return toLeft <= toUp && toLeft <= toCorner ? left : toUp <= toCorner ? up : corner;
        default:
            return 0;
    }
}

// The value that stands alone, or alone in an array. False for what can't be that.
bool getSingleValue(_zvPdf& doc, PdfText token, PdfText& value, LogBase& log) {
    constexpr size_t kLongest = 1024;  // many streams may share it
    // [/FlateDecode] gives the name inside, while [] and null give an empty value, as a missing
    // entry does. Two elements are refused.
    value = doc.resolve(token, log);
    if (value.size() <= kLongest && beginsWith(value, "[")) {
        PdfElements elements(value);
        PdfText second;
        if (!elements.next(value)) value = "null";
        if (elements.next(second)) return false;
        value = doc.resolve(value, log);
    }
    // An empty value from a token that isn't empty couldn't be resolved, and mustn't pass for a
    // missing one.
    if (value.size() > kLongest || (value.empty() && !token.empty())) return false;
    if (value == "null") value = {};
    return true;
}

// A missing parameter keeps its default. `value` is set even when the number is refused, so check
// the result before using it.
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
    // JPEG data counts as plain: its bytes are passed on as they are.
    if (name.empty() || name == "/DCTDecode") m_class = kPlain;
    if (name != "/FlateDecode") return;
    if (getSingleValue(doc, stream.getDictRawData("/DecodeParms"), parameters, log) && getFilterInfo(parameters, log) &&
        (m_predictor == kNoPredictor || isPng()))
        m_class = kFlate;
}

// Each row tells its own, so that these numbers all mean the same.
bool PdfFilter::isPng() const { return m_predictor >= kFirstOfPng && m_predictor <= kLastOfPng; }

bool PdfFilter::refuse(LogBase& log) const {
    if (m_predictor != kNoPredictor && !isPng()) {
        log.LogError("Unimplemented PNG predictor function.");
        log.LogDataUint32("predictor", m_predictor);
    }
    return pdfParseError(41964, log);
}

bool PdfFilter::getFilterInfo(PdfText parameters, LogBase& log) {
    if (!parameters.empty() && !beginsWith(parameters, "<<")) return pdfParseError(31461, log);
    uint32_t columns = 1, colors = 1, bits = 8;
    if (!readParameter(parameters, "/Columns", 10000000, columns)) return pdfParseError(31462, log);
    if (!readParameter(parameters, "/Predictor", 32, m_predictor) ||
        (isPng() && !(readParameter(parameters, "/Colors", 32, colors) &&
                      readParameter(parameters, "/BitsPerComponent", 16, bits))))
        return pdfParseError(31463, log);
    // Both sizes are in bytes, rounded up. 100 columns of 3 colors with 8 bits give 3 and 300; 10
    // columns of one color with 1 bit give 1 and 2.
    m_pixelSize = (colors * bits + 7) / 8;
    // The largest values allowed make 5,120,000,000 bits, too many for 32 bits, but the
    // 640,000,000 bytes fit.
    m_rowSize = static_cast<uint32_t>((uint64_t{columns} * colors * bits + 7) / 8);
    return true;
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
    // What a failed stream has put out counts, too. The minimum keeps the unsigned budget from
    // wrapping below 0.
    budget -= std::min(budget, inflater.size());
    if (!inflated) {
        log.LogError("Failed to inflate.");
        return pdfParseError(41908, log);
    }
    // With a predictor, each row has one byte more, its tag. A remainder means that the last row
    // was cut off.
    isWhole = inflater.isFinished() && (m_predictor == kNoPredictor || out.getSize() % (m_rowSize + 1) == 0);
    return m_predictor == kNoPredictor || predictorDecode(out, log) || pdfParseError(41909, log);
}

bool PdfFilter::encode(const DataBuffer& data, DataBuffer& out, LogBase& log) const {
    constexpr int kLevel = 6;
    if (!isCompressed()) return out.append(data) || pdfParseError(71013, log);
    DataBuffer rows;
    // The prediction must come before the compression, as decode() removes it after inflating.
    if (isPng() && !predictorEncode(data, rows)) return pdfParseError(71028, log);
    return ZelvaneDeflate::deflateDb(true, isPng() ? rows : data, out, kLevel, nullptr, log) ||
           pdfParseError(71014, log);
}

// In place. A row that isn't complete is dropped.
bool PdfFilter::predictorDecode(DataBuffer& data, LogBase& log) const {
    const size_t numRows = data.getSize() / (size_t{m_rowSize} + 1);
    for (size_t row = 0; row < numRows; ++row) {
        // Working in place is possible because the writing stays behind the reading: with rows of
        // 4 bytes, row 2 is read from 11 on and written from 8 on. The row above is already
        // decoded by then, as the prediction needs it.
        const unsigned char* from = data.getData2() + row * (m_rowSize + 1);
        unsigned char* to = data.getData2() + row * m_rowSize;
        const unsigned char* const above = row ? to - m_rowSize : nullptr;
        const unsigned char tag = *from++;
        if (tag > kPaeth)
            return failWith(log, row ? "Unexpected data in PNG predictor decoding."
                                     : "Unexpected data in PNG predictor decoding (1)");
        for (uint32_t i = 0; i < m_rowSize; ++i) {
            // Left means the same byte of the pixel before, m_pixelSize back. Neighbours outside
            // the image count as 0, and the sum wraps at 256.
            const bool hasLeft = i >= m_pixelSize;
            to[i] = static_cast<unsigned char>(from[i] + predict(tag, hasLeft ? to[i - m_pixelSize] : 0,
                                                                 above ? above[i] : 0,
                                                                 above && hasLeft ? above[i - m_pixelSize] : 0));
        }
    }
    return data.resize(static_cast<unsigned int>(numRows * m_rowSize));
}

bool PdfFilter::predictorEncode(const DataBuffer& data, DataBuffer& out) const {
    for (uint32_t i = 0; i < data.getSize(); ++i) {
        if (i % m_rowSize == 0) out.appendChar(kUp);
        // Every row is tagged kUp and holds the differences from the row above, modulo 256: 5
        // below 10 becomes 251, and 251 + 10 gives 5 again.
        out.appendChar(static_cast<unsigned char>(data.byteAt(i) - (i < m_rowSize ? 0 : data.byteAt(i - m_rowSize))));
    }
    // An incomplete last row is refused, since predictorDecode would drop it.
    return data.getSize() % m_rowSize == 0 && !out.isIncomplete();
}

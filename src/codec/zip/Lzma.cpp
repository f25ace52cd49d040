#include "codec/zip/Lzma.h"

#include <LzmaDec.h>
#include <LzmaEnc.h>

#include <algorithm>
#include <cstdlib>

#include "core/log/LogBase.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvOutput.h"

namespace {

constexpr unsigned int kBlock = 65536, kInput = 16384;
constexpr unsigned int kWaitMs = 30000;
constexpr int kAborted = 13;  // beside the codes of the SDK
constexpr uint64_t kUnknown = ~uint64_t{0};

// A callback's first argument is void* in older versions of the SDK, and has a type in newer ones.
ISzAlloc heap = {[](auto*, size_t n) { return malloc(n); }, [](auto*, void* block) { free(block); }};

// Nothing is read only at the end.
bool readSome(_zvDataSource& source, void* to, unsigned int max, unsigned int& got, _zvIoParams& params, LogBase& log) {
    got = 0;
    while (got == 0 && !source.endOfStream()) {
        bool eof = false;
        if (!source.readSource(static_cast<char*>(to), max, got, eof, params, kWaitMs, log)) return false;
    }
    return true;
}

// ---- Decoding ----

class Decoder {
  public:
    Decoder(_zvOutput& output, _zvDataSource& source, _zvIoParams& params, LogBase& log)
        : m_output(output), m_source(source), m_params(params), m_log(log) {
        LzmaDec_Construct(&m_state);
        m_state.dicBufSize = 0;
    }
    ~Decoder() {
        LzmaDec_FreeProbs(&m_state, &heap);
        free(m_state.dic);
    }
    Decoder(const Decoder&) = delete;
    Decoder& operator=(const Decoder&) = delete;

    bool readProperties();
    bool begin();
    int run(uint64_t left);

  private:
    bool makeRoom();
    int failure(int code) { return m_params.iop_wasAborted(m_log) ? kAborted : code; }

    _zvOutput& m_output;
    _zvDataSource& m_source;
    _zvIoParams& m_params;
    LogBase& m_log;
    CLzmaDec m_state;
    Byte m_properties[LZMA_PROPS_SIZE];
    Byte m_input[kInput];
};

bool Decoder::readProperties() {
    for (unsigned int have = 0, got; have < sizeof m_properties; have += got) {
        if (!readSome(m_source, m_properties + have, sizeof m_properties - have, got, m_params, m_log)) return false;
        if (got == 0) return false;
    }
    return true;
}

bool Decoder::begin() {
    if (LzmaDec_AllocateProbs(&m_state, m_properties, sizeof m_properties, &heap) != SZ_OK) return false;
    LzmaDec_Init(&m_state);
    return makeRoom();
}

// An archive may state a dictionary of 4 GB for a few bytes, so it grows with what has been decoded. At its full size
// it is filled anew from the beginning.
bool Decoder::makeRoom() {
    if (m_state.dicPos < m_state.dicBufSize) return true;
    const SizeT stated = m_state.prop.dicSize;
    if (m_state.dicBufSize == stated) {
        m_state.dicPos = 0;
        return true;
    }
    const SizeT size = std::min<SizeT>(stated, std::max<SizeT>(2 * m_state.dicBufSize, kBlock));
    void* const larger = realloc(m_state.dic, size);
    if (!larger) return false;
    m_state.dic = static_cast<Byte*>(larger);
    m_state.dicBufSize = size;
    return true;
}

// Answers an error code, 0 for success.
int Decoder::run(uint64_t left) {
    const bool known = left != kUnknown;
    unsigned int at = 0, held = 0;
    for (;;) {
        if (at == held) {
            at = 0;
            if (!readSome(m_source, m_input, kInput, held, m_params, m_log)) return failure(SZ_ERROR_READ);
        }
        if (!makeRoom()) return SZ_ERROR_MEM;

        const SizeT start = m_state.dicPos;
        const SizeT room = std::min<SizeT>(m_state.dicBufSize - start, kBlock);
        const bool last = known && left <= room;
        SizeT taken = held - at;
        ELzmaStatus status;
        const SRes result =
            LzmaDec_DecodeToDic(&m_state, start + (last ? static_cast<SizeT>(left) : room), m_input + at, &taken,
                                last ? LZMA_FINISH_END : LZMA_FINISH_ANY, &status);
        at += static_cast<unsigned int>(taken);

        const auto made = static_cast<unsigned int>(m_state.dicPos - start);
        if (!m_output.writeUBytes(m_state.dic + start, made, m_params, m_log)) return failure(SZ_ERROR_WRITE);
        if (result != SZ_OK) return result;
        if (known) left -= made;
        if (left == 0) return SZ_OK;
        if (taken != 0 || made != 0) continue;
        return !known && status == LZMA_STATUS_FINISHED_WITH_MARK ? SZ_OK : SZ_ERROR_DATA;
    }
}

// ---- Encoding ----

struct Streams {
    _zvDataSource& source;
    _zvOutput& output;
    _zvIoParams& params;
    LogBase& log;
};

struct EncoderInput : ISeqInStream {
    explicit EncoderInput(Streams& s) : streams(s) { Read = read; }
    template <class Self>
    static SRes read(Self self, void* to, size_t* size) {
        const Streams& s = static_cast<const EncoderInput*>(static_cast<const ISeqInStream*>(self))->streams;
        unsigned int got = 0;
        const bool ok =
            readSome(s.source, to, static_cast<unsigned int>(std::min<size_t>(*size, kBlock)), got, s.params, s.log);
        *size = got;
        return ok ? SZ_OK : SZ_ERROR_READ;
    }
    Streams& streams;
};

struct EncoderOutput : ISeqOutStream {
    explicit EncoderOutput(Streams& s) : streams(s) { Write = write; }
    template <class Self>
    static size_t write(Self self, const void* data, size_t n) {
        const Streams& s = static_cast<const EncoderOutput*>(static_cast<const ISeqOutStream*>(self))->streams;
        return s.output.writeBytes(static_cast<const char*>(data), static_cast<unsigned int>(n), s.params, s.log) ? n
                                                                                                                  : 0;
    }
    Streams& streams;
};

}  // namespace

bool LzmaDecodeSrcOut(_zvOutput& output, _zvDataSource& source, uint64_t unpackSize, _zvIoParams& params,
                      LogBase& log) {
    Decoder decoder(output, source, params, log);
    if (!decoder.readProperties()) return failWith(log, "Failed to read LZMA properties bytes.");
    if (!decoder.begin()) return failWith(log, "Failed to allocate for LZMA decoding.");
    const int code = decoder.run(unpackSize);
    if (code == kAborted) {
        log.LogError("Aborted by application callback.");
    } else if (code != SZ_OK) {
        log.LogDataLong("LzmaError", code);
    }
    return code == SZ_OK;
}

bool _zvLzmaEncode(_zvDataSource& source, _zvOutput& output, uint64_t size, _zvIoParams& params, LogBase& log) {
    // lc = 3, lp = 0, pb = 2, and a dictionary of 16 MB. What the encoder allocates follows the size, which matters to
    // archives of many small files.
    constexpr unsigned int kDictionary = 1u << 24;
    static const unsigned char kProperties[LZMA_PROPS_SIZE] = {0x5D, 0, 0, 0, kDictionary >> 24};
    CLzmaEncProps properties;
    LzmaEncProps_Init(&properties);
    properties.level = 5;
    properties.dictSize = static_cast<unsigned int>(std::clamp<uint64_t>(size, kBlock, kDictionary));

    const CLzmaEncHandle encoder = LzmaEnc_Create(&heap);
    if (!encoder) return false;
    Streams streams = {source, output, params, log};
    EncoderInput in(streams);
    EncoderOutput out(streams);
    const bool ok = LzmaEnc_SetProps(encoder, &properties) == SZ_OK &&
                    output.writeUBytes(kProperties, sizeof kProperties, params, log) &&
                    LzmaEnc_Encode(encoder, &out, &in, nullptr, &heap, &heap) == SZ_OK;
    LzmaEnc_Destroy(encoder, &heap, &heap);
    return ok;
}

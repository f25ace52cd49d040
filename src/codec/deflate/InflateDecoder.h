#pragma once

#include "codec/deflate/InflateCodes.h"
#include "codec/deflate/InflateRun.h"

// Decodes deflate data (RFC 1951), zlib streams (RFC 1950) and deflate64 from memory to memory, in pieces of any size.
//
// Before each call of decode, in and inEnd of `run` name the next piece of input; out, outEnd and outStart the room for
// output and the output before it, at least windowSize() bytes once there are so many. Behind outEnd there must be
// overrun() bytes more, which may receive output, too: out can end up there.
class InflateDecoder {
  public:
    enum Format { kZlib, kRaw, kDeflate64 };
    enum Result { kNeedsInput, kNeedsRoom, kEnded, kDamaged };

    explicit InflateDecoder(Format format);

    Result decode();

    // The input behind the last byte of deflate data, which for zlib includes the checksum. It can reach back into
    // earlier pieces. For when the stream has ended.
    unsigned int bytesLeft() const;
    // As the zlib stream states it; 0 while it hasn't been read.
    unsigned int trailerAdler() const { return m_trailerAdler; }

    bool awaitsTrailer() const { return m_step == kTrailer; }
    // Who only flushes his data ends them there.
    bool awaitsBlock() const { return m_step == kBlock || m_step == kStoredLength; }

    unsigned int windowSize() const { return m_format == kDeflate64 ? 65536 : 32768; }
    unsigned int overrun() const { return m_format == kDeflate64 ? InflateRun::kOverrun64 : InflateRun::kOverrun; }

    // Why the data are damaged.
    enum Damage {
        kBadHeader = 1,
        kBadCodeLength = 2,
        kBadSymbol = 3,
        kBadDistance = 5,
        kBadStoredLength = 7,
        kBadBlockType = 9,
        kBadCodes = 10
    };
    Damage damage() const { return m_damage; }
    unsigned int zlibHeader() const { return m_zlibHeader; }

    InflateRun run;

  private:
    enum Step {
        kHeader,
        kBlock,
        kStoredLength,
        kStored,
        kCounts,
        kPrecodeLengths,
        kCodeLengths,
        kSymbols,
        kTrailer,
        kEnd
    };
    // kNeedsRoom, kNeedsInput and the others end the call; this one leads to the next step.
    static constexpr int kGoOn = -1;

    int readHeader();
    int startBlock();
    int readStoredLength();
    int copyStored();
    int readCounts();
    int readPrecodeLengths();
    int readCodeLengths();
    int decodeSymbols();
    int readTrailer();
    int endBlock();
    int fail(Damage damage);

    void refill();
    bool hasBits(unsigned int n);
    unsigned int takeBits(unsigned int n);
    void skipToByte() { takeBits(run.bitCount & 7); }
    bool takeSymbol(const uint32_t* table, unsigned int indexBits, uint32_t& entry, unsigned int& value);

    Format m_format;
    Step m_step;
    Damage m_damage = kBadHeader;
    bool m_lastBlock = false;
    unsigned int m_zlibHeader = 0;
    unsigned int m_trailerAdler = 0;
    unsigned int m_storedLeft = 0;
    unsigned int m_matchLength = 0;  // of a match whose distance is still to come
    bool m_endIsCutOff = false;      // the input ends within a symbol, as far as is known

    // The codes of a block while they are being read: how many there are, and how many lengths are known.
    unsigned int m_litLenCodes = 0;
    unsigned int m_distCodes = 0;
    unsigned int m_precodes = 0;
    unsigned int m_lengthsRead = 0;
    static constexpr unsigned int kShortRepeat = 16;  // written as a whole
    uint8_t m_lengths[InflateCodes::kMaxLitLenCodes + InflateCodes::kMaxDistCodes + kShortRepeat];

    const InflateCodes* m_codes = nullptr;
    InflateCodes m_ownCodes;
    uint32_t m_precode[1u << InflateCodes::kPrecodeBits];
};

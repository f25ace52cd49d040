#pragma once

#include "archive/tar/TarExtension.h"
#include "archive/tar/TarHeader.h"
#include "core/buffers/DataBuffer.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/strings/XString.h"

class _zvDataSource;
class _zvIoParams;

// Walks through one archive, whose bytes come from a source or as somebody hands them over. What becomes of the entries
// is up to the kind of reader.
//
// A damaged header tells neither name nor size: the reader goes on with the next one that is right, and fails at the
// end. So it does when somebody wants a sparse file, since what is stored isn't its content.
class TarReader {
  public:
    explicit TarReader(const char* charset) : m_charset(charset) {}  // of the names
    virtual ~TarReader() = default;
    TarReader(const TarReader&) = delete;
    TarReader& operator=(const TarReader&) = delete;

    // Reads up to the mark that ends an archive. One without it is cut off, and that is a failure.
    bool readSource(_zvDataSource& source, _zvIoParams& params, LogBase& log);

    // In pieces of any size. Here an archive may also end behind an entry, without a mark.
    bool take(const char* data, unsigned int n, _zvIoParams& params, LogBase& log);
    bool finish(LogBase& log);

    // False once the archive has ended or reading has failed: what comes then is ignored.
    bool wantsMore() const { return !m_ended; }

    // Gets an XML element for each entry, and for the blocks that extend an entry's header if they are listed, too. Or
    // all blocks are listed as they stand, the data of extensions included. Not owned.
    StringBuffer* m_listing = nullptr;
    enum Listed { kEntries, kExtensionsToo, kAsTheyStand };
    Listed m_listed = kEntries;

  protected:
    // The data go to the sink, which stays null when nobody wants them. False ends the reading with a failure.
    virtual bool beginEntry(const TarHeader& header, _zvOutput*& sink, LogBase& log) = 0;
    virtual bool endEntry(const TarHeader&, LogBase&) { return true; }
    virtual bool isComplete(LogBase&) const { return true; }  // asked at the end of a sound archive
    void stop() { m_ended = true; }
    bool leaveOutSparse(LogBase& log);  // the present entry, whose data somebody wants; true
    // A name as Unicode, with '/' alone between its parts. Elsewhere than on Windows '\' is a letter like others.
    void getPath(const StringBuffer& name, XString& out) const;

    bool m_fromSource = false;  // otherwise the archive comes in pieces

  private:
    bool takeSome(const char* data, unsigned int n, unsigned int& used, _zvIoParams& params, LogBase& log);
    bool takeLongData(_zvDataSource& source, char* buf, unsigned int bufSize, _zvIoParams& params, LogBase& log);
    bool takeHeader(LogBase& log);
    bool beginData(LogBase& log);
    bool endsWell(LogBase& log) const;
    bool beginExtension(LogBase& log);
    bool beginFile(LogBase& log);
    bool endData(LogBase& log);
    bool list(const char* content, LogBase& log);
    bool failAsCutOff(LogBase& log);
    void logEntry(LogBase& log) const;
    void logForeignData(unsigned int n, LogBase& log) const;

    const StringBuffer m_charset;
    TarBlock m_block;         // the header that is coming in
    unsigned int m_held = 0;  // how much of it is there
    TarHeader m_header;       // of the present entry
    int64_t m_left = 0;       // of its data
    unsigned int m_padding = 0;
    _zvOutput* m_sink = nullptr;

    TarExtension m_extension;  // of the next header
    DataBuffer m_records;      // what it is made from
    OutputDataBuffer m_recordsSink{&m_records};

    bool m_hasBegun = false;  // there was a block that can be a header
    bool m_ended = false;
    bool m_failed = false;
    bool m_isDamaged = false;    // an entry was left out, so the reading fails at the end
    bool m_isSearching = false;  // skips blocks until the next sound header
    bool m_mapFollows = false;   // of a sparse file, in front of its data
};

/*
 * Takes an archive as a stream of bytes and tells a subclass where entries begin and end. Bytes go
 * through take, which hands them to takeSome step by step: data of the present entry first, then
 * the padding, then the next header block. A full block goes to takeHeader, which begins either an
 * extension, whose records are kept for the next header, or a file, whose data go to the sink that
 * beginEntry chose. readSource pulls the pieces itself, whereas a caller of take has to call
 * finish after the last one.
 */
#include "archive/tar/TarReader.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "codec/KnownFormat.h"
#include "core/log/LogBase.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/text/_zvCharset.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "core/text/NameBytes.h"

void TarReader::getPath(const StringBuffer& name, XString& out) const {
    out.clear();
    const bool isUtf8 = m_charset.equalsIgnoreCase("utf-8");
    // On Windows names are texts, and those of old archives in that of the system.
    if (isUtf8 && kIsWindows) {
        const int ansi = Psdk::getAnsiCodePage();
        const char* const older = CharsetNaming::nameOf(ansi == kUtf8 ? kWindows1252 : ansi);
        appendPathByNames(name, out.getUtf8Sb_rw(), [older](const StringBuffer& part, StringBuffer& to) {
            return part.isValidUtf8() ? to.append(part) : appendNameText(part, older, to);
        });
        return;
    }
    // The converter would drop a byte-order mark, which may be part of a name.
    if (isUtf8)
        out.getUtf8Sb_rw().setString(name);
    else
        out.appendFromEncoding(name.getString(), m_charset.getString());
}

// Whose data are incomplete.
void TarReader::logEntry(LogBase& log) const { log.LogDataSb("failedPath", m_header.fullPath); }

// What stands in the place of a header.
void TarReader::logForeignData(unsigned int n, LogBase& log) const {
    // Another format is looked for only while no block has passed as a header; later the general
    // cause is logged.
    if (m_hasBegun || !logKnownFormat(&m_block, n, log))
        log.LogData("cause", "The file is no TAR archive, or has been cut off.");
}

// isComplete is asked first, so that it can log what is lacking even when an entry was damaged.
bool TarReader::endsWell(LogBase& log) const { return isComplete(log) && !m_isDamaged; }

// ---- Headers ----

// Old sparse files with many pieces have further blocks for them behind the header, which their size doesn't count.
static bool mapGoesOn(const TarBlock& block, unsigned int offsetOfMark) {
    return reinterpret_cast<const char*>(&block)[offsetOfMark] != 0;
}

bool TarReader::takeHeader(LogBase& log) {
    constexpr unsigned int kMarkInHeader = 482, kMarkInMap = 504;
    // This block is a piece of the map and no header. m_left stays 0 until the last piece, so
    // takeSome keeps collecting blocks, and only then do the data begin.
    if (m_mapFollows) {
        m_mapFollows = mapGoesOn(m_block, kMarkInMap);
        return m_mapFollows || beginData(log);
    }
    if (!_zvCharset::isKnown(m_charset.getString(), log)) return false;
    // While searching, a block counts as a header only when its checksum fits; the data of the
    // lost entry are passed over block by block.
    if (m_isSearching && !m_block.hasOwnChecksum()) return true;
    m_isSearching = false;
    bool endOfArchive = false;
    const bool isReadable = m_header.parseFromMemory(m_block, endOfArchive, log);
    if (!isReadable) {
        static const char* const kTexts[][2] = {
            {"Failed to parse tar header", "Failed to parse TAR header.."},  // the second: behind an extension
            {"Failed to parse header from data source (2)", "Failed to parse header from data source (1)"}};
        log.LogError(kTexts[m_fromSource][!m_extension.m_isEmpty]);
        if (!m_hasBegun) {  // it may be any file
            logForeignData(sizeof m_block, log);
            return false;
        }
        TarHeader::debugLogTarHeader(m_block, log);
    }
    m_hasBegun = true;
    if (endOfArchive) {
        stop();
        return true;
    }
    if (!isReadable || !m_header.isChecksumRight) {
        log.LogError("An entry is left out, since its header is damaged.");
        m_isDamaged = m_isSearching = true;
        // Otherwise a long name that was meant for the lost entry would go to the next one.
        m_extension.clear();
        return true;
    }
    // The sink of the entry before must not get this one's data when no new one is set.
    m_sink = nullptr;
    if (m_header.isExtension() ? !beginExtension(log) : !beginFile(log)) return false;
    m_mapFollows = m_header.typeflag == TarBlock::kSparse && mapGoesOn(m_block, kMarkInHeader);
    return m_mapFollows || beginData(log);
}

bool TarReader::beginData(LogBase& log) {
    // A size given for a directory is ignored. The padding fills the last block: 700 bytes of data
    // are followed by 324. With no data to come, endData has to be called here, because takeSome
    // calls it only after data.
    m_left = m_header.typeflag == TarBlock::kDirectory ? 0 : m_header.size;
    m_padding = tarPadding(static_cast<uint64_t>(m_left));
    return m_left > 0 || endData(log);
}

// A small compressed archive can have more entries than there is memory for.
bool TarReader::list(const char* content, LogBase& log) {
    constexpr unsigned int kMaxSize = 1 << 30;
    if (!m_listing) return true;
    if (m_listing->getSize() > kMaxSize) return failWith(log, "The archive has too many entries for a listing.");
    if (log.m_verboseLogging && m_listed == kAsTheyStand) {
        StringBuffer fields;
        TarHeader::getFieldsQP(m_block, fields);
        fields.replaceAllOccurances("]]>", "]]=3E");  // means the same, but doesn't end the section
        m_listing->append3("\t\t<qp><![CDATA[", fields.getString(), "]]></qp>\r\n");
    }
    return m_header.toXmlEntry(*m_listing, content, m_charset.getString());
}

bool TarReader::beginExtension(LogBase& log) {
    const bool fits = m_header.size > 0 && m_header.size <= TarExtension::kMaxSize;
    // With kAsTheyStand an extension that fits is listed in endData, where its content is known;
    // one that doesn't fit is listed here, as its content isn't kept.
    const bool isListedNow = m_listed == kExtensionsToo || (m_listed == kAsTheyStand && !fits);
    if (isListedNow && !list(nullptr, log)) return false;
    m_recordsSink.resetOutput(log);
    if (fits) m_sink = &m_recordsSink;
    // A size of 0 doesn't fit either, so an empty long name fails the reading unless blocks are
    // listed as they stand. The types that are passed over may have such sizes.
    if (fits || m_header.isPassedOver() || m_listed == kAsTheyStand) return true;
    log.LogError(m_header.typeflag == TarBlock::kPax ? "Invalid size in PAX extended header."
                                                     : "Invalid size in long filename header.");
    log.LogDataInt64("size", m_header.size);
    return false;
}

bool TarReader::beginFile(LogBase& log) {
    // The order matters: the listing of blocks as they stand needs the header before the extension
    // changes it, the others need it afterwards. The extension is cleared once it is used, so that
    // it doesn't reach the entry after this one.
    if (m_listed == kAsTheyStand && !list(nullptr, log)) return false;
    m_extension.complete(m_header);
    if (m_header.typeflag == TarBlock::kHardLink) m_header.size = 0;  // old archives tell that of the file
    m_header.isSparse = m_header.typeflag == TarBlock::kSparse || m_extension.m_isSparse;
    m_extension.clear();
    if (m_listed != kAsTheyStand && !list(nullptr, log)) return false;
    if (log.m_verboseLogging) {
        log.LogDataSb("name", m_header.fullPath);
        log.LogDataInt64("size", m_header.size);
    }
    return beginEntry(m_header, m_sink, log);
}

bool TarReader::leaveOutSparse(LogBase& log) {
    log.LogError("Sparse files are not supported.");
    logEntry(log);
    return m_isDamaged = true;
}

// ---- Data ----

bool TarReader::endData(LogBase& log) {
    if (!m_header.isExtension()) return endEntry(m_header, log);
    if (!m_sink) return true;
    // The zero byte makes the records a text; the parser gets the size without it.
    m_records.appendChar(0);
    const auto* const text = reinterpret_cast<const char*>(m_records.getData2());
    if (m_listed == kAsTheyStand && !list(text, log)) return false;
    if (m_header.isPassedOver()) return true;
    if (m_header.typeflag == TarBlock::kPax || m_header.typeflag == TarBlock::kOldPax)
        m_extension.parsePaxExtendedHeader(text, m_records.getSize() - 1, log);
    else
        m_extension.addLongName(text, m_header.typeflag == TarBlock::kLongLink);
    return true;
}

// One step: as many bytes as belong together.
bool TarReader::takeSome(const char* data, unsigned int n, unsigned int& used, _zvIoParams& params, LogBase& log) {
    if (m_left > 0) {
        used = static_cast<unsigned int>(std::min<int64_t>(n, m_left));
        if (m_sink && !m_sink->writeBytes(data, used, params, log)) {
            log.LogError(m_fromSource ? "Failed to extract to file." : "Failed to write tar data to output. (1)");
            logEntry(log);
            return false;
        }
        m_left -= used;
        return m_left > 0 || endData(log);
    }
    if (m_padding > 0) {
        used = std::min(n, m_padding);
        m_padding -= used;
        return true;
    }
    // With 500 bytes held and 100 more at hand, 12 are used and m_held becomes 512 % 512 = 0,
    // which marks a full block; the other 88 are left for the next step.
    used = std::min(n, static_cast<unsigned int>(sizeof m_block) - m_held);
    memcpy(reinterpret_cast<char*>(&m_block) + m_held, data, used);
    m_held = (m_held + used) % sizeof m_block;
    return m_held > 0 || takeHeader(log);
}

bool TarReader::take(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    // Once the archive has ended, the rest of the piece is ignored. m_failed outlasts the call, so
    // later calls return false as well.
    for (unsigned int used = 0; n > 0 && !m_ended; data += used, n -= used) {
        if (takeSome(data, n, used, params, log)) continue;
        m_failed = true;
        stop();
    }
    return !m_failed;
}

bool TarReader::finish(LogBase& log) {
    if (m_ended) return !m_failed && endsWell(log);
    if (m_isSearching) return false;
    if (!m_hasBegun && m_held == 0) {
        logForeignData(0, log);
        return false;
    }
    // An end without a mark passes when no data, map or extension is pending. A block that is only
    // partly there may be the start of the mark if its first byte is zero. Missing padding doesn't
    // count as a loss.
    const bool betweenEntries =
        m_left == 0 && !m_mapFollows && m_extension.m_isEmpty && (m_held == 0 || !m_block.name[0]);
    if (betweenEntries)
        log.LogInfo("Improperly terminated TAR archive.");
    else
        log.LogError("Unexpected end of archive file.");
    if (m_left > 0) logEntry(log);
    return betweenEntries && endsWell(log);
}

// ---- From a source ----

// Large files needn't pass through our hands, and what nobody wants needn't be read.
bool TarReader::takeLongData(_zvDataSource& source, char* buf, unsigned int bufSize, _zvIoParams& params,
                             LogBase& log) {
    if (m_sink == &m_recordsSink) return true;  // bounded, and the usual way tells when they are cut off
    const int64_t n = m_left;
    // The data are taken in one go, so nothing is left when endData runs; the padding behind them
    // is read in the usual way.
    m_left = 0;
    if (m_sink) return source.copyNToOutput2(*m_sink, n, buf, bufSize, params, 0, log) && endData(log);
    ProgressMonitor* const monitor = params.m_progressMonitor;
    return source.discard64(n, params, log) && !(monitor && monitor->consumeProgress(n, log)) && endData(log);
}

// For a source that has ended before the archive.
bool TarReader::failAsCutOff(LogBase& log) {
    if (m_isSearching) return false;  // the damaged header is the cause
    if (m_left > 0) {
        const char* text = "Unexpected end of archive file.";
        if (m_header.isExtension() && m_listed == kAsTheyStand)
            text = "Failed to read long filename after TAR header.";
        else if (m_header.isExtension())
            text = m_header.typeflag == TarBlock::kPax ? "Failed to read PAX extended header."
                                                       : "Failed to read long filename header.";
        log.LogError(text);
        logEntry(log);
        // An extension is listed with its data; this one without.
        if (m_listed == kAsTheyStand && m_sink == &m_recordsSink) list(nullptr, log);
    } else {
        log.LogError("Failed to read TAR header.");
        logForeignData(m_held, log);
    }
    return false;
}

bool TarReader::readSource(_zvDataSource& source, _zvIoParams& params, LogBase& log) {
    constexpr unsigned int kPiece = 65536;
    std::unique_ptr<char[]> buf(new (std::nothrow) char[kPiece]);
    if (!buf) return false;
    m_fromSource = true;
    while (!m_ended) {
        // take uses up the whole piece unless the archive ends, so the source stands right behind
        // the last used byte and can be read directly. If a piece starts with the header of a file
        // of 200000 bytes, 65536 - 512 = 65024 of them are in that piece, and the other 134976 are
        // copied without take.
        if (m_left >= kPiece && !takeLongData(source, buf.get(), kPiece, params, log)) {
            logEntry(log);
            return false;
        }
        unsigned int n = 0;
        bool eof = false;
        if (!source.readSource(buf.get(), kPiece, n, eof, params, 0, log)) return false;
        if (params.m_progressMonitor) params.m_progressMonitor->abortCheck(log);
        if (params.iop_wasAborted(log)) return failWith(log, "Untar aborted by application. (1)");
        // A source may deliver nothing for once without having ended; then it is asked again.
        if (n == 0 && source.endOfStream()) return failAsCutOff(log);
        if (!take(buf.get(), n, params, log)) return false;
    }
    return endsWell(log);
}

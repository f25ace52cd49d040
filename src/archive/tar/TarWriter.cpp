#include "archive/tar/TarWriter.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "codec/SourceReader.h"
#include "core/files/WindowsNames.h"
#include "core/log/LogBase.h"
#include "core/platform/Portable.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvOutput.h"

// ---- Headers ----

template <unsigned int n>
static void putText(char (&field)[n], const char* text, size_t length = n) {
    memcpy(field, text, strnlen(text, std::min<size_t>(length, n)));
}

template <unsigned int n>
static void putNumber(char (&field)[n], int64_t value) {
    TarBlock::putNumber(field, n, static_cast<uint64_t>(value));
}

static TarBlock emptyBlock(char type, bool isGnu) {
    TarBlock block{};
    block.typeflag = type;
    putText(block.magic, isGnu ? "ustar " : "ustar");
    putText(block.version, isGnu ? " " : "00");
    if (!isGnu) {
        putNumber(block.devmajor, 0);
        putNumber(block.devminor, 0);
    }
    return block;
}

void TarWriter::setNumbers(TarBlock& block, int mode, int64_t size, int64_t mtime) const {
    putNumber(block.mode, static_cast<unsigned int>(mode));
    putNumber(block.uid, static_cast<unsigned int>(m_settings.userId));
    putNumber(block.gid, static_cast<unsigned int>(m_settings.groupId));
    putNumber(block.size, size);
    putNumber(block.mtime, std::max<int64_t>(mtime, 0));
}

void TarWriter::setOwner(TarBlock& block) const {
    putText(block.uname, m_settings.userName.getUtf8(), sizeof block.uname - 1);
    putText(block.gname, m_settings.groupName.getUtf8(), sizeof block.gname - 1);
}

// Divides a path at the first place where both parts fit.
static bool splitPathForTar(const StringBuffer& path, TarBlock& block, LogBase& log) {
    const char* const text = path.getString();
    for (const char* slash = strchr(text + 1, '/'); slash; slash = strchr(slash + 1, '/')) {
        const auto before = static_cast<size_t>(slash - text);
        const size_t after = path.getSize() - before - 1;
        if (before > sizeof block.prefix || after == 0) break;
        if (after > sizeof block.name) continue;
        putText(block.name, slash + 1);
        putText(block.prefix, text, before);
        return true;
    }
    log.LogError("Max lengths for ustar format are 100 bytes for the filename and 155 bytes for the prefix.");
    log.LogDataSb("filePathTooLong", path);
    return false;
}

static bool isScript(const StringBuffer& path) {
    return path.endsWith(".sh") || path.endsWith(".csh") || path.endsWith(".bash") || path.endsWith(".bsh");
}

bool TarWriter::writeHeader(const char* pathInTar, bool isDirectory, int64_t size, int64_t mtime, LogBase& log) {
    constexpr unsigned int kLongestSplit = 255;
    StringBuffer path(pathInTar);
    int mode = isScript(path) ? m_settings.scriptFileMode : m_settings.fileMode;
    if (isDirectory) mode = m_settings.dirMode;
    if (kIsWindows) {
        path.setString(fromWindowsPath(pathInTar).c_str());
        path.replaceCharAnsi('\\', '/');
    }
    if (isDirectory && path.lastChar() != '/') path.appendChar('/');

    TarBlock block =
        emptyBlock(isDirectory ? TarBlock::kDirectory : TarBlock::kFile, m_settings.format == Settings::kGnu);
    const bool isLong = path.getSize() > sizeof block.name;
    if (isLong && m_settings.format == Settings::kUstar && path.getSize() <= kLongestSplit) {
        if (!splitPathForTar(path, block, log)) return false;
    } else {
        if (isLong) {
            const bool ok = m_settings.format == Settings::kPax ? writePaxHeader(path, isDirectory, mtime, log)
                                                                : writeLongFilename(path, log);
            if (!ok) return false;
        }
        putText(block.name, path.getString());  // the beginning of a long one
    }
    setNumbers(block, mode, isDirectory ? 0 : size, mtime);
    setOwner(block);
    block.setChecksum();
    return m_output.writeBytes(block.name, sizeof block, m_params, log);
}

// ---- Long paths, in a block of their own before the header ----

bool TarWriter::writeExtension(TarBlock& block, DataBuffer& data, LogBase& log) {
    block.setChecksum();
    return data.appendCharN(0, tarPadding(data.getSize())) &&
           m_output.writeBytes(block.name, sizeof block, m_params, log) && m_output.writeDb(data, m_params, log);
}

bool TarWriter::writeLongFilename(const StringBuffer& path, LogBase& log) {
    TarBlock block = emptyBlock(TarBlock::kLongName, true);
    putText(block.name, "././@LongLink");
    putNumber(block.mode, 0);
    putNumber(block.uid, 0);
    putNumber(block.gid, 0);
    putNumber(block.size, path.getSize() + 1);
    putNumber(block.mtime, 0);
    setOwner(block);
    DataBuffer data;
    return data.append(path.getString(), path.getSize() + 1) && writeExtension(block, data, log);
}

bool TarWriter::writePaxHeader(const StringBuffer& path, bool isDirectory, int64_t mtime, LogBase& log) {
    StringBuffer text(" path=");
    text.append2(path.getString(), "\n");
    // The length in front counts its own digits.
    size_t length = text.getSize();
    while (length < text.getSize() + std::to_string(length).size()) ++length;
    const std::string record = std::to_string(length) + text.getString();

    TarBlock block = emptyBlock(TarBlock::kPax, false);
    putText(block.name, path.getString());
    setNumbers(block, isDirectory ? m_settings.dirMode : m_settings.fileMode, static_cast<int64_t>(length), mtime);
    DataBuffer data;
    return data.append(record.data(), static_cast<unsigned int>(length)) && writeExtension(block, data, log);
}

// ---- Data ----

bool TarWriter::writeData(_zvDataSource& source, int64_t size, LogBase& log) {
    constexpr unsigned int kPiece = 65536;
    if (!m_piece.ensureBuffer(kPiece)) return false;
    auto* const buf = reinterpret_cast<char*>(m_piece.getData2());
    const unsigned int padding = tarPadding(static_cast<uint64_t>(size));
    if (size > kPiece - static_cast<int64_t>(sizeof(TarBlock))) {
        if (!source.copyNToOutput2(m_output, size, buf, kPiece, m_params, 0, log)) return false;
        memset(buf, 0, padding);
        return m_output.writeBytes(buf, padding, m_params, log);
    }
    // Small files are read and written at once.
    const auto n = static_cast<unsigned int>(size);
    if (SourceReader(source, 0, m_params, log).read(buf, n) != n) return false;
    memset(buf + n, 0, padding);
    return m_output.writeBytes(buf, n + padding, m_params, log);
}

bool TarWriter::writeEnd(LogBase& log) {
    const TarBlock blocks[2] = {};
    return m_output.writeBytes(blocks[0].name, sizeof blocks, m_params, log);
}

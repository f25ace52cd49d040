#include "objects/files/_zvShortcutInfo.h"

#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"

namespace {

// Reads one field after the other. The first that the data is too short for, or that can't be true, fails all the rest.
class LinkReader {
  public:
    explicit LinkReader(const DataBuffer& data) : m_data(data) {}

    void skip(unsigned int n, int field) {
        if (m_failPoint) return;
        if (n > m_data.getSize() - m_pos) {
            m_failPoint = field;
        } else {
            m_pos += n;
        }
    }
    unsigned int number16(int field) {
        unsigned short value = 0;
        if (!m_failPoint && !m_data.parseUint16(m_pos, true, value)) m_failPoint = field;
        return value;
    }
    unsigned int number32(int field) {
        unsigned int value = 0;
        if (!m_failPoint && !m_data.parseUint32(m_pos, true, value)) m_failPoint = field;
        return value;
    }
    // Something whose size, read already, counts the field of the size itself.
    void skipSized(unsigned int size, unsigned int sizeOfSize, int field) {
        if (size < sizeOfSize && !m_failPoint) m_failPoint = field;
        skip(size - sizeOfSize, field);
    }
    void text(bool isThere, bool isUtf16, int field, XString& out) {
        out.clear();
        if (!isThere) return;
        const unsigned int count = number16(field), start = m_pos;
        skip(isUtf16 ? 2 * count : count, field + 1);
        if (m_failPoint || count == 0) return;
        const unsigned char* from = m_data.getDataAt2(start);
        if (isUtf16) {
            out.appendUtf16N_le(from, count);
        } else {
            out.appendAnsiN(reinterpret_cast<const char*>(from), count);
        }
    }
    int failPoint() const { return m_failPoint; }
    unsigned int position() const { return m_pos; }

  private:
    const DataBuffer& m_data;
    unsigned int m_pos = 0;
    int m_failPoint = 0;
};

// The block that has the target's full path: on a drive, or on a share of another computer. Offsets count from the
// block's start, and what lies outside it is empty.
class LinkInfo {
  public:
    LinkInfo(const unsigned char* data, unsigned int size) { m_block.append(data, size); }

    void getTarget(XString& out) const {
        constexpr unsigned int kHeaderWithUtf16 = 0x24, kNetHeader = 0x14, kIsOnDrive = 1;
        const bool hasUtf16 = number(4) >= kHeaderWithUtf16;
        const unsigned int drivePath = number(16), share = number(20), rest = number(24);
        if (number(8) & kIsOnDrive) {
            appendText(drivePath, hasUtf16 ? number(28) : 0, out);
        } else if (share) {
            const unsigned int name = number(share + 8);
            appendText(share + name, name > kNetHeader ? share + number(share + 20) : 0, out);
            out.appendUtf8("\\");
        }
        appendText(rest, hasUtf16 ? number(32) : 0, out);
    }

  private:
    unsigned int number(unsigned int at) const {
        unsigned int value = 0;
        return m_block.parseUint32(at, true, value) ? value : 0;
    }
    void appendText(unsigned int at, unsigned int utf16At, XString& out) const {
        const unsigned int unit = utf16At ? 2 : 1, start = utf16At ? utf16At : at;
        const auto isEnd = [&](unsigned int i) {
            return i + unit > m_block.getSize() || (!m_block.byteAt(i) && !m_block.byteAt(i + unit - 1));
        };
        unsigned int end = start;
        while (!isEnd(end)) end += unit;
        const unsigned char* const from = m_block.getDataAt2(start);
        if (start == 0 || end == start) return;
        if (utf16At)
            out.appendUtf16N_le(from, (end - start) / unit);
        else
            out.appendAnsiN(reinterpret_cast<const char*>(from), end - start);
    }

    DataBuffer m_block;
};

bool readLink(const DataBuffer& data, _zvShortcutInfo& info, LogBase& log) {
    enum Flags { kIdList = 1, kLinkInfo = 2, kName = 4, kRelativePath = 8, kWorkingDir = 0x10, kArguments = 0x20 };
    enum MoreFlags { kIconLocation = 0x40, kIsUnicode = 0x80 };
    constexpr int kMostExtraBlocks = 500;
    LinkReader in(data);
    in.number32(1);  // the header's size
    in.skip(16, 2);  // class
    const unsigned int flags = in.number32(3);
    in.skip(4, 4);  // attributes
    for (int time = 5; time <= 7; ++time) in.skip(8, time);
    for (int field = 8; field <= 10; ++field) in.skip(4, field);  // file size, icon index, show command
    in.skip(2 + 10, 11);                                          // hot key, and nothing

    if (flags & kIdList) {
        in.number16(12);
        while (const unsigned int size = in.number16(13)) in.skipSized(size, 2, 14);
    }
    info.m_target.clear();
    if (flags & kLinkInfo) {
        const unsigned int start = in.position();
        in.skipSized(in.number32(15), 4, 15);
        if (!in.failPoint()) LinkInfo(data.getDataAt2(start), in.position() - start).getTarget(info.m_target);
    }
    const bool isUnicode = flags & kIsUnicode;
    in.text(flags & kName, isUnicode, 16, info.m_name);
    in.text(flags & kRelativePath, isUnicode, 18, info.m_relativePath);
    in.text(flags & kWorkingDir, isUnicode, 20, info.m_workingDir);
    in.text(flags & kArguments, isUnicode, 22, info.m_arguments);
    in.text(flags & kIconLocation, isUnicode, 24, info.m_iconLocation);
    for (int block = 1; block < kMostExtraBlocks; ++block) {
        const unsigned int size = in.number32(13);
        if (size < 4) break;
        in.skipSized(size, 4, 13);
    }
    if (in.failPoint()) log.LogDataLong("failPoint", in.failPoint());
    return in.failPoint() == 0;
}

void addExtension(const XString& path, XString& out) {
    StringBuffer text(path.getUtf8());
    text.trimRight2();
    if (!text.endsWith(".lnk")) text.append(".lnk");
    out.takeFromUtf8Sb(text);
}

}  // namespace

bool _zvShortcutInfo::readShortcut(const XString& path, LogBase& log) {
    XString file;
    DataBuffer data;
    addExtension(path, file);
    return data.loadFileX(file, log) && readLink(data, *this, log);
}

bool _zvShortcutInfo::parseableShortcut(const XString& path, LogBase& log) {
    constexpr long long kMaxSize = 100000;
    constexpr unsigned int kHeaderSize = 76;
    XString file;
    addExtension(path, file);
    bool known = false;
    const long long size = FileSys::fileSizeX_64(file, nullptr, known);
    DataBuffer data;
    unsigned int pos = 0, headerSize = 0;
    _zvShortcutInfo info;
    return known && size <= kMaxSize && data.loadFileX(file, log) && data.parseUint32(pos, true, headerSize) &&
           headerSize == kHeaderSize && readLink(data, info, log);
}

#include "windows/formats/IconFile.h"

#include <algorithm>

#include "crypto/ByteOrder.h"

// Both lists begin with three words: 0, the type, the count. Their entries agree up to the image's size; then one has
// the image's offset, the other its number.
static constexpr size_t kHeaderSize = 6, kTypeAt = 2, kCountAt = 4;
static constexpr size_t kFileEntrySize = 16, kGroupEntrySize = 14, kReservedAt = 3, kSizeAt = 8, kWhereAt = 12;
static constexpr uint16_t kIconType = 1;

unsigned int IconGroupInExe::numIcons() const {
    if (m_bytes.size() < kHeaderSize) return 0;
    return std::min<size_t>(loadLe16(&m_bytes[kCountAt]), (m_bytes.size() - kHeaderSize) / kGroupEntrySize);
}

uint16_t IconGroupInExe::iconId(unsigned int i) const {
    return i < numIcons() ? loadLe16(&m_bytes[kHeaderSize + i * kGroupEntrySize + kWhereAt]) : 0;
}

void IconGroupInExe::setIconId(unsigned int i, uint16_t id) {
    if (i < numIcons()) storeLe16(&m_bytes[kHeaderSize + i * kGroupEntrySize + kWhereAt], id);
}

bool IconFile::loadFile(const char* path, LogBase& log) {
    m_images.clear();
    if (!m_file.loadFileUtf8(path, &log) || m_file.getSize() < kHeaderSize) return false;
    const std::string_view file(reinterpret_cast<const char*>(m_file.getData2()), m_file.getSize());
    const size_t count = loadLe16(&file[kCountAt]);
    if (loadLe16(&file[kTypeAt]) != kIconType || count == 0 || kHeaderSize + count * kFileEntrySize > file.size())
        return false;

    std::vector<std::string_view> images;
    uint64_t total = 0;
    for (size_t i = 0; i < count; ++i) {
        const char* const entry = &file[kHeaderSize + i * kFileEntrySize];
        const uint64_t size = loadLe32(entry + kSizeAt), offset = loadLe32(entry + kWhereAt);
        total += size;
        if (size == 0 || offset + size > file.size() || total > file.size()) return false;
        images.push_back(file.substr(offset, size));
    }
    m_images = std::move(images);
    return true;
}

IconGroupInExe IconFile::buildIconGroup() const {
    std::string group(kHeaderSize + m_images.size() * kGroupEntrySize, 0);
    storeLe16(&group[kTypeAt], kIconType);
    storeLe16(&group[kCountAt], numImages());
    for (size_t i = 0; i < m_images.size(); ++i) {
        char* const entry = &group[kHeaderSize + i * kGroupEntrySize];
        memcpy(entry, m_file.getData2() + kHeaderSize + i * kFileEntrySize, kWhereAt);
        entry[kReservedAt] = 0;
    }
    return IconGroupInExe(group);
}

#include "windows/formats/ExeImage.h"

#include <algorithm>

#include "core/log/LogBase.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvOutput.h"
#include "crypto/ByteOrder.h"

static constexpr size_t kDosHeaderSize = 64, kNtOffsetAt = 0x3C;
// From the beginning of the NT headers.
static constexpr size_t kFileHeaderAt = 4, kNumSectionsAt = 6, kSymbolsAt = 0x0C, kOptionalSizeAt = 0x14;
static constexpr size_t kOptionalAt = 0x18, kEntryPointAt = 0x28, kSectionAlignmentAt = 0x38, kFileAlignmentAt = 0x3C;
static constexpr size_t kImageSizeAt = 0x50, kHeadersSizeAt = 0x54, kChecksumAt = 0x58;
static constexpr size_t kDirectoriesAt32 = 0x78, kDirectoriesAt64 = 0x88;
static constexpr size_t kDirectorySize = 8, kMostDirectories = 16;
// Of a section's header.
static constexpr size_t kSectionHeaderSize = 40, kNameSize = 8;
static constexpr size_t kVirtualSizeAt = 8, kAddressAt = 12, kRawSizeAt = 16, kRawOffsetAt = 20, kKindAt = 36;

static uint64_t roundUp(uint64_t n, uint64_t unit) { return (n + unit - 1) / unit * unit; }

// ---- Loading ----

std::unique_ptr<ExeImage> ExeImage::loadExe(const char* path, LogBase& log) {
    std::unique_ptr<ExeImage> image(new (std::nothrow) ExeImage);
    if (image && image->m_file.loadFileUtf8(path, &log) && image->parse(log)) return image;
    log.LogData("filename", path);
    return nullptr;
}

std::unique_ptr<ExeImage> ExeImage::loadExe(const DataBuffer& bytes, LogBase& log) {
    std::unique_ptr<ExeImage> image(new (std::nothrow) ExeImage);
    return image && image->m_file.append(bytes) && image->parse(log) ? std::move(image) : nullptr;
}

std::string_view ExeImage::file() const { return {reinterpret_cast<const char*>(m_file.getData2()), m_file.getSize()}; }
uint32_t ExeImage::field(size_t at) const { return loadLe32(m_file.getData2() + at); }
size_t ExeImage::directoryAt(unsigned int index) const { return m_directoriesAt + index * kDirectorySize; }
uint32_t ExeImage::directoryAddress(unsigned int index) const {
    return index < m_numDirectories ? field(directoryAt(index)) : 0;
}

bool ExeImage::parse(LogBase& log) {
    if (!m_file.beginsWith("MZ", 2)) return failWith(log, "Failed to find DOS signature");
    return parseHeaders(log) && (parseResources(log) || failWith(log, "Failed to build resource tree.."));
}

bool ExeImage::parseHeaders(LogBase& log) {
    constexpr uint16_t kMagic32 = 0x10B, kMagic64 = 0x20B;
    const std::string_view bytes = file();
    m_ntAt = bytes.size() >= kDosHeaderSize ? field(kNtOffsetAt) : 0;
    if (m_ntAt < kDosHeaderSize || m_ntAt + kDirectoriesAt64 > bytes.size() || memcmp(&bytes[m_ntAt], "PE\0", 4) != 0)
        return failWith(log, "Failed to find NT header");
    const uint16_t magic = loadLe16(&bytes[m_ntAt + kOptionalAt]);
    m_directoriesAt = m_ntAt + (magic == kMagic32 ? kDirectoriesAt32 : kDirectoriesAt64);
    m_sectionTableAt = m_ntAt + kOptionalAt + loadLe16(&bytes[m_ntAt + kOptionalSizeAt]);
    m_headersEnd = m_sectionTableAt + loadLe16(&bytes[m_ntAt + kNumSectionsAt]) * kSectionHeaderSize;
    if ((magic != kMagic32 && magic != kMagic64) || m_sectionTableAt < m_directoriesAt || m_headersEnd > bytes.size())
        return failWith(log, "Failed to find NT header");
    m_numDirectories = std::min<size_t>({field(m_directoriesAt - sizeof(uint32_t)), kMostDirectories,
                                         (m_sectionTableAt - m_directoriesAt) / kDirectorySize});

    constexpr size_t kMostSections = 1000;  // every resource is looked for among them
    for (size_t at = m_sectionTableAt; at < m_headersEnd; at += kSectionHeaderSize) {
        const Section section{{&bytes[at], strnlen(&bytes[at], kNameSize)},
                              field(at + kVirtualSizeAt),
                              field(at + kAddressAt),
                              field(at + kRawSizeAt),
                              field(at + kRawOffsetAt)};
        if (section.rawEnd() > bytes.size() || (section.rawOffset && section.rawOffset < m_headersEnd))
            return failWith(log, "A section lies outside the file.");
        if (m_sections.size() == kMostSections) return failWith(log, "Too many sections.");
        m_sections.push_back(section);
    }
    return true;
}

std::string_view ExeImage::bytesAt(uint32_t address, uint32_t size) const {
    const auto rest = [&](const Section& section) {
        const bool isStored =
            section.rawOffset && address >= section.address && address - section.address < section.rawSize;
        if (!isStored) return std::string_view();
        return file().substr(section.rawOffset, section.rawSize).substr(address - section.address, size);
    };
    for (const Section& section : m_sections)
        if (section.holds(address)) return rest(section);
    // Some tools leave the section's size in memory too small.
    for (const Section& section : m_sections)
        if (section.name.substr(0, 5) == ".rsrc") return rest(section);
    return {};
}

bool ExeImage::parseResources(LogBase& log) {
    constexpr uint64_t kMostUsesOfAByte = 4;
    const uint32_t address = directoryAddress(kResources);
    if (address == 0) return failWith(log, "rva is NULL");
    const std::string_view section = bytesAt(address, UINT32_MAX);
    if (section.empty()) return failWith(log, "prd is NULL");
    const auto translate = [this](uint32_t at, uint32_t size) { return bytesAt(at, size); };
    return m_resources.parseRoot(section, translate, kMostUsesOfAByte * m_file.getSize());
}

// ---- The new layout ----

struct ExeImage::Layout {
    size_t resources = 0;  // among the sections
    uint32_t resourcesSize = 0;
    std::vector<Section> sections;       // the old ones, and perhaps a new one
    const Section* abandoned = nullptr;  // where the resources were before they moved to that
    uint64_t imageSize = 0;
    // What follows the sections: before a signature and behind it.
    std::string_view overlay[2];
    uint64_t oldOverlayAt = 0, newOverlayAt = 0;
};

// The section must be the resources' alone, since nothing else of it is written again.
bool ExeImage::findResourceSection(Layout& layout, LogBase& log) const {
    const uint32_t address = directoryAddress(kResources);
    const auto found = std::find_if(m_sections.begin(), m_sections.end(),
                                    [&](const Section& section) { return section.holds(address); });
    bool isAlone =
        found != m_sections.end() && found->address == address && !found->holds(field(m_ntAt + kEntryPointAt));
    for (unsigned int i = 0; isAlone && i < m_numDirectories; ++i)
        isAlone = i == kResources || i == kSignature || !found->holds(directoryAddress(i));
    if (!isAlone) return failWith(log, "The resources have no section of their own.");

    const auto isBefore = [&](const Section& other) {
        return other.rawEnd() <= found->rawOffset && other.address < address;
    };
    const auto isBehind = [&](const Section& other) {
        return (!other.rawOffset || other.rawOffset >= found->rawEnd()) && other.address > address;
    };
    if (!std::all_of(m_sections.begin(), found, isBefore) || !std::all_of(found + 1, m_sections.end(), isBehind))
        return failWith(log, "The sections are not in order.");
    layout.resources = found - m_sections.begin();
    return true;
}

// For resources that outgrow their room. False when there is none for one more header, behind which some programs have
// data.
bool ExeImage::appendSection(Layout& layout, uint32_t pageUnit, uint32_t fileUnit) const {
    uint64_t headersRoom = field(m_ntAt + kHeadersSizeAt), address = 0;
    for (const Section& section : m_sections) {
        if (section.rawOffset) headersRoom = std::min<uint64_t>(headersRoom, section.rawOffset);
        address = std::max(address, roundUp(section.end(), pageUnit));
    }
    const uint64_t offset = roundUp(layout.oldOverlayAt, fileUnit);
    if (m_headersEnd + kSectionHeaderSize > headersRoom || std::max(address, offset) > INT32_MAX) return false;
    const std::string_view room = file().substr(m_headersEnd, kSectionHeaderSize);
    if (room.find_first_not_of('\0') != room.npos) return false;

    layout.abandoned = &m_sections[layout.resources];
    layout.resources = m_sections.size();
    layout.sections.push_back({".rsrc", 0, static_cast<uint32_t>(address), 0, static_cast<uint32_t>(offset)});
    return true;
}

bool ExeImage::computeLayout(Layout& layout, LogBase& log) {
    constexpr uint32_t kLargestAlignment = 65536;
    const uint32_t pageUnit = field(m_ntAt + kSectionAlignmentAt), fileUnit = field(m_ntAt + kFileAlignmentAt);
    for (const uint32_t unit : {pageUnit, fileUnit})
        if (unit == 0 || unit & (unit - 1) || unit > kLargestAlignment) return failWith(log, "Invalid alignment.");
    if (!findResourceSection(layout, log) || !m_resources.computeSize(layout.resourcesSize, log)) return false;
    findOverlay(layout);

    layout.sections = m_sections;
    const bool isLast = layout.resources + 1 == m_sections.size();
    const bool onlyRelocationsFollow = layout.resources + 2 == m_sections.size() &&
                                       m_sections.back().name == ".reloc" &&
                                       m_sections.back().holds(directoryAddress(kRelocations));
    uint32_t size = layout.resourcesSize;
    if (!isLast && !onlyRelocationsFollow) {
        const Section& old = m_sections[layout.resources];
        const uint32_t room = (&old)[1].address - old.address;
        if (size > room || room > roundUp(old.rawSize, pageUnit)) {
            if (!appendSection(layout, pageUnit, fileUnit))
                return failWith(log, "The sections behind the resources can't be moved.");
        } else if (roundUp(size, pageUnit) < room) {
            size = room;  // Windows loads no program that has a gap between its sections
        }
    }
    Section* const resources = &layout.sections[layout.resources];
    Section* const last = &layout.sections.back();
    resources->virtualSize = size;
    if (onlyRelocationsFollow) last->address = roundUp(uint64_t{resources->address} + size, pageUnit);
    resources->rawSize = roundUp(resources->virtualSize, std::max(pageUnit, fileUnit));

    uint64_t end = resources->rawEnd();
    for (Section* next = resources + 1; next <= last; ++next) {
        if (!next->rawOffset) continue;
        end = roundUp(end, fileUnit);
        next->rawOffset = end;
        end += next->rawSize;
    }
    layout.newOverlayAt = end;
    layout.imageSize = roundUp(last->end(), pageUnit);
    const bool fits = std::max({end, layout.imageSize, uint64_t{resources->address} + resources->rawSize}) <= INT32_MAX;
    return fits || failWith(log, "The program would be too large.");
}

void ExeImage::findOverlay(Layout& layout) const {
    for (const Section& section : m_sections) layout.oldOverlayAt = std::max(layout.oldOverlayAt, section.rawEnd());
    const std::string_view all = file().substr(layout.oldOverlayAt);
    layout.overlay[0] = all;
    const uint64_t signatureAt = directoryAddress(kSignature);  // this one is a place in the file
    if (signatureAt < layout.oldOverlayAt || signatureAt > m_file.getSize()) return;
    const uint64_t start = signatureAt - layout.oldOverlayAt, size = field(directoryAt(kSignature) + sizeof(uint32_t));
    layout.overlay[0] = all.substr(0, start);
    layout.overlay[1] = all.substr(std::min<uint64_t>(start + size, all.size()));
}

std::string ExeImage::changedHeaders(const Layout& layout) const {
    std::string headers(file().substr(0, m_sectionTableAt + layout.sections.size() * kSectionHeaderSize));
    const auto set = [&](size_t at, uint64_t value) { storeLe32(&headers[at], static_cast<uint32_t>(value)); };
    for (size_t i = layout.resources; i < layout.sections.size(); ++i) {
        const Section& section = layout.sections[i];
        const size_t at = m_sectionTableAt + i * kSectionHeaderSize;
        set(at + kVirtualSizeAt, section.virtualSize);
        set(at + kAddressAt, section.address);
        set(at + kRawSizeAt, section.rawSize);
        set(at + kRawOffsetAt, section.rawOffset);
        if (i > layout.resources && m_sections[i].holds(directoryAddress(kRelocations)))
            set(directoryAt(kRelocations), directoryAddress(kRelocations) - m_sections[i].address + section.address);
    }
    if (layout.abandoned) {
        constexpr uint32_t kReadableData = 0x40000040;
        constexpr char kUnused[kNameSize] = ".unused";  // other tools look for the resources by their section's name
        memcpy(&headers[m_sectionTableAt + (layout.abandoned - m_sections.data()) * kSectionHeaderSize], kUnused,
               kNameSize);
        layout.sections.back().name.copy(&headers[m_headersEnd], kNameSize);
        set(m_headersEnd + kKindAt, kReadableData);
        storeLe16(&headers[m_ntAt + kNumSectionsAt], layout.sections.size());
    }
    set(directoryAt(kResources), layout.sections[layout.resources].address);
    set(directoryAt(kResources) + sizeof(uint32_t), layout.resourcesSize);
    if (m_numDirectories > kSignature) storeLe64(&headers[directoryAt(kSignature)], 0);
    if (const uint32_t symbolsAt = field(m_ntAt + kSymbolsAt); symbolsAt >= layout.oldOverlayAt)
        set(m_ntAt + kSymbolsAt, symbolsAt - layout.oldOverlayAt + layout.newOverlayAt);
    set(m_ntAt + kImageSizeAt, layout.imageSize);
    set(m_ntAt + kChecksumAt, 0);
    return headers;
}

// ---- Writing ----

bool ExeImage::writeExe(_zvOutput& output, LogBase& log) {
    Layout layout;
    if (!computeLayout(layout, log)) return failWith(log, "Failed to calculate load addrs");
    _zvIoParams params;
    uint64_t written = 0;
    const auto write = [&](std::string_view bytes) {
        written += bytes.size();
        return output.writeBytes(bytes.data(), static_cast<unsigned int>(bytes.size()), params, log);
    };
    const auto copyTo = [&](uint64_t end) { return write(file().substr(written, end - written)); };
    const auto fillTo = [&](uint64_t end, char filler) { return write(std::string(end - written, filler)); };

    const std::string headers = changedHeaders(layout);
    const std::pair<size_t, const char*> headerEnds[] = {{m_ntAt, "Failed to write DOS header"},
                                                         {m_ntAt + kFileHeaderAt, "Failed to write Signature"},
                                                         {m_ntAt + kOptionalAt, "Failed to write file header"},
                                                         {m_sectionTableAt, "Failed to write optional header"},
                                                         {headers.size(), "Failed to write section header"}};
    for (const auto& [end, failure] : headerEnds)
        if (!write(std::string_view(headers).substr(written, end - written))) return failWith(log, failure);

    const Section& resources = layout.sections[layout.resources];
    const Section* const old = layout.abandoned;
    if ((old && !(copyTo(old->rawOffset) && fillTo(old->rawEnd(), 0))) ||
        !copyTo(std::min<uint64_t>(resources.rawOffset, layout.oldOverlayAt)) || !fillTo(resources.rawOffset, 0) ||
        !m_resources.writeSection(output, resources.address, params, log))
        return failWith(log, "Failed to write section data");
    written += layout.resourcesSize;
    if (!fillTo(resources.rawEnd(), 'X')) return failWith(log, "Failed to write section data");

    for (size_t i = layout.resources + 1; i < m_sections.size(); ++i) {
        const Section& old = m_sections[i];
        if (!old.rawOffset ||
            (fillTo(layout.sections[i].rawOffset, 0) && write(file().substr(old.rawOffset, old.rawSize))))
            continue;
        log.LogError("Failed to write section data");
        log.LogData("section_name", std::string(old.name).c_str());
        return false;
    }
    return write(layout.overlay[0]) && write(layout.overlay[1]);
}

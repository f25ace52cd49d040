#pragma once

#include <memory>

#include "core/buffers/DataBuffer.h"
#include "windows/formats/ExeResource.h"

// A Windows program or library of 32 or 64 bits, held in memory, whose resources can be read and changed.
//
// All that lies before the resources is written as it was. Of what follows them only the relocations can move: with
// other sections there, resources that outgrow their room get a new section behind all others. A signature is dropped.
class ExeImage {
  public:
    // Null for what is no such program, or has no resources.
    static std::unique_ptr<ExeImage> loadExe(const char* path, LogBase& log);
    static std::unique_ptr<ExeImage> loadExe(const DataBuffer& bytes, LogBase& log);  // takes a copy

    bool replaceIcon(const char* icoPath, unsigned int groupIndex, LogBase& log) {
        return m_resources.replaceIconGroup(icoPath, groupIndex, log);
    }
    // The file is read by writeExe.
    void addNamedResource(const char* name, const char* filePath) { m_resources.addNamed(name, filePath); }
    void removeNamedResource(const char* name) { m_resources.removeNamed(name); }
    // The bytes last as long as the image.
    bool getNamedResource(const char* name, std::string_view& data) const {
        return m_resources.getNamedData(name, data);
    }

    // As often as wanted. After a failure the output may have had bytes.
    bool writeExe(_zvOutput& output, LogBase& log);

  private:
    struct Section {
        std::string_view name;
        uint32_t virtualSize, address, rawSize, rawOffset;
        bool holds(uint64_t at) const { return at >= address && at - address < (virtualSize ? virtualSize : rawSize); }
        uint64_t end() const { return uint64_t{address} + (virtualSize ? virtualSize : rawSize); }
        uint64_t rawEnd() const { return rawOffset ? uint64_t{rawOffset} + rawSize : 0; }
    };
    enum Directory { kResources = 2, kSignature = 4, kRelocations = 5 };
    struct Layout;

    ExeImage() = default;
    bool parse(LogBase& log);
    bool parseHeaders(LogBase& log);
    bool parseResources(LogBase& log);
    std::string_view file() const;
    uint32_t field(size_t at) const;
    size_t directoryAt(unsigned int index) const;
    uint32_t directoryAddress(unsigned int index) const;
    std::string_view bytesAt(uint32_t address, uint32_t size) const;

    bool findResourceSection(Layout& layout, LogBase& log) const;
    bool appendSection(Layout& layout, uint32_t pageUnit, uint32_t fileUnit) const;
    bool computeLayout(Layout& layout, LogBase& log);
    void findOverlay(Layout& layout) const;
    std::string changedHeaders(const Layout& layout) const;

    DataBuffer m_file;
    size_t m_ntAt = 0, m_directoriesAt = 0, m_sectionTableAt = 0, m_headersEnd = 0;
    unsigned int m_numDirectories = 0;
    std::vector<Section> m_sections;
    ExeResource m_resources;
};

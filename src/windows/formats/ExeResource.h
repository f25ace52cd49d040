#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class LogBase;
class _zvIoParams;
class _zvOutput;

// The resources of a Windows program: a tree of types, names and languages, of which this is one node. What was parsed
// points into the program's bytes, which must outlive it. The operations are those of the root; names are UTF-8.
class ExeResource {
  public:
    enum Type : uint16_t { kIcon = 3, kRawData = 10, kIconGroup = 14 };

    // Gives the bytes at an address of the loaded program, or fewer where the file lacks them.
    using Translate = std::function<std::string_view(uint32_t address, uint32_t size)>;
    // `section` begins with the top directory. Names and data may add up to `mostBytes`.
    bool parseRoot(std::string_view section, const Translate& translate, uint64_t mostBytes);

    // ---- Changes
    // Raw data that are read from the file when the section is written. An older one of that name stays, and is found.
    void addNamed(const char* name, const char* filePath);
    void removeNamed(const char* name);  // all raw data of exactly this name
    // Groups are numbered anew, from 201, and images that no group uses are dropped. After a failure nothing has
    // changed.
    bool replaceIconGroup(const char* icoPath, unsigned int index, LogBase& log);

    // Raw data of exactly this name, else any other resource.
    bool getNamedData(const char* name, std::string_view& data) const;

    // ---- Writing
    // Sorts the tree, gives everything its place and tells how many bytes that takes.
    bool computeSize(uint32_t& size, LogBase& log);
    // After computeSize, exactly so many bytes, for a section at that address.
    bool writeSection(_zvOutput& output, uint32_t address, _zvIoParams& params, LogBase& log) const;

  private:
    class Parser;

    static ExeResource directory(uint16_t id);
    static ExeResource inEnglish(uint16_t id, std::string_view data);
    template <typename Node, typename Visit>
    static void walk(Node& node, const Visit& visit);
    ExeResource* findType(Type type);
    const ExeResource* findNamed(const std::u16string& name) const;
    std::string_view data() const { return m_ownData ? std::string_view(*m_ownData) : m_parsedData; }
    void sort();
    void storeTable(char* tables) const;
    bool writeData(_zvOutput& output, _zvIoParams& params, LogBase& log) const;

    // In its parent it has a name or else a number.
    std::optional<std::u16string> m_name;
    uint16_t m_id = 0;

    bool m_isLeaf = false;
    std::vector<ExeResource> m_children;
    std::string_view m_otherFields;  // of its directory table or data entry, kept as they were

    // A leaf has one of these.
    std::string_view m_parsedData;
    std::optional<std::string> m_ownData;
    std::optional<std::string> m_filePath;

    // From the beginning of the section. The record is the directory table or the data entry.
    uint32_t m_recordAt = 0, m_nameAt = 0, m_dataAt = 0, m_dataSize = 0;
    uint32_t m_tablesSize = 0;  // of the root: all that comes before the data
};

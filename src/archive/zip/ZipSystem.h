#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "archive/zip/entries/ZipEntryBase.h"
#include "archive/zip/ZipSettings.h"
#include "core/base/RefCountedObject.h"

class WindowsTree;
class ZipArchive;

// One archive that is being read or built: its entries in order, the opened archives that they come from, and the
// settings. The ZIP object and its entry objects share it, and hold its lock for the whole of a call.
class ZipSystem : public RefCountedObject, public ZipSettings {
  public:
    ZipSystem();
    ~ZipSystem() override;

    // While one lives, entries are in use and events are raised: calls that would remove or change them fail.
    class Pass {
      public:
        explicit Pass(ZipSystem& system) : m_system(system) { ++m_system.m_numPasses; }
        ~Pass() { --m_system.m_numPasses; }

      private:
        ZipSystem& m_system;
    };
    bool mayChange(LogBase& log) const;

    // The entries that these answer stay until they are removed or replaced; hold a Pass to rule that out.
    unsigned int numZipEntries() const { return m_entries.size(); }
    ZipEntryBase* zipEntryAt(unsigned int index) const {
        return index < m_entries.size() ? m_entries[index].get() : nullptr;
    }
    // `index` says where to look first, and is told where the entry was found.
    ZipEntryBase* getZipEntry2(unsigned int id, unsigned int& index) const;
    // These answer an index, which is past the end when there is no such entry. Of names that differ in case only, the
    // exact one is found.
    unsigned int findByName(const char* name);
    // Whatever the case, and '\\' is like '/'.
    unsigned int findMatching(const char* pattern, unsigned int start) const;
    ZipEntryBase* firstFile() const;

    void insertZipEntry2(std::unique_ptr<ZipEntryBase> entry);
    void addArchive(std::unique_ptr<ZipArchive> archive);  // with its entries
    bool replaceEntry(unsigned int index, std::unique_ptr<ZipEntryBase> entry, LogBase& log);
    bool removeZipEntry2(unsigned int id, unsigned int index, LogBase& log);
    bool clearZipSystem(LogBase& log);
    void namesChanged();
    void nameChanged(const ZipEntryBase& entry, const std::string& former);

    // What Windows calls the file of a path in the archive (core/files/WindowsNames.h): the same whether all entries
    // are extracted or one, with their directories or flat.
    std::string windowsPathFor(const std::string& path, bool isDirectory, bool isFlat);

    void initializeEncryptionProp();  // as the first file has it
    bool hasArchive() const { return !m_archives.empty(); }
    const char* firstArchivePath() const;                         // "" without one
    std::vector<ZipArchive*> archivesOf(const char* path) const;  // those that are read from this file

  private:
    bool dropFromIndex(const ZipEntryBase& entry, const std::string& name);

    std::vector<std::unique_ptr<ZipArchive>> m_archives;
    std::vector<std::unique_ptr<ZipEntryBase>> m_entries;
    std::unordered_multimap<std::string, unsigned int> m_idOfName;  // of the first entries, in lower case
    std::unique_ptr<WindowsTree> m_tree, m_flatTree;
    int m_numPasses = 0;
};

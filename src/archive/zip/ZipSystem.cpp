/*
 * Keeps an archive's entries in order and finds them by id, name or pattern. The entries live in
 * m_entries, and those of an opened archive are built on a ZipArchive in m_archives. The name
 * index and the two Windows trees are filled when first needed, so a removal or a new name has to
 * be passed on to them. Replacing, removing and clearing first ask mayChange(), which refuses
 * while a Pass lives.
 */
#include "archive/zip/ZipSystem.h"

#include <algorithm>

#include "archive/zip/entries/ZipEntryMapped.h"
#include "core/files/FileSys.h"
#include "core/files/WindowsNames.h"
#include "core/log/LogBase.h"
#include "core/strings/names/FilePattern.h"

ZipSystem::ZipSystem() = default;
ZipSystem::~ZipSystem() = default;

bool ZipSystem::mayChange(LogBase& log) const {
    return m_numPasses == 0 || failWith(log, "Not possible from within an event: the archive's entries are in use.");
}

// ---- Finding ----

ZipEntryBase* ZipSystem::getZipEntry2(unsigned int id, unsigned int& index) const {
    const auto hasId = [id](const auto& entry) { return entry->getEntryId() == id; };
    const auto isAtIndex = [&] { return index < m_entries.size() && hasId(m_entries[index]); };
    // Callers that walk the entries or ask again for the same one are answered here without a
    // search.
    if (isAtIndex()) return zipEntryAt(index);
    // They are in order, until the numbers begin anew.
    const auto isBefore = [](const auto& entry, unsigned int wanted) { return entry->getEntryId() < wanted; };
    // The binary search relies on rising ids, so its result is checked and a linear search is the
    // fallback. With ids 5, 6, 7, 1, 2, a search for 1 ends at index 0, which holds 5; the linear
    // one then finds index 3.
    index = std::lower_bound(m_entries.begin(), m_entries.end(), id, isBefore) - m_entries.begin();
    if (!isAtIndex()) index = std::find_if(m_entries.begin(), m_entries.end(), hasId) - m_entries.begin();
    // Without a match the index equals the number of entries, and this answers null.
    return zipEntryAt(index);
}

// "docs//" becomes "docs". With slashes alone, npos + 1 is 0 and the whole name goes.
static std::string withoutEndSlashes(std::string name) { return name.erase(name.find_last_not_of('/') + 1); }

static std::string keyOf(const std::string& name) {
    StringBuffer key(withoutEndSlashes(name).c_str());
    key.toLowerCase();
    return key.getString();
}

unsigned int ZipSystem::findByName(const char* name) {
    // The size of the index is also the number of leading entries it covers: with 3 pairs and 5
    // entries, entries 3 and 4 are added. This holds only if new entries go to the end and a
    // removed one takes its pair along.
    for (size_t i = m_idOfName.size(); i < m_entries.size(); ++i)
        m_idOfName.emplace(keyOf(m_entries[i]->_get_FileNameUtf8()), m_entries[i]->getEntryId());
    const std::string wanted = withoutEndSlashes(name);
    // The number of entries means "not found", and being above every index it also suits std::min.
    unsigned int exact = numZipEntries(), similar = exact;
    for (auto [at, end] = m_idOfName.equal_range(keyOf(name)); at != end; ++at) {
        unsigned int index = 0;
        // The index stores ids because a removal shifts positions; the present position is looked
        // up here.
        const bool isExact = withoutEndSlashes(getZipEntry2(at->second, index)->_get_FileNameUtf8()) == wanted;
        unsigned int& first = isExact ? exact : similar;
        // Equal keys come in no useful order, so the lowest position wins among duplicates.
        first = std::min(first, index);
    }
    // With "README" at 0 and "readme" at 1, "readme" finds 1 and "ReadMe" finds 0, or nothing if
    // caseSensitive is set.
    const unsigned int found = caseSensitive || exact < numZipEntries() ? exact : similar;
    const bool mayBePath = kIsWindows && found == numZipEntries() && strchr(name, '\\');
    // The name is tried again with slashes. No backslash is left then, so this goes one level
    // deep.
    return mayBePath ? findByName(Zip::withSlashes(name).c_str()) : found;
}

// The start itself is tested too; to go on after a match, pass its index plus one.
unsigned int ZipSystem::findMatching(const char* pattern, unsigned int index) const {
    const std::string wanted = Zip::withSlashes(pattern);
    const auto matches = [&wanted](const ZipEntryBase& entry) {
        return matchesFilePattern(Zip::withSlashes(entry._get_FileNameUtf8()).c_str(), wanted.c_str(), false);
    };
    while (index < m_entries.size() && !matches(*m_entries[index])) ++index;
    return index;
}

ZipEntryBase* ZipSystem::firstFile() const {
    for (const auto& entry : m_entries)
        if (!entry->_get_IsDirectory()) return entry.get();
    return nullptr;
}

void ZipSystem::namesChanged() {
    // With no pairs left, the next findByName() indexes all entries anew.
    m_idOfName.clear();
    m_tree.reset();
    m_flatTree.reset();
}

// False when it isn't there yet.
bool ZipSystem::dropFromIndex(const ZipEntryBase& entry, const std::string& name) {
    // The trees were filled from the names of all entries, so one change makes them stale, even if
    // this entry isn't indexed yet.
    m_tree.reset();
    m_flatTree.reset();
    // Entries whose names differ only in case or end slashes share a key; the id picks the right
    // pair.
    auto [at, end] = m_idOfName.equal_range(keyOf(name));
    while (at != end && at->second != entry.getEntryId()) ++at;
    if (at == end) return false;
    m_idOfName.erase(at);
    return true;
}

void ZipSystem::nameChanged(const ZipEntryBase& entry, const std::string& former) {
    // An entry that isn't indexed yet must not be added here, as that would upset the count
    // findByName() starts from. It will be indexed later under its new name.
    if (dropFromIndex(entry, former)) m_idOfName.emplace(keyOf(entry._get_FileNameUtf8()), entry.getEntryId());
}

std::string ZipSystem::windowsPathFor(const std::string& path, bool isDirectory, bool isFlat) {
    std::unique_ptr<WindowsTree>& tree = isFlat ? m_flatTree : m_tree;
    const auto pathFor = [&](const std::string& within, bool isDir) {
        return tree->pathFor(within + (isDir ? "/" : ""));
    };
    if (!tree) {
        tree = std::make_unique<WindowsTree>();
        // All entries go through the tree in archive order before the first answer, so the result
        // doesn't depend on which entry is asked for first. A flat tree leaves directories out.
        for (const auto& entry : m_entries) {
            const bool isDir = entry->_get_IsDirectory();
            std::string within;
            if (!(isDir && isFlat) && entry->getPathWithin(isFlat, within)) pathFor(within, isDir);
        }
    }
    std::string local = path.empty() ? path : pathFor(path, isDirectory);
    // A directory was asked for with a slash at its end, which the caller doesn't want back.
    if (isDirectory && !local.empty()) local.pop_back();
    return local;
}

// ---- Changing ----

void ZipSystem::insertZipEntry2(std::unique_ptr<ZipEntryBase> entry) { m_entries.push_back(std::move(entry)); }

void ZipSystem::addArchive(std::unique_ptr<ZipArchive> archive) {
    // The entries get a reference to the archive before the pointer moves into m_archives. Only
    // the pointer moves, so the reference stays valid.
    for (const ZipEntryInfo& info : archive->entries())
        insertZipEntry2(std::make_unique<ZipEntryMapped>(*this, *archive, info));
    m_archives.push_back(std::move(archive));
}

bool ZipSystem::replaceEntry(unsigned int index, std::unique_ptr<ZipEntryBase> entry, LogBase& log) {
    if (!mayChange(log)) return false;
    // Copy first: the assignment below destroys the former entry.
    entry->copyFrom(*m_entries[index]);
    m_entries[index] = std::move(entry);
    return true;
}

bool ZipSystem::removeZipEntry2(unsigned int id, unsigned int index, LogBase& log) {
    if (!mayChange(log)) return false;
    // The given index is only a hint; this call corrects it, and the lines below need the
    // corrected one.
    if (!getZipEntry2(id, index)) return failWith(log, "The archive has no such entry.");
    // The index needs the entry's id and name, so this comes before the erase that destroys it.
    dropFromIndex(*m_entries[index], m_entries[index]->_get_FileNameUtf8());
    m_entries.erase(m_entries.begin() + index);
    return true;
}

bool ZipSystem::clearZipSystem(LogBase& log) {
    if (!mayChange(log)) return false;
    // Entries go before the archives they were built on.
    m_entries.clear();
    m_archives.clear();
    namesChanged();
    return true;
}

void ZipSystem::initializeEncryptionProp() {
    const ZipEntryBase* const first = firstFile();
    const ZipEntryInfo* const info = first ? first->info() : nullptr;
    encryption = info ? info->protection().kind : Zip::kNoEncryption;
    // Without AES the key length keeps its former value.
    if (info && info->isAes()) keyLength = info->keyBits;
}

const char* ZipSystem::firstArchivePath() const {
    return hasArchive() ? m_archives.front()->bytes().getFilenameUtf8() : "";
}

std::vector<ZipArchive*> ZipSystem::archivesOf(const char* path) const {
    std::vector<ZipArchive*> found;
    for (const auto& archive : m_archives)
        if (FileSys::isSameFile(archive->bytes().getFilenameUtf8(), path)) found.push_back(archive.get());
    return found;
}

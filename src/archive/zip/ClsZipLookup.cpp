/*
 * Finds entries by position, ID, name or pattern and lists the archive as XML. The lookups reduce
 * their question to an index, log the outcome and leave it to entryAt() to make the returned
 * object; a miss by name or pattern is an index without an entry. The listing first puts the names
 * into a tree of folders, split at slashes, and then prints that tree recursively into one UTF-8
 * string.
 */
#include <algorithm>
#include <map>

#include "archive/zip/ClsZip.h"

ClsZipEntry* ClsZip::FirstEntry() {
    Call call(*this, "FirstEntry");
    if (!m_system->zipEntryAt(0)) notFoundAt(m_log, "entry", 0);
    return call.entryAt(0);
}

ClsZipEntry* ClsZip::GetEntryByID(unsigned int id) {
    Call call(*this, "GetEntryByID");
    unsigned int index = 0;
    if (!m_system->getZipEntry2(id, index)) m_log.LogError("There is no entry with this ID.");
    return call.entryAt(index);
}

ClsZipEntry* ClsZip::GetEntryByIndex(int index) {
    Call call(*this, "GetEntryByIndex");
    if (const ZipEntryBase* const entry = m_system->zipEntryAt(index)) {
        m_log.LogDataLong("entryType", entry->kind());
        m_log.LogDataUint32("entryId", entry->getEntryId());
    } else {
        m_log.LogError("Index out of range");
        m_log.LogDataLong("index", index);
        m_log.LogDataUint32("numEntries", m_system->numZipEntries());
    }
    return call.entryAt(index);
}

ClsZipEntry* ClsZip::GetEntryByName(const XString& name) {
    Call call(*this, "GetEntryByName");
    m_log.LogDataX("entryToFind", name);
    m_log.LogDataLong("caseSensitive", m_system->caseSensitive);
    // An empty name becomes the number of entries, one past the last index: with 3 entries, index
    // 3 has no entry, so the lookup misses as it does for an unknown name.
    const unsigned int index = name.isEmpty() ? m_system->numZipEntries() : m_system->findByName(name.getUtf8());
    if (m_system->zipEntryAt(index))
        m_log.LogInfo("Found entry and returning ZipEntry object...");
    else
        m_log.LogError(name.isEmpty() ? "The name is empty." : "File not found in zip archive");
    return call.entryAt(index);
}

ClsZipEntry* ClsZip::FirstMatchingEntry(const XString& pattern) {
    Call call(*this, "FirstMatchingEntry");
    m_log.LogDataX("pattern", pattern);
    const unsigned int index =
        pattern.isEmpty() ? m_system->numZipEntries() : m_system->findMatching(pattern.getUtf8(), 0);
    if (const ZipEntryBase* const entry = m_system->zipEntryAt(index))
        m_log.LogData("match", entry->_get_FileNameUtf8().c_str());
    else
        m_log.LogError(pattern.isEmpty() ? "The name is empty." : "Matching file not found in zip archive.");
    return call.entryAt(index);
}

// ---- The listing ----

namespace {

// A node of the tree, with its subfolders by name and in order of first appearance, and its files.
// It mustn't be copied once it has subfolders, since the copy's m_dirsInOrder would point into the
// original's map.
class Folder {
  public:
    void add(std::string_view name, bool isDirectory);
    // `opening` is what stands between "<" and ">".
    void emit(const char* tag, const std::string& opening, int depth, std::string& xml);

  private:
    Folder* child(std::string_view name);

    std::map<std::string, Folder, std::less<>> m_dirs;
    // Pointers into m_dirs, which stay valid because a std::map doesn't move its nodes on
    // insertion.
    std::vector<std::pair<const std::string, Folder>*> m_dirsInOrder;
    std::vector<std::string> m_files;
};

Folder* Folder::child(std::string_view name) {
    const auto [at, isNew] = m_dirs.try_emplace(std::string(name));
    // A folder may come from a path and from an entry of its own; it is listed once, at its first
    // appearance.
    if (isNew) m_dirsInOrder.push_back(&*at);
    return &at->second;
}

// A slash between quotes parts nothing.
size_t findSlash(std::string_view name) {
    bool isQuoted = false;
    for (size_t i = 0; i < name.size(); ++i) {
        // In a"b/c"d/e the first slash is quoted, so the result is 7. An unclosed quote hides the
        // slashes behind it.
        isQuoted ^= name[i] == '"';
        if (name[i] == '/' && !isQuoted) return i;
    }
    return name.npos;
}

void Folder::add(std::string_view name, bool isDirectory) {
    constexpr int kDeepest = 256;  // below that the rest stays one name
    if (!name.empty() && name.back() == '/') name.remove_suffix(1);
    Folder* folder = this;
    // "a/b/c.txt" makes folder a, folder b in it and the file c.txt there. The depth limit also
    // bounds the recursion of emit().
    for (size_t depth = 0, slash; depth < kDeepest && (slash = findSlash(name)) != name.npos; ++depth) {
        folder = folder->child(name.substr(0, slash));
        name.remove_prefix(slash + 1);
    }
    if (isDirectory)
        folder->child(name);
    else
        folder->m_files.emplace_back(name);
}

std::string escaped(std::string_view name) {
    std::string text;
    for (size_t n; !name.empty(); name.remove_prefix(n)) {
        const unsigned char first = name[0];
        n = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : first >= 0xC0 ? 2 : 1;
        // Control characters and broken sequences become U+FFFD, and only one byte is consumed, so
        // a valid character behind a broken one survives. A name that ends in the bytes E2 82
        // gives two U+FFFD for them.
        if (first < ' ' || (first >= 0x80 && (n > name.size() || n == 1 || name.substr(0, n).find('\0') != name.npos ||
                                              !Zip::isUtf8(name.substr(0, n))))) {
            text += "\xEF\xBF\xBD";
            n = 1;
        } else {
            text += first == '&'   ? "&amp;"
                    : first == '<' ? "&lt;"
                    : first == '>' ? "&gt;"
                    : first == '"' ? "&quot;"
                                   : name.substr(0, n);
        }
    }
    return text;
}

void Folder::emit(const char* tag, const std::string& opening, int depth, std::string& xml) {
    const std::string indent(4 * depth, ' ');
    const bool isEmpty = m_dirs.empty() && m_files.empty();
    xml += indent + "<" + opening + (isEmpty ? "/>\r\n" : ">\r\n");
    if (isEmpty) return;
    // Folders come first in archive order, then files sorted by their bytes: b/x, a/y, z and c
    // print as b, a, c, z.
    for (auto* dir : m_dirsInOrder) dir->second.emit("dir", "dir name=\"" + escaped(dir->first) + '"', depth + 1, xml);
    std::sort(m_files.begin(), m_files.end());
    for (const std::string& file : m_files) xml += indent + "    <file>" + escaped(file) + "</file>\r\n";
    xml += indent + "</" + tag + ">\r\n";
}

}  // namespace

bool ClsZip::GetDirectoryAsXML(XString& out) {
    Call call(*this, "GetDirectoryAsXML");
    Folder root;
    for (unsigned int i = 0; const ZipEntryBase* entry = m_system->zipEntryAt(i); ++i)
        root.add(entry->_get_FileNameUtf8(), entry->_get_IsDirectory());
    std::string xml = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n";
    // An archive without entries gives a single self-closing zip_contents element.
    root.emit("zip_contents", "zip_contents", 0, xml);
    return call.ends(out.setFromUtf8(xml.c_str()));
}

#include "windows/formats/ExeResource.h"

#include <algorithm>
#include <set>

#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvOutput.h"
#include "core/strings/XString.h"
#include "crypto/ByteOrder.h"
#include "windows/formats/IconFile.h"

// A directory table: 12 bytes that mean nothing to us, the counts of its named and its numbered entries, the entries.
static constexpr size_t kTableSize = 16, kNumNamedAt = 12, kNumIdsAt = 14;
// An entry: its number or where its name is, and where its table or its data entry is.
static constexpr size_t kEntrySize = 8, kTargetAt = 4;
static constexpr uint32_t kNameOrTable = 0x80000000;
// A data entry: address, size, and 8 bytes that mean nothing to us.
static constexpr size_t kDataEntrySize = 16, kDataSizeAt = 4, kDataOtherAt = 8;
static constexpr size_t kDataAlignment = 8, kMostOfWord = 0xFFFF;

static std::u16string toUnits(const char* utf8) {
    const XString text(utf8);
    return {reinterpret_cast<const char16_t*>(text.getUtf16i_xe()), text.getSizeUtf16() / sizeof(char16_t)};
}

// A node before its children. No tree is deeper than three levels.
template <typename Node, typename Visit>
void ExeResource::walk(Node& node, const Visit& visit) {
    visit(node);
    for (Node& child : node.m_children) walk(child, visit);
}

// ---- Parsing ----

// Entries may point to their own table, or many to one name or block: so levels, nodes and bytes are counted.
class ExeResource::Parser {
  public:
    Parser(std::string_view section, const Translate& translate, uint64_t mostBytes)
        : m_section(section), m_translate(translate), m_bytesLeft(mostBytes) {}

    bool readTable(uint64_t at, int level, ExeResource& node) {
        if (level > kMostLevels || !has(at, kTableSize)) return false;
        const size_t count = loadLe16(&m_section[at + kNumNamedAt]) + loadLe16(&m_section[at + kNumIdsAt]);
        if (!has(at + kTableSize, count * kEntrySize) || !spend(m_nodesLeft, count)) return false;
        node.m_otherFields = m_section.substr(at, kNumNamedAt);
        node.m_children.resize(count);
        for (size_t i = 0; i < count; ++i)
            if (!readEntry(&m_section[at + kTableSize + i * kEntrySize], level, node.m_children[i])) return false;
        return true;
    }

  private:
    static constexpr int kMostLevels = 3;

    bool has(uint64_t at, uint64_t n) const { return at + n <= m_section.size(); }
    static bool spend(uint64_t& left, uint64_t n) {
        if (n > left) return false;
        left -= n;
        return true;
    }

    bool readEntry(const char* entry, int level, ExeResource& node) {
        const uint32_t name = loadLe32(entry), target = loadLe32(entry + kTargetAt);
        if (!(name & kNameOrTable)) {
            node.m_id = static_cast<uint16_t>(name);
        } else if (!readName(name & ~kNameOrTable, node.m_name.emplace())) {
            return false;
        }
        return target & kNameOrTable ? readTable(target & ~kNameOrTable, level + 1, node) : readLeaf(target, node);
    }

    bool readName(uint64_t at, std::u16string& name) {
        if (!has(at, 2)) return false;
        const size_t length = loadLe16(&m_section[at]);
        if (!has(at + 2, 2 * length) || !spend(m_bytesLeft, 2 * length)) return false;
        for (size_t i = 1; i <= length; ++i) name += loadLe16(&m_section[at + 2 * i]);
        return true;
    }

    bool readLeaf(uint64_t at, ExeResource& node) {
        if (!has(at, kDataEntrySize)) return false;
        const uint32_t size = loadLe32(&m_section[at + kDataSizeAt]);
        node.m_isLeaf = true;
        node.m_otherFields = m_section.substr(at + kDataOtherAt, kDataEntrySize - kDataOtherAt);
        node.m_parsedData = m_translate(loadLe32(&m_section[at]), size);
        return node.m_parsedData.size() == size && spend(m_bytesLeft, size);
    }

    const std::string_view m_section;
    const Translate& m_translate;
    uint64_t m_bytesLeft;
    uint64_t m_nodesLeft = 100000;
};

bool ExeResource::parseRoot(std::string_view section, const Translate& translate, uint64_t mostBytes) {
    return Parser(section, translate, mostBytes).readTable(0, 1, *this);
}

// ---- Named resources ----

ExeResource ExeResource::directory(uint16_t id) {
    ExeResource node;
    node.m_id = id;
    return node;
}

ExeResource* ExeResource::findType(Type type) {
    for (ExeResource& child : m_children)
        if (!child.m_name && child.m_id == type && !child.m_isLeaf) return &child;
    return nullptr;
}

void ExeResource::addNamed(const char* name, const char* filePath) {
    constexpr uint16_t kLanguage = 1;
    ExeResource* type = findType(kRawData);
    if (!type) type = &m_children.emplace_back(directory(kRawData));
    ExeResource& named = type->m_children.emplace_back();
    named.m_name = toUnits(name);
    ExeResource& leaf = named.m_children.emplace_back(directory(kLanguage));
    leaf.m_isLeaf = true;
    leaf.m_filePath = filePath;
}

template <typename Predicate>
static void eraseIf(std::vector<ExeResource>& nodes, const Predicate& goes) {
    nodes.erase(std::remove_if(nodes.begin(), nodes.end(), goes), nodes.end());
}

void ExeResource::removeNamed(const char* name) {
    const std::u16string units = toUnits(name);
    if (ExeResource* type = findType(kRawData))
        eraseIf(type->m_children, [&](const ExeResource& node) { return node.m_name == units; });
}

// The first leaf below a node of that name.
const ExeResource* ExeResource::findNamed(const std::u16string& name) const {
    for (const ExeResource& child : m_children) {
        if (child.m_name != name || child.m_children.empty()) continue;
        const ExeResource* first = &child;
        while (!first->m_children.empty()) first = &first->m_children.front();
        if (first->m_isLeaf) return first;
    }
    for (const ExeResource& child : m_children) {
        if (const ExeResource* found = child.m_name ? nullptr : child.findNamed(name)) return found;
    }
    return nullptr;
}

bool ExeResource::getNamedData(const char* name, std::string_view& data) const {
    const std::u16string units = toUnits(name);
    const ExeResource* const rawData = const_cast<ExeResource*>(this)->findType(kRawData);
    const ExeResource* found = rawData ? rawData->findNamed(units) : nullptr;
    if (!found) found = findNamed(units);
    data = found ? found->data() : std::string_view();
    return found != nullptr;
}

// ---- Icons ----

ExeResource ExeResource::inEnglish(uint16_t id, std::string_view data) {
    constexpr uint16_t kUsEnglish = 1033;
    ExeResource node = directory(id);
    ExeResource& leaf = node.m_children.emplace_back(directory(kUsEnglish));
    leaf.m_isLeaf = true;
    leaf.m_ownData = data;
    return node;
}

bool ExeResource::replaceIconGroup(const char* icoPath, unsigned int index, LogBase& log) {
    constexpr size_t kFirstGroupId = 201;
    const auto forEachOf = [this](Type id, bool named, const auto& use) {
        const ExeResource* const type = findType(id);
        for (size_t i = 0; type && i < type->m_children.size(); ++i) {
            const ExeResource& node = type->m_children[i];
            if (node.m_name.has_value() == named && !node.m_children.empty()) use(node.m_id, node.m_children[0].data());
        }
    };
    std::vector<IconGroupInExe> groups;
    for (const bool named : {false, true})
        forEachOf(kIconGroup, named, [&](uint16_t, std::string_view bytes) { groups.emplace_back(bytes); });
    if (index >= groups.size()) {
        log.LogError("Failed to find icon group");
        log.LogDataUint32("index", index);
        return false;
    }
    IconFile file;
    if (!file.loadFile(icoPath, log)) return failWith(log, "Failed to load icon file");
    groups[index] = file.buildIconGroup();

    std::set<uint16_t> used;
    for (const IconGroupInExe& group : groups) {
        for (unsigned int i = 0; &group != &groups[index] && i < group.numIcons(); ++i) used.insert(group.iconId(i));
    }
    if (used.size() + file.numImages() > kMostOfWord || kFirstGroupId + groups.size() > kMostOfWord)
        return failWith(log, "Too many icons.");

    ExeResource newIcons = directory(kIcon), newGroups = directory(kIconGroup);
    forEachOf(kIcon, false, [&](uint16_t id, std::string_view bytes) {
        if (used.count(id)) newIcons.m_children.push_back(inEnglish(id, bytes));
    });
    uint16_t id = 0;
    for (unsigned int i = 0; i < file.numImages(); ++i) {
        while (used.count(++id)) continue;
        groups[index].setIconId(i, id);
        newIcons.m_children.push_back(inEnglish(id, file.image(i)));
    }
    for (size_t i = 0; i < groups.size(); ++i)
        newGroups.m_children.push_back(inEnglish(kFirstGroupId + i, groups[i].bytes()));

    eraseIf(m_children, [](const ExeResource& type) { return type.m_id == kIcon || type.m_id == kIconGroup; });
    m_children.push_back(std::move(newIcons));
    m_children.push_back(std::move(newGroups));
    return true;
}

// ---- Writing ----

// Windows searches the lists by halves, and compares the units of names as they stand.
void ExeResource::sort() {
    std::stable_sort(m_children.begin(), m_children.end(), [](const ExeResource& a, const ExeResource& b) {
        if (a.m_name && b.m_name) return *a.m_name < *b.m_name;
        return a.m_name || (!b.m_name && a.m_id < b.m_id);
    });
}

static uint64_t paddingBehind(uint64_t offset) {
    const uint64_t beyond = offset % kDataAlignment;
    return beyond ? kDataAlignment - beyond : 0;
}

bool ExeResource::computeSize(uint32_t& size, LogBase& log) {
    constexpr uint64_t kLargest = 0x70000000;  // no program is loaded that needs 2 GB
    uint64_t end = 0;
    bool fits = true, haveFiles = true;
    const auto take = [&end](uint64_t n) {  // the place of what has so many bytes
        const auto place = static_cast<uint32_t>(end);
        end += n;
        return place;
    };
    walk(*this, [&](ExeResource& node) {
        node.sort();
        if (!node.m_isLeaf) node.m_recordAt = take(kTableSize + node.m_children.size() * kEntrySize);
        if (node.m_children.size() > kMostOfWord || (node.m_name && node.m_name->size() > kMostOfWord)) fits = false;
    });
    walk(*this, [&](ExeResource& node) {
        if (node.m_isLeaf) node.m_recordAt = take(kDataEntrySize);
    });
    walk(*this, [&](ExeResource& node) {
        if (node.m_name) node.m_nameAt = take(2 + 2 * node.m_name->size());
    });
    take(paddingBehind(end));
    m_tablesSize = static_cast<uint32_t>(end);
    walk(*this, [&](ExeResource& node) {
        bool isKnown = true;
        const uint64_t n =
            node.m_filePath ? FileSys::fileSizeUtf8_64(node.m_filePath->c_str(), &log, isKnown) : node.data().size();
        if (!isKnown) haveFiles = false;
        node.m_dataSize = static_cast<uint32_t>(n);
        node.m_dataAt = take(n + paddingBehind(n));
    });
    size = static_cast<uint32_t>(end);
    return haveFiles && ((fits && end <= kLargest) || failWith(log, "The resources are too large."));
}

void ExeResource::storeTable(char* tables) const {
    char* const table = tables + m_recordAt;
    m_otherFields.copy(table, m_otherFields.size());
    const auto isNamed = [](const ExeResource& child) { return child.m_name.has_value(); };
    const size_t numNamed = std::count_if(m_children.begin(), m_children.end(), isNamed);
    storeLe16(table + kNumNamedAt, numNamed);
    storeLe16(table + kNumIdsAt, m_children.size() - numNamed);
    char* entry = table + kTableSize;
    for (const ExeResource& child : m_children) {
        storeLe32(entry, child.m_name ? child.m_nameAt | kNameOrTable : child.m_id);
        storeLe32(entry + kTargetAt, child.m_recordAt | (child.m_isLeaf ? 0 : kNameOrTable));
        entry += kEntrySize;
    }
}

bool ExeResource::writeData(_zvOutput& output, _zvIoParams& params, LogBase& log) const {
    static constexpr char kZeros[kDataAlignment] = {};
    if (m_filePath) {
        _zvFileDataSource file;
        if (!file.openDataSourceFileUtf8(m_filePath->c_str(), log)) return false;
        if (!file.copyNToOutput(output, m_dataSize, params, 0, log)) return false;
        if (file.getFileSize64(&log) != m_dataSize) return failWith(log, "The resource's file has changed.");
    } else if (!output.writeBytes(data().data(), m_dataSize, params, log)) {
        return false;
    }
    return output.writeBytes(kZeros, paddingBehind(m_dataSize), params, log);
}

bool ExeResource::writeSection(_zvOutput& output, uint32_t address, _zvIoParams& params, LogBase& log) const {
    std::string tables(m_tablesSize, 0);
    walk(*this, [&](const ExeResource& node) {
        if (node.m_name) {
            char* at = &tables[node.m_nameAt];
            storeLe16(at, node.m_name->size());
            for (const char16_t unit : *node.m_name) storeLe16(at += 2, unit);
        }
        if (!node.m_isLeaf) return node.storeTable(tables.data());
        char* const entry = &tables[node.m_recordAt];
        storeLe32(entry, address + node.m_dataAt);
        storeLe32(entry + kDataSizeAt, node.m_dataSize);
        node.m_otherFields.copy(entry + kDataOtherAt, node.m_otherFields.size());
    });
    bool ok = output.writeBytes(tables.data(), m_tablesSize, params, log);
    walk(*this, [&](const ExeResource& node) { ok = ok && (!node.m_isLeaf || node.writeData(output, params, log)); });
    return ok;
}

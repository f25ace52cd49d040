#include "pki/crypt/Itida.h"

#include <vector>

#include "core/base/ClsRef.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"
#include "json/_zvJsonDoc.h"

static void toUtf8(const DataBuffer& in, DataBuffer& out, LogBase& log) {
    const int codePage = in.detectObviousCodePage();
    if (codePage <= 0 || codePage == kUtf8) return out.copy(in);
    log.LogInfo("Converting to utf-8...");
    log.LogDataLong("fromCodePage", codePage);
    LogNull silent;
    EncodingConvert().EncConvert(codePage, kUtf8, in.getData2(), in.getSize(), out, silent);
}

static bool appendName(const _zvJsonDoc& doc, const _zvJsonValue& name, StringBuffer& out) {
    XString text;
    return doc.appendText(name, text.getUtf8Sb_rw()) && text.toUpperCase() && out.append3("\"", text.getUtf8(), "\"");
}

static bool appendValue(const _zvJsonDoc& doc, const _zvJsonValue& value, StringBuffer& out) {
    StringBuffer text;
    if (!doc.appendText(value, text)) return false;
    text.replaceAllOccurances("\"", "\\\"");
    return out.append3("\"", text.getString(), "\"");
}

static bool serialize(const _zvJsonDoc& doc, const _zvJsonNode* object, StringBuffer& out) {
    constexpr size_t kMaxDepth = 10000;
    struct Level {
        const _zvJsonNode* node;        // null when it is empty
        const _zvJsonValue* arrayName;  // stands before each element; null in an object and in a nameless array
        unsigned int next;
    };
    std::vector<Level> path{{object, nullptr, 0}};
    while (!path.empty()) {
        Level& level = path.back();
        if (!level.node || level.next == level.node->m_count) {
            path.pop_back();
            continue;
        }
        const unsigned int index = level.next++;
        const _zvJsonValue* ownName = level.node->isObject() ? &level.node->nameAt(index) : nullptr;
        const _zvJsonValue* name = ownName ? ownName : level.arrayName;
        if (name && !appendName(doc, *name, out)) return false;

        const _zvJsonValue& value = level.node->valueAt(index);
        if (value.isContainer()) {
            if (path.size() == kMaxDepth) return false;
            path.push_back({value.node(), ownName && doc.storedText(*ownName).n ? ownName : nullptr, 0});
        } else if (!appendValue(doc, value, out)) {
            return false;
        }
    }
    return true;
}

bool canonicalizeItida(const DataBuffer& json, StringBuffer& out, LogBase& log) {
    DataBuffer utf8;
    toUtf8(json, utf8, log);
    const ClsRef<_zvJsonDoc> doc(_zvJsonDoc::createNewObject());
    if (!doc || doc->parse(utf8, true, doc->root(), {}) != _zvJsonDoc::kParsed)
        return failWith(log, "Failed to load ITIDA JSON (1)");

    const _zvJsonValue* documents = doc->findDecoded(doc->root(), "documents");
    if (!documents || !log.hasOption("ItidaCanonFirstDoc")) return serialize(*doc, doc->root(), out);
    const _zvJsonNode* list = documents->kind() == _zvJsonValue::kArray ? documents->node() : nullptr;
    if (!list || list->m_count == 0 || list->valueAt(0).kind() != _zvJsonValue::kObject)
        return failWith(log, "Failed to load ITIDA JSON (2)");
    return serialize(*doc, list->valueAt(0).node(), out);
}

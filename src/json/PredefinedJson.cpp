#include "json/PredefinedJson.h"

#include "core/base/CritSecExitor.h"
#include "core/containers/_zvHashMap.h"
#include "core/strings/StringBuffer.h"

namespace {

struct Templates {
    ZelvaneCritSec m_lock;
    _zvHashMap* m_texts = nullptr;
    bool m_finalized = false;
};

// Lives until the process ends, so that a late caller still finds the lock.
Templates& templates() {
    static auto* all = new Templates;
    return *all;
}

}  // namespace

bool PredefinedJson::getPredefinedJson(const char* name, StringBuffer& out) {
    Templates& all = templates();
    CritSecExitor lock(&all.m_lock);
    out.clear();
    return all.m_texts && all.m_texts->hashLookupString(name, out);
}

bool PredefinedJson::addPredefinedJson(const char* name, const StringBuffer& text) {
    Templates& all = templates();
    CritSecExitor lock(&all.m_lock);
    if (all.m_finalized) return false;
    if (!all.m_texts) all.m_texts = _zvHashMap::createNewObject(0);
    return all.m_texts && all.m_texts->hashInsertString(name, text.getString());
}

void PredefinedJson::cleanupMemory() {
    Templates& all = templates();
    CritSecExitor lock(&all.m_lock);
    // Before the first use there is nothing to clean up, and the table can still be created.
    if (!all.m_texts) return;
    all.m_finalized = true;
    ZelvaneObject::deleteObject(all.m_texts);
    all.m_texts = nullptr;
}

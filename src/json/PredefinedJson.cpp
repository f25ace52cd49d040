#include "json/PredefinedJson.h"

#include "core/base/Lasting.h"
#include "core/base/ProcessLock.h"
#include "core/containers/_zvHashMap.h"
#include "core/strings/StringBuffer.h"

namespace {

struct Templates {
    ProcessLock m_lock;
    _zvHashMap* m_texts = nullptr;
    bool m_finalized = false;

    // Created on first use; null after the clean-up.
    _zvHashMap* texts() {
        if (!m_texts && !m_finalized) m_texts = _zvHashMap::createNewObject(0);
        return m_texts;
    }
};

}  // namespace

bool PredefinedJson::getPredefinedJson(const char* name, StringBuffer& out) {
    Templates& all = lasting<Templates>();
    const std::lock_guard<std::mutex> lock(all.m_lock);
    out.clear();
    return all.texts() && all.texts()->hashLookupString(name, out);
}

bool PredefinedJson::addPredefinedJson(const char* name, const StringBuffer& text) {
    Templates& all = lasting<Templates>();
    const std::lock_guard<std::mutex> lock(all.m_lock);
    return all.texts() && all.texts()->hashInsertString(name, text.getString());
}

void PredefinedJson::cleanupMemory() {
    Templates& all = lasting<Templates>();
    const std::lock_guard<std::mutex> lock(all.m_lock);
    // Before the first use there is nothing to clean up, and the table can still be created.
    if (!all.m_texts) return;
    all.m_finalized = true;
    ZelvaneObject::deleteObject(all.m_texts);
    all.m_texts = nullptr;
}

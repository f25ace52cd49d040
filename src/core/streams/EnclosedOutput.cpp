#include "core/streams/EnclosedOutput.h"

#include <cstring>
#include <new>

#include "core/buffers/DataBuffer.h"
#include "core/files/_zvFilePath.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvIoParams.h"

bool isSingleEntryName(const char* name) {
    if (!*name || strcmp(name, ".") == 0 || strcmp(name, "..") == 0) return false;
    for (; *name; ++name)
        if (_zvFilePath::isSeparator(*name) || static_cast<unsigned char>(*name) < ' ' || *name == '\x7F') return false;
    return true;
}

EnclosedOutput::~EnclosedOutput() {
    LogNull quiet;
    close(false, quiet);
}

_zvOutput* EnclosedOutput::create(LogBase& log) {
    close(false, log);
    ZelvaneHandle handle;
    if (!m_dir.createDraft(m_name.getString(), m_draft, handle, log)) {
        m_refused = m_dir.refused();
        return nullptr;
    }
    m_file = new (std::nothrow) OutputFile(m_draft.getString(), handle);
    if (!m_file) {
        handle.closeHandle();
        m_dir.discard(m_draft.getString(), log);
    }
    return m_file;
}

_zvOutput* EnclosedOutput::createForDownload(LogBase& log) {
    if (!m_dir.isReadOnly(m_name.getString(), log)) return create(log);
    log.LogError("The old file is read-only.");
    log.LogDataSb("name", m_name);
    return nullptr;
}

bool EnclosedOutput::writeAll(const DataBuffer& content, LogBase& log) {
    _zvIoParams params;
    _zvOutput* const file = create(log);
    return file && close(content.empty() || file->writeDb(content, params, log), log);
}

bool EnclosedOutput::close(bool complete, LogBase& log) {
    if (!m_file) return false;
    const bool isWritten = m_file->closeHandle(nullptr) ||
                           m_dir.fail("Failed to write the last bytes of the file.", m_name.getString(), log);
    const bool ok =
        isWritten && complete && !m_file->m_failed && m_dir.replace(m_draft.getString(), m_name.getString(), log);
    delete m_file;
    m_file = nullptr;
    if (!ok) m_dir.discard(m_draft.getString(), log);
    return ok;
}

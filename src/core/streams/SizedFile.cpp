/*
 * Settles a file's size before its content is used, and falls back to memory when the reported
 * size is zero.
 */
#include "core/streams/SizedFile.h"

bool SizedFile::measure(_zvFileDataSource& file, LogBase& log) {
    m_size = file.getFileSize64(&log);
    if (m_size != 0) {
        m_source = &file;
        return m_size > 0;
    }
    if (!file.readRest(m_content, log)) return false;
    m_size = m_content.getSize();
    m_memory.initializeMemSource(reinterpret_cast<const char*>(m_content.getData2()), m_content.getSize());
    return true;
}

bool SizedFile::takeContent(DataBuffer& out) {
    // An empty file answers false too, although it was read.
    if (m_source != &m_memory || m_size == 0) return false;
    out.takeData(m_content);
    return true;
}

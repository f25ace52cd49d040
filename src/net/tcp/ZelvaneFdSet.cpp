#include "net/tcp/ZelvaneFdSet.h"

#include <algorithm>
#include <new>

#include "core/log/LogBase.h"
#include "net/tcp/SlicedWait.h"

void ZelvaneFdSet::fd_Zero() {
    m_count = 0;
    m_highest = kNoNetHandle;
}

const NetWaitEntry* ZelvaneFdSet::find(NetHandle socket) const {
    if (socket > m_highest) return nullptr;
    const NetWaitEntry* const begin = m_entries;
    const NetWaitEntry* const end = begin + m_count;
    const auto* found = std::find_if(begin, end, [&](const NetWaitEntry& entry) { return entry.handle == socket; });
    return found == end ? nullptr : found;
}

bool ZelvaneFdSet::grow() {
    const unsigned int capacity = std::max(16u, 2 * m_capacity);
    auto* entries = new (std::nothrow) NetWaitEntry[capacity];
    if (!entries) return false;
    std::copy_n(m_entries, m_count, entries);
    delete[] m_entries;
    m_entries = entries;
    m_capacity = capacity;
    return true;
}

bool ZelvaneFdSet::fd_Set(NetHandle socket, int objectId) {
    if (socket == kNoNetHandle) return false;
    if (find(socket)) return true;
    if (m_count == m_capacity && !grow()) return false;
    m_entries[m_count++] = {socket, objectId, false};
    m_highest = std::max(m_highest, socket);
    return true;
}

bool ZelvaneFdSet::isSet(NetHandle socket) const {
    const NetWaitEntry* entry = find(socket);
    return entry && entry->ready;
}

void ZelvaneFdSet::keepReady() {
    const auto* end = std::remove_if(m_entries, m_entries + m_count, [](const NetWaitEntry& e) { return !e.ready; });
    m_count = static_cast<unsigned int>(end - m_entries);
}

bool ZelvaneFdSet::fdSetSelect(unsigned int timeoutMs, bool forRead, LogBase& log, int& count,
                               ProgressMonitor* monitor) {
    count = -1;
    if (m_count == 0) return failWith(log, "No sockets exists for fdSetSelect.");
    const NetSystem::Readiness what = forRead ? NetSystem::kReadable : NetSystem::kWritable;
    for (SlicedWait wait(timeoutMs, monitor);;) {
        if (NetSystem::wait(m_entries, m_count, what, wait.nextSliceMs(), count)) {
            log.LogError("socket poll failed.");
            count = -1;
            return false;
        }
        if (count > 0 || wait.isOver()) break;
        if (log.m_abortCurrent || (monitor && monitor->abortCheck(log))) {
            log.LogError("socket set select aborted by application callback");
            break;
        }
    }
    keepReady();
    return true;
}

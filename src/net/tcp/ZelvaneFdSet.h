#pragma once

#include "net/system/NetSystem.h"

class ProgressMonitor;

// Any number of sockets that are waited on together, each with the id of the object that it belongs to. It belongs to
// one thread, which keeps the sockets open meanwhile.
class ZelvaneFdSet {
  public:
    ZelvaneFdSet() = default;
    ~ZelvaneFdSet() { delete[] m_entries; }
    ZelvaneFdSet(const ZelvaneFdSet&) = delete;
    ZelvaneFdSet& operator=(const ZelvaneFdSet&) = delete;

    void fd_Zero();
    // A socket that is there already keeps its place and its id.
    bool fd_Set(NetHandle socket, int objectId);
    unsigned int getFdCount() const { return m_count; }
    // Whether the last wait found it ready.
    bool isSet(NetHandle socket) const;
    // Both -1 beyond the end.
    NetHandle getNthSocket(unsigned int i) const { return i < m_count ? m_entries[i].handle : kNoNetHandle; }
    int getNthObjectId(unsigned int i) const { return i < m_count ? m_entries[i].tag : -1; }

    // Waits until a socket is ready; a time-out of 0 only looks. Afterwards the set holds just the ready ones, in their
    // order. A time-out and an abort are true with a count of 0; failure is false with -1. The monitor may be null.
    bool fdSetSelect(unsigned int timeoutMs, bool forRead, LogBase& log, int& count, ProgressMonitor* monitor);

  private:
    const NetWaitEntry* find(NetHandle socket) const;
    bool grow();
    void keepReady();

    NetWaitEntry* m_entries = nullptr;
    unsigned int m_capacity = 0;
    unsigned int m_count = 0;
    NetHandle m_highest = kNoNetHandle;  // spares the search for sockets that come in rising order
};

#include "zelvane/ZvSettings.h"

#include "core/buffers/DataBuffer.h"
#include "core/platform/LibraryHold.h"
#include "core/text/EncodingConvert.h"
#include "core/threads/_zvThreadPool.h"
#include "crypto/random/ZelvaneRand.h"
#include "json/PredefinedJson.h"
#include "net/dns/DnsCache.h"
#include "net/dns/HostnameResolve.h"
#include "objects/files/ClsCache.h"
#include "pki/store/TrustedRoots.h"
#include "publickey/ec/EcCurve.h"
#include "xml/tree/TreeInfo.h"

void ZvSettings::initializeMultithreaded() {
    getAnsiCodePage();  // reads LANG
    constexpr unsigned int kEnoughToSeed = 10;
    DataBuffer discarded;
    ZelvaneRand::randomBytes(kEnoughToSeed, discarded);
}

// Whatever keeps something for the life of the process has its line here. The order matters: what stands further down
// serves what stands above.
void ZvSettings::cleanupMemory() {
    // A task that doesn't stop may still use everything else.
    if (_zvThreadPool::finalizeThreadPool(true)) {
        ClsCache::cleanupMemory();
        DnsCache::cleanupMemory();
        TrustedRoots::cleanupMemory();
        SysTrustedRoots::cleanupMemory();
        PredefinedJson::cleanupMemory();
        TreeInfo::cleanupMemory();
        EncodingConvert::cleanupMemory();
        EcCurve::cleanupMemory();
        ZelvaneRand::cleanupMemory();
        if (!HostnameResolve::isThreadLeft()) LibraryHold::release();
    }
    m_calledCleanupMemory = true;
}

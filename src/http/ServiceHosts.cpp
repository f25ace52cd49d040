#include "http/ServiceHosts.h"

#include <atomic>

#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"

static constexpr const char* kNames[ServiceHosts::kNumServices] = {
    "pay-api.amazon.com pay-api.amazon.eu pay-api.amazon.jp",
    "duosecurity.com",
    "amazonaws.com",
    "login.microsoftonline.com",
    "aliyuncs.com",
    "accounts.google.com",
    "www.googleapis.com",
    // These are as each provider's documentation or own client has it. Others may need UseBasicAuth.
    "google.com",
    "wix.com wixapis.com",
    "",
    "ebay.com fitbit.com intuit.com zoom.us",
    "ebay.com fitbit.com intuit.com zoom.us",
    "intuit.com",
    "ebay.com",
};
static std::atomic<const char*> replaced[ServiceHosts::kNumServices];

static const char* namesOf(ServiceHosts::Service service) {
    const char* const names = replaced[service];
    return names ? names : kNames[service];
}

bool ServiceHosts::isOf(Service service, const char* host) {
    const size_t hostLength = zvStrLen(host);
    for (const char* name = namesOf(service); *name; name += strspn(name, " ")) {
        const size_t length = strcspn(name, " ");
        if (length > 0 && length <= hostLength) {
            const char* const tail = host + hostLength - length;
            if ((tail == host || tail[-1] == '.') && zvStrNICmp(tail, name, length) == 0) return true;
        }
        name += length;
    }
    return false;
}

void ServiceHosts::getFirst(Service service, StringBuffer& out) {
    out.setString(namesOf(service));
    out.chopAtFirstChar(' ');
}

void ServiceHosts::replace(Service service, const char* names) { replaced[service] = names; }

#include "pki/cert/ClsCert.h"

bool ClsCert::searchCards(const XString& selector, LogBase& log) {
    return findLoadCertFromSmartcard(selector, log) == kFound;
}

// Only Windows has a database of cards.
#include "pki/smartcard/ClsSCard.h"

void ClsSCard::writeSystemDrivers(const char*, ClsJsonObject&, LogBase&) {}

// What Windows knows of a card.
#include "json/ClsJsonObject.h"
#include "pki/smartcard/ClsSCard.h"
// The system's header comes last.
#include "windows/card/CardTypes.h"

bool ClsSCard::lookupCardInfoByAtr(const char* atr, CardType& type, LogBase& log) {
    LogContextExitor context(log, "lookupCardInfoByAtr");
    SmartcardCalais database;
    const bool ok = database.calaisRegLookup(atr, log);
    type = database.m_type;
    return ok;
}

void ClsSCard::writeSystemDrivers(const char* atr, ClsJsonObject& out, LogBase& log) {
    CardType type;
    lookupCardInfoByAtr(atr, type, log);
    const auto write = [&](const char* path, const StringBuffer& name) {
        if (name.getSize()) out.updateString(path, name.getString(), log);
    };
    write("reader[i].card.windows.miniDriver", type.dllFilename);
    write("reader[i].card.windows.cryptoProvider", type.cryptoProvider);
    write("reader[i].card.windows.keyStorageProvider", type.keyStorageProvider);
}

#pragma once

#include "core/base/MethodCall.h"
#include "windows/card/ClsScMinidriver.h"

// The frame of a public method, whose log begins with the card.
class ClsScMinidriver::Method : public MethodCall {
  public:
    Method(ClsScMinidriver& object, const char* name) : MethodCall(object, name) {
        object.m_log.LogDataSb("cardName", object.m_cardName);
        object.m_log.LogDataSb("atr", object.m_atr);
    }

    int endsWithPinResult(int result) {
        ends(result == 0);
        return result;
    }
};

#pragma once

#include "zelvane/ZvBaseProgressU.h"

// The events of reading mail, beside those of every operation.
class ZV_API ZvRadiZivProgressU : public ZvBaseProgressU {
  public:
    ~ZvRadiZivProgressU() override;

    virtual void EmailReceived(const uint16_t* /*subject*/, const uint16_t* /*fromAddr*/, const uint16_t* /*fromName*/,
                               const uint16_t* /*returnPath*/, const uint16_t* /*date*/, const uint16_t* /*uidl*/,
                               int /*sizeInBytes*/) {}
};

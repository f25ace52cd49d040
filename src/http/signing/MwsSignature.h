#pragma once

#include "core/strings/StringBuffer.h"

class _zvParamSet;

// The two parameters that sign the others for the marketplace web service.
struct MwsSignature {
    // Of parameters that have neither yet.
    bool compute(const char* verb, const char* domain, const char* path, const XString& secretKey,
                 const _zvParamSet& params, LogBase& log);

    StringBuffer timestamp;
    StringBuffer signature;
};

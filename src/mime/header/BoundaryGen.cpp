#include "mime/header/BoundaryGen.h"

#include "core/strings/StringBuffer.h"
#include "crypto/random/ZelvaneRand.h"

void BoundaryGen::generateBoundary(StringBuffer& out) {
    constexpr int kDigits = 12;
    out.setString("------------");
    for (int i = 0; i < kDigits; i++) out.appendChar2('0', static_cast<char>('0' + ZelvaneRand::randomInt(0, 9)));
}

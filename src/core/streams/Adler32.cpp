#include "core/streams/Adler32.h"

#include <zlib.h>

unsigned int Adler32::update_adler32(unsigned int adler, const unsigned char* data, unsigned int n) {
    if (!data || n == 0) return adler;
    return static_cast<unsigned int>(adler32_z(adler, data, n));
}

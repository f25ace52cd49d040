#pragma once

constexpr int kUtf8 = 65001;

// Bytes in a unit of a code page's text: 2 in UTF-16, 4 in UTF-32, 1 in all others. Only these can be searched byte by
// byte for ASCII text.
inline unsigned int codeUnitSize(int codePage) {
    switch (codePage) {
        case 1200:
        case 1201:
            return 2;
        case 12000:
        case 12001:
        case 65005:
        case 65006:
            return 4;
        default:
            return 1;
    }
}

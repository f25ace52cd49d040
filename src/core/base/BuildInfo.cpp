#include "core/base/BuildInfo.h"

const char* zvVersion() { return ZELVANE_VERSION; }

const char* zvBuildDate() {
    // The compiler pads a day of one digit with a second blank.
    struct Date {
        char text[sizeof __DATE__] = {};
        constexpr Date() {
            const char* source = __DATE__;
            int length = 0;
            for (int i = 0; source[i]; ++i) {
                if (source[i] != ' ' || source[i + 1] != ' ') text[length++] = source[i];
            }
        }
    };
    static constexpr Date date;
    return date.text;
}

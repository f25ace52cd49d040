#include "core/strings/names/FilePattern.h"

StringBuffer filePatternHere(const char* pattern, bool isWindows) {
    StringBuffer here(pattern);
    if (isWindows) here.replaceCharAnsi('\\', '/');
    return here;
}

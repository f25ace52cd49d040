#include <cstdio>

#include "core/base/ClsBase.h"

// What the log says of the environment that calls, by its code.
static const char* languageSuffix(int progLang) {
    switch (progLang) {
        case 10:
            return " Ruby";
        case 11:
            return " Python 2.*";
        case 12:
            return " Perl";
        case 13:
            return " Java";
        case 14:
            return " PHP";
        case 15:
            return " Python 3.*";
        case 16:
            return " Tcl";
        case 17:
            return " Node.js";
        case 18:
            return " Xojo";
        default:
            return " C/C++";
    }
}

void ClsBase::logProgrammingLanguage2(LogBase& log) { LogProgLangX2("Linux", log); }

void ClsBase::LogProgLangX2(const char* platform, LogBase& log) {
    static constexpr const char* kByteOrder = LogBase::m_isLittleEndian ? "Little Endian; " : "Big Endian; ";
    char text[64];
    snprintf(text, sizeof text, "%s%s", kByteOrder, sizeof(void*) == 8 ? "64-bit" : "32-bit");
    log.LogData("Architecture", text);
    snprintf(text, sizeof text, "%s%s", platform ? platform : "", languageSuffix(m_progLang));
    log.LogData("Language", text);
}

bool ClsBase::useCrlf() {
    switch (m_progLang) {
        case 1:  // .NET up to 4.6 / x64 / VS2015, ActiveX and VBA
        case 2:
        case 3:
        case 4:
        case 5:
        case 6:
        case 33:
        case 264:
        case 464:
        case 564:
        case 664:
            return true;
        default:
            return false;
    }
}

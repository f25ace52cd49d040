#include "core/base/ClsBase.h"
#include "core/strings/StringBuffer.h"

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
    static constexpr bool kIs64Bit = sizeof(void*) == 8;
    static constexpr const char* kLittleEndian = kIs64Bit ? "Little Endian; 64-bit" : "Little Endian; 32-bit";
    static constexpr const char* kBigEndian = kIs64Bit ? "Big Endian; 64-bit" : "Big Endian; 32-bit";
    log.LogData("Architecture", LogBase::m_isLittleEndian ? kLittleEndian : kBigEndian);
    StringBuffer language(platform);
    language.append(languageSuffix(m_progLang));
    log.LogData("Language", language.getString());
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

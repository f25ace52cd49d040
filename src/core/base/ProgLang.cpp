/*
 * Writes into the log which kind of machine and which calling language the library runs under, and
 * picks a line-ending default from the same language code. Both log methods begin with the
 * architecture line. On Windows the language comes from a table of full names, and a code without
 * an entry gets no language line. Elsewhere the platform name is joined with a suffix, and an
 * unknown code counts as C/C++.
 */
#include "core/base/ClsBase.h"
#include "core/platform/Portable.h"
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

// The same on Windows, where it is the whole line; null for a code that has none.
static const char* windowsLanguage(int progLang) {
    static const struct {
        int code;
        const char* name;
    } languages[] = {
        {3, "ActiveX / x64"},
        {33, "VBA"},
        {1, ".NET 1.*"},
        {2, ".NET 2.0"},
        {264, ".NET 2.0 / x64"},
        {4, ".NET 4.0"},
        {464, ".NET 4.0 / x64"},
        {5, ".NET 4.5 / x86 / VS2013"},
        {564, ".NET 4.5 / x64 / VS2013"},
        {6, ".NET 4.6 / x86 / VS2015"},
        {664, ".NET 4.6 / x64 / VS2015"},
        {7, ".NET 4.6 / x86 / VS2017"},
        {764, ".NET 4.6 / x64 / VS2017"},
        {71, ".NET 4.7 / x86"},
        {765, ".NET 4.7 / x64"},
        {8, ".NET 4.8 / x86"},
        {864, ".NET 4.8 / x64"},
        {19, "Delphi DLL"},
        {18, "Windows Xojo"},
        {10, "Windows Ruby"},
        {11, "Windows Python 2.*"},
        {15, "Windows Python 3.*"},
        {12, "Windows Perl"},
        {13, "Windows Java"},
        {16, "Windows Tcl"},
        {17, "Windows Node.js"},
    };
    // Code 14 has a suffix above but no entry here, so on Windows it logs the architecture alone.
    for (const auto& language : languages)
        if (language.code == progLang) return language.name;
    return nullptr;
}

static void logArchitecture(LogBase& log) {
    // The pointer size settles this at compile time; only the byte order is looked up when the
    // line is written.
    static constexpr bool kIs64Bit = sizeof(void*) == 8;
    static constexpr const char* kLittleEndian = kIs64Bit ? "Little Endian; 64-bit" : "Little Endian; 32-bit";
    static constexpr const char* kBigEndian = kIs64Bit ? "Big Endian; 64-bit" : "Big Endian; 32-bit";
    log.LogData("Architecture", LogBase::m_isLittleEndian ? kLittleEndian : kBigEndian);
}

void ClsBase::logProgrammingLanguage2(int progLang, LogBase& log) {
    // Platforms other than Windows leave here, so the architecture is logged once on either path.
    if (!kIsWindows) return LogProgLangX2("Linux", progLang, log);
    logArchitecture(log);
    if (const char* language = windowsLanguage(progLang)) log.LogData("Language", language);
}

void ClsBase::LogProgLangX2(const char* platform, int progLang, LogBase& log) {
    logArchitecture(log);
    StringBuffer language(platform);
    // The suffixes begin with a space, so "Linux" and code 15 give "Linux Python 3.*".
    language.append(languageSuffix(progLang));
    log.LogData("Language", language.getString());
}

// The later .NET codes, such as 7, 71 and 8, get false like the other languages, so a new code
// needs a case here only if it wants CRLF.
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

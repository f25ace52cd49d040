#include "windows/zip/SfxRuntime.h"

#include <string>

#include "codec/deflate/ZelvaneDeflate.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "windows/sfx/SfxConfig.h"

// Written by windows/runner/build.py.
extern "C" const char zvSfxRuntimeDeflated[];
extern "C" const unsigned int zvSfxRuntimeDeflatedSize;

bool SfxRuntime::getRuntime(DataBuffer& image) {
    DataBuffer deflated;
    deflated.borrowData(zvSfxRuntimeDeflated, zvSfxRuntimeDeflatedSize);
    LogNull quiet;
    image.clear();
    return ZelvaneDeflate::inflateDbPM(false, deflated, image, false, nullptr, quiet);
}

namespace {

// "FileDecription" is what applications set.
constexpr struct VersionItem {
    const char *key, *placeholder, *usual;
} kVersionItems[] = {
    {"CompanyName", "[--CompanyName--1234567890123--]", "Zelvane Software, Inc."},
    {"FileDecription", "[--FileDescription--123456789012345678901234567--]", "Self-Extracting Archive"},
    {"InternalName", "[--InternalName--123456789012--]", "Zelvane Self-Extractor"},
    {"LegalCopyright", "[--LegalCopyright--123456789012345678901234567--]", "Zelvane Software, Inc."},
    {"OriginalFilename", "[--OriginalFilename--12345678--]", "Kivrunner.exe"},
    {"ProductName", "[--ProductName--123456789012345678901234567890--]", "Zelvane Zip Self-Extractor"},
};

bool customizeExeVersionItem(DataBuffer& image, const VersionItem& item, const SfxConfig& config) {
    XString text;
    config.getParam(item.key, text);
    if (text.isEmpty()) text.setFromUtf8(item.usual);
    const std::wstring placeholder(item.placeholder, item.placeholder + strlen(item.placeholder));
    std::wstring value(text.getWideStr());
    value.resize(placeholder.size(), L' ');
    const bool endsWithHalfACharacter = (value.back() & 0xFC00) == 0xD800;
    if (endsWithHalfACharacter) value.back() = L' ';
    const unsigned int size = placeholder.size() * sizeof(wchar_t);
    return image.replaceAllOccurances(placeholder.data(), size, value.data(), size) > 0;
}

}  // namespace

bool SfxRuntime::customizeExeVersion(DataBuffer& image, const SfxConfig& config, LogBase& log) {
    LogContextExitor context(log, "customizeExeVersion");
    for (const VersionItem& item : kVersionItems) {
        if (customizeExeVersionItem(image, item, config)) continue;
        log.LogError("Failed to find version info item in EXE");
        log.LogData("key", item.key);
        return false;
    }
    return true;
}

#include "mime/header/MimeTypes.h"

#include <iterator>

#include "mime/header/MimeText.h"
#include "mime/header/MimeTypeTables.h"

using namespace mimetext;

static constexpr char kUnknownType[] = "application/octet-stream";

const char* zvExtensionToContentType(const char* extension) {
    for (const MimeTypeRow& row : kExtensionTable) {
        if (equalsNoCase(row.extension, textOf(extension))) return row.mediaType;
    }
    return kUnknownType;
}

const char* zvMimeMapping(int index) {
    if (index < 0 || index / 2 >= static_cast<int>(std::size(kExtensionTable))) return nullptr;
    return index % 2 ? kExtensionTable[index / 2].mediaType : kExtensionTable[index / 2].extension;
}

const char* zvMimeContentType(int index) {
    if (index < 0 || index / 2 >= static_cast<int>(std::size(kContentTypeTable))) return "";
    return index % 2 ? kContentTypeTable[index / 2].extension : kContentTypeTable[index / 2].mediaType;
}

const char* zvContentTypeToExtension(const char* mediaType) {
    for (const MimeTypeRow& row : kContentTypeTable) {
        if (equalsNoCase(row.mediaType, textOf(mediaType))) return row.extension;
    }
    return nullptr;
}

void zvTypeFromExtension(const char* extension, StringBuffer& out) {
    const char* type = zvExtensionToContentType(extension);
    if (textOf(type) == kUnknownType) type = "";
    for (const MimeTypeRow& row : kContentTypeTable) {
        if (equalsNoCase(row.extension, textOf(extension)) && *row.extension == *extension) {
            type = row.mediaType;
            break;
        }
    }
    out.setString(type);
}

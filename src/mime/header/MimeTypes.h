#pragma once

class StringBuffer;

// Media types and the extensions of file names, which go without their dot. There are two tables that don't always
// agree ("js"); what has been sent and stored with their answers relies on both.

// ---- The extension table, for uploads ----
// In any case; "application/octet-stream" for one that it lacks.
const char* zvExtensionToContentType(const char* extension);
// The table as one sequence: extension, type, extension, …; null behind its end.
const char* zvMimeMapping(int index);

// ---- The content-type table, for MIME parts and attachments ----
// As one sequence: type, extension, type, …; empty behind its end.
const char* zvMimeContentType(int index);
// The first extension of the type; null when there is none.
const char* zvContentTypeToExtension(const char* mediaType);
// Asks this table, where the first letter must be in lower case, and then the other. Replaces `out`: by nothing when
// neither knows.
void zvTypeFromExtension(const char* extension, StringBuffer& out);

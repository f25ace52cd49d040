// The names of files, in commands, replies and listings.

#include <cstring>

#include "core/files/_zvFilePath.h"
#include "core/text/NameBytes.h"
#include "ftp/engine/_zvFtp2.h"

// What a listing has shown must find the file again, also when the application has only told the charset of listings.
void _zvFtp2::rememberNames() {
    for (int i = 0; i < m_listing.size(); ++i) {
        const FtpEntry& entry = *m_listing.entry(i);
        const char* const name = m_listing.name(i);
        if (name[0] == '~' && (!name[1] || entry.isDirectory || !entry.typeKnown)) m_listedTildes.hashAddKey(name);
    }
    const StringBuffer listed = m_dirListingCharset.copy(), sent = m_commandCharset.copy();
    if (listed.equalsIgnoreCase(sent)) return;
    StringBuffer unused;
    for (int i = 0; i < m_listing.size(); ++i) {
        const StringBuffer path(m_listing.name(i));
        if (path.is7bit(0)) continue;
        appendPathByNames(path, unused, [&](const StringBuffer& name, StringBuffer&) {
            StringBuffer bytes, others;
            appendNameBytes(name, listed.getString(), bytes);
            appendNameBytes(name, sent.getString(), others);
            return bytes.equals(others) || m_listedNames.hashInsertString(name.getString(), bytes.getString());
        });
    }
}

void _zvFtp2::noteChange(const char* path) {
    if (m_dirCacheFresh) m_changedNames.hashAddKey(_zvFilePath::finalPart(path));
}

void _zvFtp2::noteGone(const char* path) {
    const char* const name = _zvFilePath::finalPart(path);
    const char* const last = m_listing.name(m_lastAsked);
    m_lastIsGone = m_lastIsGone || (last && strcmp(last, name) == 0);
    m_hasTaken = m_hasTaken || m_listing.contains(name);
    m_movesFiles = m_movesFiles || (m_hasTaken && renews());
    m_mayCountAgain = false;
}

// A background transfer calls it from its own thread, while others may read the listing.
void _zvFtp2::noteDownload(const char* path) {
    const char* const name = _zvFilePath::finalPart(path);
    if (!m_dirCacheFresh || m_downloadedNames.hashContains(name)) return;
    m_downloadedNames.hashAddKey(name);
    m_hasDownloaded = m_hasDownloaded || m_listing.contains(name);
}

bool _zvFtp2::hasChanged(const char* path) const { return m_changedNames.hashContains(_zvFilePath::finalPart(path)); }

// Servers enter somebody's home for "~" and "~name", also where a directory has that name.
bool _zvFtp2::looksLikeHome(const StringBuffer& path) const {
    if (path.charAt(0) != '~') return false;
    StringBuffer first(path);
    first.chopAtFirstChar('/');
    return m_listedTildes.hashContainsSb(first);
}

bool _zvFtp2::appendPathForServer(const StringBuffer& path, StringBuffer& bytes) const {
    const StringBuffer charset = m_commandCharset.copy();
    return appendPathByNames(path, bytes, [&](const StringBuffer& name, StringBuffer& out) {
        StringBuffer known;
        if (m_listedNames.hashLookupString(name.getString(), known)) return out.append(known);
        return appendNameBytes(name, charset.getString(), out);
    });
}

bool _zvFtp2::appendPathFromServer(const StringBuffer& bytes, StringBuffer& path) const {
    const StringBuffer listed = m_dirListingCharset.copy(), sent = m_commandCharset.copy();
    return appendPathByNames(bytes, path, [&](const StringBuffer& name, StringBuffer& out) {
        StringBuffer shown, known;
        appendNameText(name, listed.getString(), shown);
        const bool wasListed = m_listedNames.hashLookupString(shown.getString(), known) && known.equals(name);
        return wasListed ? out.append(shown) : appendNameText(name, sent.getString(), out);
    });
}

bool _zvFtp2::changesNewName(const StringBuffer& path) const {
    return hasQuirk(kReplacesOuterBlanks) && (path.beginsWith(" ") || path.endsWith(" "));
}

StringBuffer _zvFtp2::shownAs(const char* name) const {
    StringBuffer bytes, text;
    appendPathForServer(name, bytes);
    appendPathText(bytes, m_dirListingCharset.copy().getString(), text);
    return text;
}

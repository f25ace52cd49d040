/*
 * Lists a directory through the search functions of Windows, which deliver the first entry already
 * with the opening. The Listing therefore keeps that entry until next() asks for it, together with
 * the UTF-8 copy of the current name that name() points to.
 */
#include <memory>
#include <new>

#include "core/platform/DirectoryReader.h"
#include "core/strings/StringBuffer.h"
// The system's header comes last.
#include "core/platform/Win32.h"

struct DirectoryReader::Listing {
    HANDLE search = INVALID_HANDLE_VALUE;  // stays so for an empty drive, which hasn't even "."
    WIN32_FIND_DATAW entry;
    bool isAtFirst = true;  // which comes with the opening
    StringBuffer name;
};

bool DirectoryReader::open(const char* dir) {
    close();
    std::wstring pattern = Win32::longForm(Win32::systemPath(dir));
    if (pattern.empty()) return Win32::fail(ERROR_PATH_NOT_FOUND);
    // "C:\\" becomes "C:\\*" and "C:\\data" becomes "C:\\data\\*", so that the separator isn't
    // doubled.
    pattern += pattern.back() == L'\\' ? L"*" : L"\\*";
    std::unique_ptr<Listing> listing(new (std::nothrow) Listing);
    if (!listing) return Win32::fail(ERROR_NOT_ENOUGH_MEMORY);
    listing->search =
        FindFirstFileExW(pattern.c_str(), FindExInfoBasic, &listing->entry, FindExSearchNameMatch, nullptr, 0);
    // A search that finds no file at all is still an open directory; the handle stays invalid, and
    // next() answers false at once.
    if (!Win32::check(listing->search != INVALID_HANDLE_VALUE || GetLastError() == ERROR_FILE_NOT_FOUND)) return false;
    m_listing = listing.release();
    return true;
}

void DirectoryReader::close() {
    if (m_listing && m_listing->search != INVALID_HANDLE_VALUE) FindClose(m_listing->search);
    delete m_listing;
    m_listing = nullptr;
}

bool DirectoryReader::next() {
    if (!m_listing || m_listing->search == INVALID_HANDLE_VALUE) return false;
    WIN32_FIND_DATAW& entry = m_listing->entry;
    if (!m_listing->isAtFirst && !FindNextFileW(m_listing->search, &entry)) return false;
    m_listing->isAtFirst = false;
    m_listing->name.weakClear();
    if (!Win32::appendUtf8(entry.cFileName, m_listing->name)) return false;
    m_name = m_listing->name.getString();
    m_type = entry.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY ? FileStatus::kDirectory : FileStatus::kFile;
    // After the line above, because a link to a directory carries the directory attribute as well.
    if (Win32::isLink(entry.dwFileAttributes, entry.dwReserved0)) m_type = FileStatus::kLink;
    m_isHidden = *m_name == '.' || entry.dwFileAttributes & FILE_ATTRIBUTE_HIDDEN;
    m_isSystem = entry.dwFileAttributes & FILE_ATTRIBUTE_SYSTEM;
    // Windows sets this attribute when a file changes, so its absence means archived.
    m_isArchived = !(entry.dwFileAttributes & FILE_ATTRIBUTE_ARCHIVE);
    return true;
}

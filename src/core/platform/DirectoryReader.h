#pragma once

#include "core/platform/FileStatus.h"

// The entries of one directory in the system's order, "." and ".." among them. Links are never followed.
class DirectoryReader {
  public:
    DirectoryReader() = default;
    ~DirectoryReader() { close(); }
    DirectoryReader(const DirectoryReader&) = delete;
    DirectoryReader& operator=(const DirectoryReader&) = delete;

    // A failure leaves its reason for LogLastErrorOS.
    bool open(const char* dir);
    void close();
    bool isOpen() const { return m_listing != nullptr; }

    // Moves to the first entry, or the next one; false behind the last.
    bool next();
    const char* name() const { return m_name; }  // until the next move
    FileStatus::Type type() const { return m_type; }
    bool isHidden() const { return m_isHidden; }  // by a dot in front, on Windows also by its attribute
    // By their attributes, which only Windows has.
    bool isSystem() const { return m_isSystem; }
    bool isArchived() const { return m_isArchived; }  // and unchanged since

  private:
    struct Listing;  // the system's

    Listing* m_listing = nullptr;
    const char* m_name = "";
    FileStatus::Type m_type = FileStatus::kSpecial;
    bool m_isHidden = false, m_isSystem = false, m_isArchived = false;
};

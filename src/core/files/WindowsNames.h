#pragma once

#include <cstddef>
#include <string>
#include <unordered_map>

// Whether one part of a path names, on Windows, the file that it seems to name. It doesn't with a colon (a drive or a
// stream), a wildcard or a control character, as a device's name with any extension, or with a dot or blank at its end.
bool isPlainWindowsName(const char* part, size_t length);

// Other systems have files with such names. On Windows a private character, U+F000 more than the one that isn't
// allowed, stands in its place, as Cygwin, WSL and Samba have it; so each function undoes the other. These are for
// paths: "..", which is no name, stays.
std::string toWindowsPath(const std::string& path);
std::string fromWindowsPath(const std::string& path);
// The same for a name that somebody gave one file, as in a mail or a form: dots and blanks at its end go.
std::string toWindowsName(const std::string& name);

// Equal for names that differ in the case of letters only, as file systems that ignore it see them.
std::string withoutCase(const std::string& path);

// The paths on Windows of the files of one tree, whose names may differ in case only: the later file gets a number, as
// in "a (2).txt". Directories become one.
class WindowsTree {
  public:
    // The path of a directory ends in '/'. One that was asked for before gets the same answer.
    std::string pathFor(const std::string& path);

  private:
    struct Owner {
        std::string path;
        bool isDirectory;
        int lastNumber = 1;
    };
    struct Dir {
        std::string given, plain, local;  // plain is without "."
    };
    std::string claim(const std::string& path, const std::string& wanted, bool isDirectory);

    std::unordered_map<std::string, Owner> m_owners;         // by their paths on Windows, without case
    std::unordered_map<std::string, std::string> m_renamed;  // those that got a number
    Dir m_last;                                              // most files lie where the one before did
};

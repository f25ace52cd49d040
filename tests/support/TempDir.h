#pragma once

#include <string>

// A new folder below the system's temporary one, removed with all that is in it at the end of the scope.
class TempDir {
  public:
    TempDir();
    ~TempDir();

    std::string path(const std::string& name) const { return m_dir + "/" + name; }
    const std::string& dir() const { return m_dir; }

    // Writes a file and answers its path.
    std::string write(const std::string& name, const std::string& content) const;
    static std::string read(const std::string& path);

  private:
    std::string m_dir;
};

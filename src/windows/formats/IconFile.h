#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/buffers/DataBuffer.h"

class LogBase;

// The resource of a program that lists the images of one icon, each by the number of a resource of its own.
class IconGroupInExe {
  public:
    explicit IconGroupInExe(std::string_view bytes) : m_bytes(bytes) {}

    const std::string& bytes() const { return m_bytes; }
    unsigned int numIcons() const;  // that are really there
    // 0, and nothing, from numIcons on.
    uint16_t iconId(unsigned int i) const;
    void setIconId(unsigned int i, uint16_t id);

  private:
    std::string m_bytes;
};

// An .ico file.
class IconFile {
  public:
    // False also for a file that has no image, or only a part of one.
    bool loadFile(const char* path, LogBase& log);

    unsigned int numImages() const { return static_cast<unsigned int>(m_images.size()); }
    std::string_view image(unsigned int i) const { return m_images[i]; }  // for as long as this object lives
    IconGroupInExe buildIconGroup() const;                                // with all numbers 0

  private:
    DataBuffer m_file;
    std::vector<std::string_view> m_images;
};

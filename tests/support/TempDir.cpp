#include "support/TempDir.h"

#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>

// Names are UTF-8 on Windows, too, and may be long there.
static std::filesystem::path native(const std::string& path) {
#ifdef _WIN32
    const std::filesystem::path whole = std::filesystem::absolute(std::filesystem::u8path(path)).make_preferred();
    return whole.native().size() < 240 ? whole.native() : LR"(\\?\)" + whole.native();
#else
    return path;
#endif
}

TempDir::TempDir() {
    std::random_device random;
    std::filesystem::path dir;
    do {
        dir = std::filesystem::temp_directory_path() / ("zvtest" + std::to_string(random() % 900000 + 100000));
    } while (!std::filesystem::create_directory(dir));
    std::filesystem::permissions(dir, std::filesystem::perms::owner_all);
    m_dir = dir.generic_string();
}

TempDir::~TempDir() {
#ifdef _WIN32
    removeLinksBelow(m_dir.c_str());
#endif
    std::error_code ignored;
    std::filesystem::remove_all(native(m_dir), ignored);
}

std::string TempDir::write(const std::string& name, const std::string& content) const {
    std::ofstream(native(path(name)), std::ios::binary) << content;
    return path(name);
}

std::string TempDir::read(const std::string& path) {
    std::ostringstream out;
    out << std::ifstream(native(path), std::ios::binary).rdbuf();
    return out.str();
}

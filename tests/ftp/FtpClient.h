#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <string>

#include "ftp/object/ClsFtp2.h"
#include "support/TempDir.h"
#include "support/Texts.h"

// A client for a server on this machine, and a folder for its files.
class FtpClient {
  public:
    explicit FtpClient(int port, const char* user = "anonymous", const char* password = "open-sesame") {
        ftp.put_Hostname(x("127.0.0.1"));
        ftp.put_ClientIpAddress(x("127.0.0.1"));
        ftp.put_Port(port);
        ftp.put_Username(x(user));
        ftp.put_Password(x(password));
        ftp.put_KeepSessionLog(true);
    }
    ~FtpClient() {
        if (testing::Test::HasFailure()) printf("%s\n", log().c_str());
        ftp.dotNetDispose();
        ftp.deleteSelf();
    }
    ClsFtp2* operator->() const { return &ftp; }

    template <class Getter>
    std::string text(Getter get) const {
        XString out;
        (ftp.*get)(out);
        return out.getUtf8();
    }
    std::string log() const { return text(&ClsFtp2::get_LastErrorText); }
    bool sent(const std::string& part) const { return has(text(&ClsFtp2::get_SessionLog), part); }

    bool put(const std::string& name, const std::string& content) const {
        return ftp.PutFile(x(local.write("outgoing", content)), x(name), nullptr);
    }
    // "(failed)" when it did.
    std::string get(const std::string& name) const {
        DataBuffer bytes;
        if (!ftp.GetRemoteFileBinaryData(x(name), bytes, nullptr)) return "(failed)";
        return {reinterpret_cast<const char*>(bytes.getDataSafe4()), bytes.getSize()};
    }

    ClsFtp2& ftp = *ClsFtp2::createNewCls();
    TempDir local;
};

// Paths and contents; a directory's path ends in '/'.
using Tree = std::map<std::string, std::string>;

inline void writeTree(const std::string& root, const Tree& tree) {
    for (const auto& [name, content] : tree) {
        const std::filesystem::path path = root + "/" + name;
        std::filesystem::create_directories(path.parent_path());
        if (name.back() != '/') std::ofstream(path, std::ios::binary) << content;
    }
}

inline Tree readTree(const std::string& root) {
    Tree tree;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(root)) {
        const std::string name = entry.path().lexically_relative(root).generic_string();
        tree[entry.is_directory() ? name + "/" : name] =
            entry.is_directory() ? "" : TempDir::read(entry.path().generic_string());
    }
    return tree;
}

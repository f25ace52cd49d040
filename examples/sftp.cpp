// Uploads a file by SFTP, with PASSWORD from the environment. The server's administrator gets the fingerprint from
// "ssh-keygen -l -E md5 -f HOST_KEY_FILE". It is that of the RSA key, if the server has one, while "ssh" shows that of
// the Ed25519 key. ZvSshKeyU gives that of a line in known_hosts.
//
//     c++ sftp.cpp -o sftp $(pkg-config --cflags --libs zelvane)
#include <zelvane/ZvSFtpProgressU.h>
#include <zelvane/ZvSFtpU.h>
#include <zelvane/ZvString.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

class Progress : public ZvSFtpProgressU {
    void PercentDone(int percent, bool*) override {
        std::fprintf(stderr, percent < 100 ? "%d %%\r" : "%d %%\n", percent);
    }
};

static int fail(const ZvHandle& object) {
    ZvString log;
    object.LastErrorText(log);
    std::fputs(log.getUtf8(), stderr);
    return 1;
}

int main(int argc, char** argv) {
    if (argc != 7) {
        std::fputs("sftp HOST PORT FINGERPRINT USER FILE REMOTE_FILE\n", stderr);
        return 2;
    }
    std::vector<ZvString> arg;  // turns UTF-8 into the library's UTF-16
    for (int i = 0; i < argc; ++i) arg.emplace_back(argv[i], true);
    const ZvString password(std::getenv("PASSWORD"), true);

    Progress progress;
    ZvSFtpU sftp;
    if (!sftp.Connect(arg[1].getUtf16(), std::atoi(argv[2]))) return fail(sftp);

    // Only you know whose key to expect. Compare it before the password leaves.
    ZvString key;  // its kind, its size, and its fingerprint
    sftp.get_HostKeyFingerprint(key);
    const char* fingerprint = std::strrchr(key.getUtf8(), ' ');
    const char* expected = std::strncmp(argv[3], "MD5:", 4) ? argv[3] : argv[3] + 4;
    if (!fingerprint || std::strcmp(fingerprint + 1, expected) != 0) {
        std::fprintf(stderr, "The server has another key: %s\n", key.getUtf8());
        return 1;
    }

    if (!sftp.AuthenticatePw(arg[4].getUtf16(), password.getUtf16()) || !sftp.InitializeSftp()) return fail(sftp);
    sftp.put_EventCallbackObject(&progress);
    return sftp.UploadFileByName(arg[6].getUtf16(), arg[5].getUtf16()) ? 0 : fail(sftp);
}

// Packs files and directories into a ZIP archive that is encrypted by AES, with PASSWORD from the environment.
//
//     c++ zip.cpp -o zip $(pkg-config --cflags --libs zelvane)
#include <zelvane/ZvGlobalU.h>
#include <zelvane/ZvString.h>
#include <zelvane/ZvZipProgressU.h>
#include <zelvane/ZvZipU.h>

#include <cstdio>
#include <cstdlib>
#include <vector>

class Progress : public ZvZipProgressU {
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
    if (argc < 3) {
        std::fputs("zip ARCHIVE FILE...\n", stderr);
        return 2;
    }
    std::vector<ZvString> arg;  // turns UTF-8 into the library's UTF-16
    for (int i = 0; i < argc; ++i) arg.emplace_back(argv[i], true);
    const ZvString password(std::getenv("PASSWORD"), true);

    ZvGlobalU().put_AnsiCodePage(65001);  // "ü" in the password is UTF-8, as elsewhere
    Progress progress;
    ZvZipU zip;
    zip.NewZip(arg[1].getUtf16());
    zip.put_Encryption(4);  // AES
    zip.put_EncryptKeyLength(256);
    zip.put_EncryptPassword(password.getUtf16());
    zip.put_IgnoreAccessDenied(false);  // or files that can't be read would be left out
    for (int i = 2; i < argc; ++i) {
        ZvString inside(arg[i]);
        inside.append(inside.lastChar() == '/' ? "*" : "/*");  // works for a directory only
        if (!zip.AppendFiles(inside.getUtf16(), true) && !zip.AppendOneFileOrDir(arg[i].getUtf16(), false))
            return fail(zip);
    }

    zip.put_EventCallbackObject(&progress);
    return zip.WriteZipAndClose() ? 0 : fail(zip);
}

// Downloads a file over HTTPS.
// SSL_CERT_FILE in the environment names a PEM file of roots to trust in place of the system's.
//
//     c++ download.cpp -o download $(pkg-config --cflags --libs zelvane)
#include <zelvane/ZvHttpProgressU.h>
#include <zelvane/ZvHttpU.h>
#include <zelvane/ZvString.h>

#include <cstdio>
#include <vector>

class Progress : public ZvHttpProgressU {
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
    if (argc != 3) {
        std::fputs("download URL FILE\n", stderr);
        return 2;
    }
    std::vector<ZvString> arg;  // turns UTF-8 into the library's UTF-16
    for (int i = 0; i < argc; ++i) arg.emplace_back(argv[i], true);

    Progress progress;
    ZvHttpU http;
    http.put_EventCallbackObject(&progress);
    return http.Download(arg[1].getUtf16(), arg[2].getUtf16()) ? 0 : fail(http);
}

// Posts JSON to a REST service and prints the answer. PASSWORD in the environment is the bearer token.
// SSL_CERT_FILE in the environment names a PEM file of roots to trust in place of the system's.
//
//     c++ rest.cpp -o rest $(pkg-config --cflags --libs zelvane)
#include <zelvane/ZvJsonObjectU.h>
#include <zelvane/ZvRestU.h>
#include <zelvane/ZvString.h>
#include <zelvane/ZvText.h>
#include <zelvane/ZvUrlU.h>

#include <cstdio>
#include <cstdlib>
#include <vector>

static int fail(const ZvHandle& object) {
    ZvString log;
    object.LastErrorText(log);
    std::fputs(log.getUtf8(), stderr);
    return 1;
}

int main(int argc, char** argv) {
    if (argc != 3) {
        std::fputs("rest URL TEXT\n", stderr);
        return 2;
    }
    std::vector<ZvString> arg;  // turns UTF-8 into the library's UTF-16
    for (int i = 0; i < argc; ++i) arg.emplace_back(argv[i], true);
    const ZvString password(std::getenv("PASSWORD"), true);

    ZvUrlU url;
    if (!url.ParseUrl(arg[1].getUtf16())) return fail(url);

    ZvJsonObjectU request;
    request.UpdateString(zvText(u"note.text"), arg[2].getUtf16());
    ZvString authorization("Bearer "), answer;
    authorization.append(password);

    ZvRestU rest;
    if (!rest.Connect(url.host(), url.get_Port(), url.get_Ssl(), true) ||
        !rest.AddHeader(zvText(u"Authorization"), authorization.getUtf16()) ||
        !rest.AddHeader(zvText(u"Content-Type"), zvText(u"application/json")) ||
        !rest.FullRequestString(zvText(u"POST"), url.pathWithQueryParams(), request.emit(), answer))
        return fail(rest);

    // A call succeeds whenever the server answers: the status tells what it thinks.
    std::printf("%d %s\n", rest.get_ResponseStatusCode(), answer.getUtf8());
    return rest.get_ResponseStatusCode() / 100 == 2 ? 0 : 1;
}

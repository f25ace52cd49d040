// Prints a JSON Web Token that is good for an hour, signed with an RSA key. PASSWORD in the environment opens a key
// that is encrypted.
//
//     c++ jwt.cpp -o jwt $(pkg-config --cflags --libs zelvane)
#include <zelvane/ZvJsonObjectU.h>
#include <zelvane/ZvJwtU.h>
#include <zelvane/ZvPrivateKeyU.h>
#include <zelvane/ZvString.h>
#include <zelvane/ZvText.h>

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
        std::fputs("jwt KEY_FILE SUBJECT\n", stderr);
        return 2;
    }
    std::vector<ZvString> arg;  // turns UTF-8 into the library's UTF-16
    for (int i = 0; i < argc; ++i) arg.emplace_back(argv[i], true);
    const ZvString password(std::getenv("PASSWORD"), true);

    ZvPrivateKeyU key;
    if (!key.LoadAnyFormatFile(arg[1].getUtf16(), password.getUtf16())) return fail(key);

    ZvJwtU jwt;
    ZvJsonObjectU claims;
    claims.UpdateString(zvText(u"sub"), arg[2].getUtf16());
    claims.UpdateInt(zvText(u"exp"), jwt.GenNumericDate(3600));

    ZvString token;
    if (!jwt.CreateJwtPk(zvText(uR"({"alg":"RS256","typ":"JWT"})"), claims.emit(), key, token)) return fail(jwt);
    std::puts(token.getUtf8());
}

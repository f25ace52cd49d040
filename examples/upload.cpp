// A CGI script for a form with files: stores them in a folder and answers with a list of what came. Copy the program
// into the web server's cgi-bin, and set UPLOAD_DIR in its environment.
//
//     c++ upload.cpp -o upload.cgi $(pkg-config --cflags --libs zelvane)
#include <zelvane/ZvCgiU.h>
#include <zelvane/ZvString.h>
#include <zelvane/ZvText.h>

#include <cstdio>

int main() {
    ZvCgiU cgi;
    ZvString text;
    cgi.GetEnv(zvText(u"UPLOAD_DIR"), text);
    if (text.isEmpty()) {  // the files would lie among the scripts
        std::puts("Status: 500 Internal Server Error\r\nContent-Type: text/plain\r\n\r\nUPLOAD_DIR isn't set.");
        return 1;
    }
    cgi.put_UploadDir(text.getUtf16());
    cgi.put_StreamToUploadDir(true);  // large files needn't fit into memory
    cgi.put_ReadChunkSize(65536);

    const bool ok = cgi.ReadRequest();
    if (!ok) {
        cgi.LastErrorText(text);
        std::fputs(text.getUtf8(), stderr);  // the web server's log
    }
    std::printf("Status: %s\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n", ok ? "200 OK" : "400 Bad Request");
    for (int i = 0; i < cgi.get_NumParams(); ++i) {
        cgi.GetParamName(i, text);
        std::printf("%s = ", text.getUtf8());
        cgi.GetParamValue(i, text);
        std::printf("%s\n", text.getUtf8());
    }
    for (int i = 0; i < cgi.get_NumUploadFiles(); ++i) {
        cgi.GetUploadFilename(i, text);
        std::printf("%s, %d bytes\n", text.getUtf8(), cgi.GetUploadSize(i));
    }
}

// Talks to a server through the DLL's C functions, and prints what it got. client.py has the servers.
//
//     client http URL ROOT.pem LOGIN PASSWORD
//     client ftp PORT ROOT.pem         sends the file "here" as "there", and fetches that as "back"; "tree" as "copy"
//     client sftp PORT                 the same
//     client smtp PORT ROOT.pem        sends MAIL
//     client imap PORT ROOT.pem        stores MAIL, and fetches it
#include <zelvane/c/ZvFtp2U.h>
#include <zelvane/c/ZvHttpU.h>
#include <zelvane/c/ZvImapU.h>
#include <zelvane/c/ZvRadiZivU.h>
#include <zelvane/c/ZvSFtpU.h>
#include <zelvane/c/ZvTrustedRootsU.h>

#include "library.h"

#define MAIL L"Subject: hello\r\n\r\n.a line\r\n"

static void trust(const wchar_t* pemFile) {
    ZvTrustedRootsU* roots = ZV(ZvTrustedRootsU_CreateW)();
    ZV(ZvTrustedRootsU_LoadCaCertsPemW)(roots, pemFile);
    ZV(ZvTrustedRootsU_ActivateW)(roots);
    ZV(ZvTrustedRootsU_DisposeW)(roots);
}

static int report(const wchar_t* result, const wchar_t* log) {
    printf("%ls", result ? result : log);
    return !result;
}

static int useHttp(wchar_t** argument) {
    ZvHttpU* http = ZV(ZvHttpU_CreateW)();
    trust(argument[1]);
    ZV(ZvHttpU_putLoginDomainW)(http, L"DOM");
    ZV(ZvHttpU_putLoginW)(http, argument[2]);
    ZV(ZvHttpU_putPasswordW)(http, argument[3]);
    const wchar_t* body = ZV(ZvHttpU_quickGetStrW)(http, argument[0]);
    return report(body, ZV(ZvHttpU_lastErrorTextW)(http));
}

static int useFtp(wchar_t** argument) {
    ZvFtp2U* ftp = ZV(ZvFtp2U_CreateW)();
    trust(argument[1]);
    ZV(ZvFtp2U_putAuthTlsW)(ftp, 1);
    ZV(ZvFtp2U_putHostnameW)(ftp, L"localhost");
    ZV(ZvFtp2U_putPortW)(ftp, _wtoi(argument[0]));
    ZV(ZvFtp2U_putUsernameW)(ftp, L"anonymous");
    ZV(ZvFtp2U_putPasswordW)(ftp, L"none");
    const int ok = ZV(ZvFtp2U_ConnectW)(ftp) && ZV(ZvFtp2U_PutFileW)(ftp, L"here", L"there") &&
                   ZV(ZvFtp2U_GetFileW)(ftp, L"there", L"back") && ZV(ZvFtp2U_ChangeRemoteDirW)(ftp, L"tree") &&
                   ZV(ZvFtp2U_DownloadTreeW)(ftp, L"copy");
    return report(ok ? L"" : NULL, ZV(ZvFtp2U_lastErrorTextW)(ftp));
}

static int useSftp(wchar_t** argument) {
    ZvSFtpU* sftp = ZV(ZvSFtpU_CreateW)();
    const int ok = ZV(ZvSFtpU_ConnectW)(sftp, L"127.0.0.1", _wtoi(argument[0])) &&
                   ZV(ZvSFtpU_AuthenticatePwW)(sftp, L"bob", L"secret") && ZV(ZvSFtpU_InitializeSftpW)(sftp) &&
                   ZV(ZvSFtpU_UploadFileByNameW)(sftp, L"there", L"here") &&
                   ZV(ZvSFtpU_DownloadFileByNameW)(sftp, L"there", L"back") &&
                   ZV(ZvSFtpU_SyncTreeDownloadW)(sftp, L"tree", L"copy", 0, 1);
    return report(ok ? L"" : NULL, ZV(ZvSFtpU_lastErrorTextW)(sftp));
}

static int useSmtp(wchar_t** argument) {
    ZvRadiZivU* mail = ZV(ZvRadiZivU_CreateW)();
    trust(argument[1]);
    ZV(ZvRadiZivU_putStartTLSW)(mail, 1);
    ZV(ZvRadiZivU_putSmtpHostW)(mail, L"localhost:25");
    ZV(ZvRadiZivU_putSmtpPortW)(mail, _wtoi(argument[0]));
    const int ok = ZV(ZvRadiZivU_SendMimeW)(mail, L"a@x.test", L"b@x.test", MAIL);
    return report(ok ? L"" : NULL, ZV(ZvRadiZivU_lastErrorTextW)(mail));
}

static int useImap(wchar_t** argument) {
    ZvImapU* imap = ZV(ZvImapU_CreateW)();
    trust(argument[1]);
    ZV(ZvImapU_putSslW)(imap, 1);
    ZV(ZvImapU_putPortW)(imap, _wtoi(argument[0]));
    const int ok = ZV(ZvImapU_ConnectW)(imap, L"localhost:993") && ZV(ZvImapU_LoginW)(imap, L"bob", L"secret") &&
                   ZV(ZvImapU_AppendMimeW)(imap, L"INBOX", MAIL) && ZV(ZvImapU_SelectMailboxW)(imap, L"INBOX");
    const wchar_t* mail = ok ? ZV(ZvImapU_fetchSingleAsMimeW)(imap, 1, 0) : NULL;
    return report(mail && wcscmp(mail, MAIL) == 0 ? L"" : NULL, ZV(ZvImapU_lastErrorTextW)(imap));
}

int wmain(int argc, wchar_t** argv) {
    library = LoadLibraryW(L"zelvaneMono-9_5_0.dll");
    if (argc == 6 && wcscmp(argv[1], L"http") == 0) return useHttp(argv + 2);
    if (argc == 4 && wcscmp(argv[1], L"ftp") == 0) return useFtp(argv + 2);
    if (argc == 4 && wcscmp(argv[1], L"smtp") == 0) return useSmtp(argv + 2);
    if (argc == 3 && wcscmp(argv[1], L"sftp") == 0) return useSftp(argv + 2);
    if (argc == 4 && wcscmp(argv[1], L"imap") == 0) return useImap(argv + 2);
    return 2;
}

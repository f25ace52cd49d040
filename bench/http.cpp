// The HTTP and the REST object beside libcurl, against an nginx that this program starts. It keeps two files of 1 GiB
// below TMPDIR, which is best a folder in memory. The server shares the work, so "cpu_ratio" has the clients' alone.
#include <curl/curl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <ctime>
#include <fstream>
#include <string>

#include "Beside.h"
#include "http/client/ClsHttp.h"
#include "http/client/ClsHttpRequest.h"
#include "http/client/ClsHttpResponse.h"
#include "http/feeds/ClsRss.h"
#include "http/rest/ClsRest.h"
#include "Memory.h"
#include "objects/stream/ClsStream.h"

using std::string;

namespace {

// Compares small calls, a download and an upload through our two HTTP classes with the same jobs
// done by libcurl, plain and over TLS. The first call of largeFile() builds the one Server, which
// makes the test files, starts nginx as a child process and stays until the program ends. A client
// is a function that takes a job and the TLS flag and returns whether it worked; measure() hands
// ours and byCurl to beside() and adds up processor time and peak memory around them. Reading the
// items of a feed is timed apart, without a server.
constexpr int kPlainPort = 28780, kTlsPort = 28781, kNumCalls = 10000;
// 1 << 30 is 1,073,741,824, which still fits an int before it is widened.
constexpr long long kLarge = 1 << 30;

struct Server {
    Server() {
        dir = string(getenv("TMPDIR") ? getenv("TMPDIR") : "/tmp") + "/zvbenchXXXXXX";
        // mkdtemp() replaces the six X in place, so it needs the string's own writable buffer, and
        // dir holds the real name afterwards.
        if (!mkdtemp(dir.data())) abort();
        std::ofstream(dir + "/small") << string(100, 'x');
        // The limits matter here: a body size of 0 lifts nginx's cap on uploads, and the high
        // keepalive_requests lets 10,000 small calls stay on one connection. With no daemon and no
        // master process, the forked child is itself the server.
        std::ofstream(dir + "/n.conf")
            << "daemon off; master_process off; pid n.pid; events {} http { access_log off; client_max_body_size 0; "
               "client_body_buffer_size 1m; keepalive_requests 1000000; sendfile on; client_body_temp_path t; "
               "proxy_temp_path t; fastcgi_temp_path t; uwsgi_temp_path t; scgi_temp_path t; server { root .; "
               "dav_methods PUT; ssl_protocols TLSv1.3; ssl_certificate c; ssl_certificate_key k; listen 127.0.0.1:"
            << kPlainPort << "; listen 127.0.0.1:" << kTlsPort << " ssl; } }";
        // The key and the certificate have to exist before nginx starts, because it loads them
        // while reading its configuration.
        run("head -c " + std::to_string(kLarge) +
            " /dev/urandom > large && "
            "openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=h -keyout k -out c 2>/dev/null");
        // execl() returns only on failure. _exit() then ends the child at once, so it does not run
        // the parent's destructors and remove the folder.
        if ((process = fork()) == 0)
            _exit(execl(NGINX, "nginx", "-p", dir.c_str(), "-c", "n.conf", "-e", "stderr", nullptr));
        // nginx needs a moment to listen. curl tries again while the connection is refused, and if
        // it gives up, run() aborts the program.
        run("curl -so /dev/null --retry 20 --retry-connrefused " + url(false, "/small"));
    }
    ~Server() {
        // The server is stopped and waited for before its folder is removed, so it cannot write
        // there during the removal.
        kill(process, SIGTERM);
        waitpid(process, nullptr, 0);
        run("rm -r " + dir);
    }
    void run(const string& command) const {
        if (system(("cd " + dir + " && " + command).c_str()) != 0) abort();
    }
    static string url(bool tls, const char* path) {
        return (tls ? "https://127.0.0.1:" : "http://127.0.0.1:") + std::to_string(tls ? kTlsPort : kPlainPort) + path;
    }

    string dir;
    pid_t process;
};

string largeFile() {
    // Being static, the server starts at the first call and is shared by all later ones. Its
    // destructor runs at the normal end of the program.
    static const Server server;
    return server.dir + "/large";
}

enum Job { kSmallCalls, kDownload, kUpload };
// Uploads go to a name of their own, so that they do not overwrite the file they are read from.
const char* pathOf(Job job) { return job == kSmallCalls ? "/small" : job == kDownload ? "/large" : "/copy"; }

bool byCurl(Job job, bool tls) {
    // One handle serves all 10,000 small calls, which lets libcurl keep its connection open
    // between them.
    CURL* const curl = curl_easy_init();
    FILE *const sink = fopen("/dev/null", "w"), *const source = fopen(largeFile().c_str(), "r");
    curl_easy_setopt(curl, CURLOPT_URL, Server::url(tls, pathOf(job)).c_str());
    curl_easy_setopt(curl, CURLOPT_SSL_VERIFYPEER, 0L);
    curl_easy_setopt(curl, CURLOPT_SSL_VERIFYHOST, 0L);
    // Without this, libcurl would report success for an answer with status 400 or above.
    curl_easy_setopt(curl, CURLOPT_FAILONERROR, 1L);
    curl_easy_setopt(curl, CURLOPT_BUFFERSIZE, 102400L);  // as the program has it
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, sink);
    curl_easy_setopt(curl, CURLOPT_READDATA, source);
    // With the size known in advance, the upload can carry a Content-Length.
    curl_easy_setopt(curl, CURLOPT_INFILESIZE_LARGE, curl_off_t{kLarge});
    curl_easy_setopt(curl, CURLOPT_UPLOAD, long{job == kUpload});
    bool ok = true;
    for (int i = 0; ok && i < (job == kSmallCalls ? kNumCalls : 1); ++i) ok = curl_easy_perform(curl) == CURLE_OK;
    // The handle still refers to both files, so it is cleaned up before they are closed.
    curl_easy_cleanup(curl);
    fclose(sink);
    fclose(source);
    return ok;
}

bool byHttp(Job job, bool tls) {
    ClsHttp http;
    http.put_RequireSslCertVerify(false);
    const XString url(Server::url(tls, pathOf(job)).c_str());
    if (job == kDownload) return http.Download(url, XString("/dev/null"), nullptr);
    if (job == kUpload) {
        ClsHttpRequest request;
        request.UsePut();
        request.put_Path(XString(pathOf(job)));
        request.StreamBodyFromFile(XString(largeFile().c_str()));
        ClsHttpResponse* const response =
            http.SynchronousRequest(XString("127.0.0.1"), tls ? kTlsPort : kPlainPort, tls, request, nullptr);
        // The response belongs to the caller. After this line the pointer is only tested for null,
        // and the status comes from the http object.
        if (response) response->deleteSelf();
        return response && http.get_LastStatus() < 300;
    }
    XString body;
    for (int i = 0; i < kNumCalls; ++i) {
        if (!http.QuickGetStr(url, body, nullptr)) return false;
    }
    return true;
}

bool byRest(Job job, bool tls) {
    ClsRest* const rest = ClsRest::createNewCls();
    ClsStream* const stream = ClsStream::createNewCls();
    const XString verb(job == kUpload ? "PUT" : "GET"), path(pathOf(job));
    XString body;
    rest->put_RequireSslCertVerify(false);
    bool ok = rest->Connect(XString("127.0.0.1"), tls ? kTlsPort : kPlainPort, tls, true, nullptr);
    if (job == kUpload) {
        stream->put_SourceFile(XString(largeFile().c_str()));
        ok = ok && rest->FullRequestStream(verb, path, *stream, body, nullptr);
    } else {
        stream->put_SinkFile(XString("/dev/null"));
        // Only a download sends its body to the sink; small answers arrive in the string, as they
        // do in byHttp().
        if (job == kDownload) rest->SetResponseBodyStream(200, false, *stream);
        for (int i = 0; ok && i < (job == kSmallCalls ? kNumCalls : 1); ++i)
            ok = rest->FullRequestNoBody(verb, path, body, nullptr);
    }
    // A finished request may still carry an error status, so 300 and above counts as failure.
    // After several calls this is the status of the last one.
    ok = ok && rest->get_ResponseStatusCode() < 300;
    stream->deleteSelf();
    rest->deleteSelf();
    return ok;
}

void measure(benchmark::State& state, bool (*ours)(Job, bool), Job job) {
    const bool tls = state.range(0);
    // Called for its effect: the server and its files are ready before anything is timed.
    largeFile();
    double ourCpu = 0, theirCpu = 0, peakMb = 0;
    // std::clock() counts the processor time of this process, so the work of the nginx child stays
    // out. The peak is reset before each call, and kept only when the client is ours.
    const auto timed = [&](bool (*client)(Job, bool), double& cpu) {
        resetPeak();
        const std::clock_t start = std::clock();
        const bool ok = client(job, tls);
        cpu += static_cast<double>(std::clock() - start);
        if (client == ours) peakMb = std::max(peakMb, memoryMb("VmHWM:"));
        return ok;
    };
    beside(
        state, [&] { return timed(ours, ourCpu); }, [&] { return timed(byCurl, theirCpu); });
    // Sums over the rounds are divided: 2 s of ours against 4 s of libcurl's give 0.5, so a value
    // below 1 means that we used less.
    state.counters["cpu_ratio"] = ourCpu / theirCpu;
    state.counters["peak_mb"] = peakMb;  // of the whole program, libcurl included
}

// Every job gets two rows, tls:0 and tls:1, and measure() reads that argument as its flag.
void plainAndTls(benchmark::internal::Benchmark* run) {
    run->ArgName("tls")->Arg(0)->Arg(1)->Iterations(5)->UseManualTime()->Unit(benchmark::kMillisecond);
}

BENCHMARK_CAPTURE(measure, http_small, byHttp, kSmallCalls)->Apply(plainAndTls);
BENCHMARK_CAPTURE(measure, http_download, byHttp, kDownload)->Apply(plainAndTls);
BENCHMARK_CAPTURE(measure, http_upload, byHttp, kUpload)->Apply(plainAndTls);
BENCHMARK_CAPTURE(measure, rest_small, byRest, kSmallCalls)->Apply(plainAndTls);
BENCHMARK_CAPTURE(measure, rest_download, byRest, kDownload)->Apply(plainAndTls);
BENCHMARK_CAPTURE(measure, rest_upload, byRest, kUpload)->Apply(plainAndTls);

// Every item that is handed out is an HTTP object of its own.
void feedItems(benchmark::State& state) {
    string text = "<channel>";
    // The feed has 10,000 items and is parsed once, before the loop, so the rows show access
    // alone.
    for (int i = 0; i < kNumCalls; ++i) text += "<item><title>title</title></item>";
    ClsRss* const channel = ClsRss::createNewCls();
    channel->LoadRssString(XString((text + "</channel>").c_str()));
    for (auto _ : state) {
        XString title;
        for (int i = 0; i < channel->get_NumItems(); ++i) {
            ClsRss* const item = channel->GetItem(i);
            item->GetString(XString("title"), title);
            // GetItem() hands out an object that the caller must release, and that release is part
            // of the time.
            item->deleteSelf();
        }
    }
    channel->deleteSelf();
}
BENCHMARK(feedItems)->Unit(benchmark::kMillisecond);

}  // namespace

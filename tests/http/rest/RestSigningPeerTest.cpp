#include <regex>

#include "http/auth/ClsAuthAws.h"
#include "http/auth/ClsAuthAzureStorage.h"
#include "http/auth/ClsAuthGoogle.h"
#include "http/auth/ClsOAuth1.h"
#include "http/client/ClsHttp.h"
#include "http/client/ClsHttpRequest.h"
#include "http/client/ClsHttpResponse.h"
#include "http/oauth2/ClsOAuth2.h"
#include "http/signing/SigningText.h"
#include "RestClient.h"
#include "support/Command.h"

using std::string;

// Runs the script's check(verb, target, head, body) on each request as a server has received it.
static string judge(const std::vector<string>& requests, const string& script) {
    const TempDir dir;
    for (size_t i = 0; i < requests.size(); ++i) dir.write(std::to_string(i), requests[i]);
    dir.write("judge.py", "import http.client, urllib.parse as parse\n" + script + "\nfor i in range(" +
                              std::to_string(requests.size()) + R"():
    wire = open(str(i), 'rb'); verb, target, _ = wire.readline().decode().split(' '); head = http.client.parse_headers(wire)
    print(check(verb, target, head, wire.read()), end=' ')
)");
    string output;
    runCommand("cd " + dir.dir() + " && /usr/bin/python3 judge.py 2>&1", &output);
    return output;
}

TEST(SlowRestSigningPeer, BotocoreRecomputes) {
    const TempDir dir;
    ScriptedServer server(echo());
    RestClient rest(server.port());
    rest->put_AllowHeaderFolding(true);
    rest->AddHeader(x("x-amz-meta-a"), x("b  c " + string(90, 'd') + " e"));
    rest->AddQueryParams(x("Id.10=a%2Bb+c&Id.1=%25&e&a+b=%C3%A9"));
    std::vector<string> requests;
    for (const char* host : {"b.s3-eu-west-1.amazonaws.com", "id.execute-api.us-gov-east-1.amazonaws.com"}) {
        const Own<ClsAuthAws> aws;
        aws->put_AccessKey(x("id"));
        aws->put_SecretKey(x("secret"));
        rest->SetAuthAws(*aws);
        rest->put_Host(x(host));
        const Own<ClsStream> file, memory;
        file->put_SourceFile(x(dir.write("f", "content")));
        memory->SetSourceBytes(Bytes("content"));
        requests.insert(requests.end(), {rest.get("/a b//é/../c:d?own=*"), rest.put(*file), rest.put(*memory),
                                         rest.form(), rest.get("/a/b/..")});
        if (!aws->isS3()) continue;
        requests.push_back(rest.get("/a+b%2B?c=d+e"));
        EXPECT_TRUE(has(requests.back(), "GET /a%2Bb%2B?c=d+e"));
        aws->put_SignatureVersion(2);
        requests.push_back(rest.post("content", "/a b:c"));
    }
    rest->ClearAuth();
    rest->AddMwsSignature(x("GET"), x("/v"), x(rest.text(&ClsRest::get_Host)), x("secret"));
    requests.push_back(rest.get("/v"));
    const string s3 = "eu-west-1/s3 ", other = "us-gov-east-1/execute-api ";
    EXPECT_EQ(judge(requests, R"(
import base64, hashlib, re
from botocore import auth, awsrequest, credentials
keys = credentials.Credentials('id', 'secret')
def check(verb, target, head, body):
    url = parse.urlsplit('//h' + target); query = parse.parse_qsl(url.query, True); ours = head['Authorization']
    if not ours:
        request = awsrequest.AWSRequest(verb, 'http://' + head['Host'] + url.path)
        return auth.SigV2Auth(keys).calc_signature(request, dict(query))[1] == dict(query)['Signature']
    if ours.startswith('AWS '):
        assert base64.b64decode(head['Content-MD5']) == hashlib.md5(body).digest()
        signer = auth.HmacV1Auth(keys); date = head['Date']; signer._get_date = lambda: date
        return ours == 'AWS id:' + signer.get_signature(verb, url, head)
    region, service, names, signature = re.match('.*/(.*)/(.*)/aws4_request,SignedHeaders=(.*),Signature=(.*)', ours).groups()
    isS3 = service == 's3'
    assert head['x-amz-content-sha256'] in (hashlib.sha256(body).hexdigest(), isS3 and 'UNSIGNED-PAYLOAD')
    path = parse.quote(parse.unquote(url.path)) if isS3 else url.path
    request = awsrequest.AWSRequest(verb, 'http://h' + path, {n: head[n] for n in names.split(';')}, params=dict(query))
    request.context['timestamp'] = head['x-amz-date']
    signer = (auth.S3SigV4Auth if isS3 else auth.SigV4Auth)(keys, service, region)
    theirs = signer.signature(signer.string_to_sign(request, signer.canonical_request(request)), request)
    return theirs == signature and region + '/' + service
)"),
              s3 + s3 + s3 + s3 + s3 + s3 + "True " + other + other + other + other + other + "True ");
}

TEST(SlowRestSigningPeer, OauthlibVerifies) {
    ScriptedServer server(echo());
    RestClient rest(server.port());
    rest->put_VerboseLogging(true);
    const Own<ClsOAuth1> oauth;
    oauth->put_ConsumerKey(x("key"));
    oauth->put_ConsumerSecret(x("se,cret"));
    oauth->put_Token(x("t0ken"));
    oauth->put_TokenSecret(x("é"));
    oauth->AddParam(x("oauth_verifier"), x("v, w"));
    oauth->AddParam(x("unsent"), x("1"));
    rest->AddQueryParams(x("a=2&a=1&b+c=%2B&d[]=1&realm=r&oauth_callback=oob&oauth_token=t0ken"));
    std::vector<string> requests;
    for (const bool inQuery : {false, true}) {
        rest->SetAuthOAuth1(*oauth, inQuery);
        requests.insert(requests.end(), {rest.get("/a b?own=é"), rest.form("/?own"), rest.post("c=1")});
        EXPECT_FALSE(has(rest.log(), "t0ken")) << rest.log();
    }
    const Own<ClsHttp> http;
    const Own<ClsHttpRequest> form;
    XString text;
    http->put_OAuth1(true);
    http->put_OAuthConsumerKey(x("key"));
    http->put_OAuthConsumerSecret(x("se,cret"));
    http->put_OAuthToken(x("t0ken"));
    http->put_OAuthTokenSecret(x("é"));
    http->QuickGetStr(x(server.url("/[1]?d[]=a+b;%20c")), text, nullptr);
    requests.push_back(text.getUtf8());
    form->AddParam(x("d[]"), x("[1] 2"));
    const Own<ClsHttpResponse> response(http->PostUrlEncoded(x(server.url("/?e[]=1")), *form, nullptr));
    requests.push_back(response ? stringOf(response->getBody()) : "failed");
    EXPECT_EQ(judge(requests, R"(
from oauthlib.common import Request
from oauthlib.oauth1.rfc5849 import signature
def check(verb, target, head, body):
    form = body.decode() if head['Content-Type'] else ''
    request = Request('http://' + head['Host'] + target, verb)
    pairs = signature.collect_parameters(request.uri_query, form, head, exclude_oauth_signature=False)
    request.signature = dict(pairs)['oauth_signature']
    request.params = [pair for pair in pairs if pair[0] != 'oauth_signature']
    return signature.verify_hmac_sha1(request, 'se,cret', '\u00e9') and sum(name.startswith('oauth_') for name, _ in pairs)
)"),
              "9 9 9 9 9 9 8 8 ");
}

TEST(RestSigning, AzureSharedKeys) {
    const struct {
        const char *service, *scheme, *stringToSign;
    } cases[] = {
        {"Blob", "SharedKey",
         "POST\n\n\n2\n\nt/t\n\n\ne\n\n\n\nx-ms-a:1\nx-ms-date:D\nx-ms-version:2014-02-14\n/acct/c/a%20b\nb:1,2 "
         "3\ncomp:list"},
        {"queue", "", "POST\n\nt/t\n\nx-ms-a:1\nx-ms-date:D\nx-ms-version:2014-02-14\n/acct/c/a%20b?comp=list"},
        {"Table", "SharedKey", "POST\n\nt/t\nD\n/acct/c/a%20b?comp=list"},
        {"Table", "SharedKeyLite", "D\n/acct/c/a%20b?comp=list"},
    };
    RestClient rest("acct.example");
    for (const auto& [name, value] :
         {std::pair{"x-ms-date", "D"}, {"X-MS-A", "1"}, {"Content-Type", "t/t"}, {"If-Match", "e"}})
        rest->addHeader(name, value);
    const Own<ClsAuthAzureStorage> azure;
    rest->SetAuthAzureStorage(*azure);
    EXPECT_EQ(rest.get(), "false");
    azure->put_Account(x("acct"));
    azure->put_AccessKey(x("a2V5"));
    for (const auto& test : cases) {
        azure->put_Service(x(test.service));
        azure->put_Scheme(x(test.scheme));
        StringBuffer expected(*test.scheme ? test.scheme : "SharedKeyLite");
        expected.append(" acct:");
        appendHmacBase64(test.stringToSign, static_cast<unsigned int>(strlen(test.stringToSign)), "key",
                         _zvHash::idSha256, expected);
        EXPECT_TRUE(has(rest.post("hi", "/c/a b?comp=list&B=2+3&b=1"), expected.getString())) << test.stringToSign;
    }
    RestClient dated("acct.example");
    dated->SetAuthAzureStorage(*azure);
    EXPECT_TRUE(std::regex_search(dated.get(), std::regex("x-ms-date: .*:\\d\\d GMT\r\n")));
}

TEST(RestSigning, TokensAreReadAtEachRequest) {
    RestClient rest("h.example");
    const Own<ClsAuthGoogle> google;
    const Own<ClsOAuth2> oauth;
    rest->SetAuthGoogle(*google);
    EXPECT_EQ(rest.get(), "false");
    google->put_AccessToken(x("a\r\nX: 1"));
    EXPECT_EQ(rest.get(), "false");
    google->put_AccessToken(x("g"));
    EXPECT_TRUE(has(rest.get(), "Authorization: Bearer g\r\n"));
    rest->SetAuthOAuth2(*oauth);
    oauth->put_AccessToken(x("o"));
    oauth->put_TokenType(x("bearer"));
    EXPECT_TRUE(has(rest.get(), "Authorization: Bearer o\r\n"));
}

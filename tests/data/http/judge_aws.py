"""Lets botocore recompute the signatures of the requests (*.request) and the presigned URLs (*.url) in a folder."""
import base64, glob, hashlib, http.client, io, re, sys
from urllib.parse import parse_qsl, urlsplit
from botocore.auth import HmacV1Auth, S3SigV4Auth, S3SigV4QueryAuth
from botocore.awsrequest import AWSRequest
from botocore.credentials import Credentials

KEYS = Credentials('AKID', 'sesame')


def version2(verb, url, fields, date):
    parts = urlsplit(url)
    signer = HmacV1Auth(KEYS)
    signer._get_date = lambda: date
    bucket = parts.hostname.removesuffix('s3.test').rstrip('.')
    return signer.get_signature(verb, parts, fields, auth_path=('/' + bucket if bucket else '') + parts.path)


def version4(signer, request, timestamp):
    request.context['timestamp'] = timestamp
    return signer.signature(signer.string_to_sign(request, signer.canonical_request(request)), request)


def request_is_good(raw):
    stream = io.BytesIO(raw)
    verb, url, _ = stream.readline().decode().split(' ')
    fields, body = http.client.parse_headers(stream), stream.read()
    value = fields['Authorization']
    if fields['Content-MD5'] not in (None, base64.b64encode(hashlib.md5(body).digest()).decode()):
        return False
    if value.startswith('AWS '):
        return value == 'AWS AKID:' + version2(verb, url, fields, fields['Date'])
    names = re.search('SignedHeaders=([^,]*)', value)[1].split(';')
    request = AWSRequest(verb, url, {name: fields[name] for name in names})
    return (fields['x-amz-content-sha256'] == hashlib.sha256(body).hexdigest()
            and all(name.lower() in names for name in fields if name.lower().startswith('x-amz-'))
            and value.endswith(version4(S3SigV4Auth(KEYS, 's3', 'us-east-1'), request, fields['x-amz-date'])))


def url_is_good(raw):
    url = raw.decode()
    query = dict(parse_qsl(urlsplit(url).query))
    if 'Expires' in query:
        return query['Signature'] == version2('GET', url, http.client.HTTPMessage(), query['Expires'])
    request = AWSRequest('GET', url.split('&X-Amz-Signature=')[0])
    return query['X-Amz-Signature'] == version4(S3SigV4QueryAuth(KEYS, 's3', 'us-east-1'), request, query['X-Amz-Date'])


good = 0
for path in glob.glob(sys.argv[1] + '/*.*'):
    content = open(path, 'rb').read()
    if (url_is_good if path.endswith('.url') else request_is_good)(content):
        good += 1
    else:
        print(content)
print(good, 'good')

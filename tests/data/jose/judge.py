"""The other side, by jwcrypto: reads a job a line (JSON), and answers a line for each."""
import json
import sys

from jwcrypto import jwe, jwk, jws


def key_of(job):
    if "secret" in job:
        return jwk.JWK(kty="oct", k=job["secret"])
    return jwk.JWK.from_pem(open(job["pem"], "rb").read())


def run(job):
    key, header, token = key_of(job), json.dumps(job["header"]), job["token"]
    token = token if isinstance(token, str) else json.dumps(token)
    if "enc" in job["header"]:
        algs = jwe.default_allowed_algs + ["RSA1_5"]
        theirs, ours = jwe.JWE(b"from the judge", header, algs=algs), jwe.JWE(algs=algs)
        theirs.add_recipient(key)
    else:
        theirs, ours = jws.JWS(b'{"from":"the judge"}'), jws.JWS()
        theirs.add_signature(key, None, header)
    if token:
        ours.deserialize(token, key)
    return (ours.payload.decode() if token else "") + "\t" + theirs.serialize(compact=job["compact"])


for line in sys.stdin:
    try:
        print(run(json.loads(line)))
    except Exception as error:
        print(repr(error).replace("\n", " ") + "\t")

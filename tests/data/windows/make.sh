#!/bin/sh
# Made the files of this folder, with OpenSSL 3.0: the tests that read them run where it doesn't.
set -e
cd "$(dirname "$0")"
legacy="-provider legacy -provider default"
openssl req -x509 -newkey rsa:2048 -nodes -keyout root.key -subj "/CN=Store Test Root" -days 36500 -out root.pem
issue() {
  openssl req -x509 -newkey "$2" $3 -nodes -keyout "$1.key" -subj "/CN=Store Test $1/emailAddress=$1@store.test" \
    -CA root.pem -CAkey root.key -days 36500 -addext basicConstraints=CA:FALSE -out "$1.pem"
}
issue rsa rsa:2048
issue ec ec "-pkeyopt ec_paramgen_curve:P-256"

# A root of the same name with a key of its own, and a certificate that gives no identifier of the key that signed it.
curve="-newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes"
openssl req -x509 $curve -keyout copy.key -subj "/CN=Store Test Root" -days 36500 -addext subjectKeyIdentifier=none \
  -addext authorityKeyIdentifier=none -out copy.pem
openssl req -new $curve -keyout copied.key -subj "/CN=Store Test copied" -addext basicConstraints=CA:FALSE |
  openssl x509 -req -copy_extensions copyall -CA copy.pem -CAkey copy.key -days 36500 -out copied.pem

openssl rsa -in rsa.key -outform MSBLOB -out private.blob
openssl rsa -in rsa.key -outform MSBLOB -pubout -out public.blob
openssl rsa -in rsa.key -outform PVK -pvk-none -out plain.pvk
openssl rsa -in rsa.key -outform PVK -pvk-strong -passout pass:secret $legacy -out strong.pvk

# Without attributes: tests of these sign for themselves.
signer="-noattr -md sha256 -binary -outform DER -signer rsa.pem -inkey rsa.key"
printf content | openssl cms -sign $signer -out detached.p7s
printf content | openssl cms -sign $signer -nodetach -out opaque.p7m
printf content | openssl cms -encrypt -aes128 -binary -outform DER -out pkcs1.p7e rsa.pem
printf content | openssl cms -encrypt -aes128 -binary -outform DER -out oaep.p7e -recip rsa.pem \
  -keyopt rsa_padding_mode:oaep -keyopt rsa_oaep_md:sha256
printf content | openssl dgst -sha256 -sign rsa.key -out sha256.sig
rm root.key copy.key copied.key

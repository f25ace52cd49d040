#pragma once

#include <mutex>

#include "http/ClientSupport.h"

// A client whose requests for any bucket's host go to a scripted proxy, which keeps them.
struct StandInService {
    explicit StandInService(int signatureVersion = 4)
        : proxy([this](Conversation& c) {
              for (string request; !(request = c.readHttpMessage()).empty();) {
                  const std::lock_guard<std::mutex> lock(mutex);
                  requests.push_back(request);
                  const string answer =
                      answers.empty() ? response(request[0] == 'D' ? "204 Gone" : "200 OK") : answers.front();
                  if (!answers.empty()) answers.erase(answers.begin());
                  if (!c.send(answer) || has(answer, "Connection: close")) return;
              }
          }) {
        http.setProxyHostnameAndPort(proxy.address().c_str());
        http.put_S3Ssl(false);
        http.put_AwsEndpoint(X("s3.test:9000"));
        http.put_AwsAccessKey(X("AKID"));
        http.put_AwsSecretKey(X("sesame"));
        http.put_AwsSignatureVersion(signatureVersion);
    }
    void willAnswer(const std::vector<string>& texts) {
        const std::lock_guard<std::mutex> lock(mutex);
        answers = texts;
        requests.clear();
    }

    std::mutex mutex;
    std::vector<string> answers, requests;
    ScriptedServer proxy;
    ClsHttp http;
};

#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>

#include "core/progress/ProgressEvent.h"
#include "core/strings/StringBuffer.h"
#include "http/oauth2/RedirectListener.h"

class ClsOAuth2;

// Lets a flag stop the calls that get it.
class OAuth2ProgressEvent : public ProgressEvent {
  public:
    explicit OAuth2ProgressEvent(const std::atomic<bool>& cancelled) : m_cancelled(cancelled) {}
    void pevAbortCheck(bool& abort) override { abort = m_cancelled; }

  private:
    const std::atomic<bool>& m_cancelled;
};

// What belongs to one StartAuth. Its thread holds a reference, and so does the object until the next flow begins, which
// an old thread that is slow to end therefore can't disturb.
class OAuth2Flow : public RefCountedObject {
  public:
    explicit OAuth2Flow(ClsOAuth2& object) : owner(object) { codeVerifier.setSecureBuf(true); }

    void markEnded() {
        const std::lock_guard<std::mutex> lock(m_mutex);
        m_hasEnded = true;
        m_ended.notify_all();
    }
    void waitForEnd(int maxWaitMs) {
        std::unique_lock<std::mutex> lock(m_mutex);
        m_ended.wait_for(lock, std::chrono::milliseconds(maxWaitMs), [this] { return m_hasEnded; });
    }

    ClsOAuth2& owner;  // the thread has a reference
    std::atomic<bool> cancelled{false};
    // StartAuth sets these before the thread starts; afterwards nobody changes them.
    StringBuffer stateValue;
    StringBuffer codeVerifier;  // empty without PKCE
    StringBuffer redirectUri;   // empty when the authorization URL has none
    RedirectListener listener;  // StartAuth opens it; once the thread runs, only the thread uses it

  private:
    std::mutex m_mutex;
    std::condition_variable m_ended;
    bool m_hasEnded = false;
};

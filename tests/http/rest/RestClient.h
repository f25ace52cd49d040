#pragma once

#include "http/rest/ClsRest.h"
#include "http/TestClient.h"
#include "objects/ClsBinData.h"
#include "objects/stream/ClsStream.h"
#include "support/Texts.h"

// A new implementation object until the end of the scope.
template <typename Object>
class Own {
  public:
    explicit Own(Object* object = Object::createNewCls()) : m_object(object) {}
    Own(const Own&) = delete;
    ~Own() {
        if (m_object) m_object->deleteSelf();
    }
    Object* operator->() const { return m_object; }
    Object& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }

    template <typename Getter>
    std::string text(Getter getter) const {
        XString out;
        (m_object->*getter)(out);
        return out.getUtf8();
    }
    std::string log() const { return text(&Object::get_LastErrorText); }

  private:
    Object* const m_object;
};

struct RestClient : Own<ClsRest> {
    explicit RestClient(int port, bool autoReconnect = true) {
        EXPECT_TRUE((*this)->Connect(x("127.0.0.1"), port, false, autoReconnect, nullptr));
    }
    explicit RestClient(const char* pretendedHost) {
        (*this)->put_DebugMode(true);
        (*this)->Connect(x(pretendedHost), 443, true, false, nullptr);
    }

    // These answer the response, or in DebugMode the request; "false" after a failure.
    std::string get(const std::string& path = "/", const char* verb = "GET") {
        return result((*this)->FullRequestNoBody(x(verb), x(path), out, nullptr));
    }
    std::string post(const std::string& text, const std::string& path = "/") {
        return result((*this)->FullRequestString(x("POST"), x(path), x(text), out, nullptr));
    }
    std::string put(ClsStream& stream, const std::string& path = "/") {
        return result((*this)->FullRequestStream(x("PUT"), x(path), stream, out, nullptr));
    }
    std::string form(const std::string& path = "/") {
        return result((*this)->FullRequestFormUrlEncoded(x("POST"), x(path), out, nullptr));
    }
    std::string result(bool ok) {
        const Own<ClsBinData> request;
        if (!ok) return "false";
        return (*this)->get_DebugMode() && (*this)->GetLastDebugRequest(*request) ? stringOf(request->m_data)
                                                                                  : out.getUtf8();
    }

    XString out;
};

#pragma once

#include "api/frame/Wrapper.h"

// The handwritten handles' members, in a line each: they call a member of the implementation object with the arguments
// that follow it. An empty handle calls nothing and answers false, or as stated.

// Properties and questions, which leave LastMethodSuccess as it is.
template <class Cls, class Member, class Value, class... Args>
Value valueOf(const ZvHandle& self, Member Cls::*member, Value missing, const Args&... args) {
    Cls* impl = implOf<Cls>(self);
    return impl && areWhole(args...) ? (impl->*member)(args...) : missing;
}
template <class Cls, class Member, class Value>
void putValue(const ZvHandle& self, Member Cls::*member, const Value& value) {
    Cls* impl = implOf<Cls>(self);
    if (impl && areWhole(value)) (impl->*member)(value);
}

// Methods that can't fail.
template <class Cls, class Member, class... Args>
void perform(const ZvHandle& self, Member Cls::*member, const Args&... args) {
    const MemoryWatch memory;
    Cls* impl = startCall<Cls>(self, true);
    if (!impl) return;
    if (areWhole(args...))
        (impl->*member)(args...);
    else
        refuseCall(*impl);
    endVoid(*impl, memory);
}

// Methods whose result says whether they succeeded; the second kind fills a ZvString or a ZvByteData.
template <class Cls, class Member, class... Args>
bool attempt(const ZvHandle& self, Member Cls::*member, Args&&... args) {
    const MemoryWatch memory;
    Cls* impl = startCall<Cls>(self);
    return impl && areWhole(args...) && endCall(*impl, memory, (impl->*member)(args...));
}
template <class Cls, class Member, class Out, class... Args>
bool fill(Out& out, const ZvHandle& self, Member Cls::*member, const Args&... args) {
    return out.getImpl() && attempt(self, member, args..., *out.getImpl());
}

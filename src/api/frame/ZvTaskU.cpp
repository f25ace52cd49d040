#include "zelvane/ZvTaskU.h"

#include "api/frame/Wrapper.h"
#include "objects/ClsTask.h"

// Written by hand until the generator makes it: the pattern of an exported class.

ZvTaskU::ZvTaskU() : ZvUtf16Base(ClsTask::createNewCls()) {}
ZvTaskU::~ZvTaskU() = default;
ZvTaskU* ZvTaskU::createNew() { return new (std::nothrow) ZvTaskU; }

bool ZvTaskU::get_Finished() const {
    ClsTask* impl = implOf<ClsTask>(*this);
    return impl && impl->get_Finished();
}

int ZvTaskU::get_HeartbeatMs() const {
    ClsTask* impl = implOf<ClsTask>(*this);
    return impl ? impl->get_HeartbeatMs() : -1;
}

void ZvTaskU::put_HeartbeatMs(int newVal) {
    if (ClsTask* impl = implOf<ClsTask>(*this)) impl->put_HeartbeatMs(newVal);
}

bool ZvTaskU::get_Inert() const {
    ClsTask* impl = implOf<ClsTask>(*this);
    return impl && impl->get_Inert();
}

bool ZvTaskU::get_KeepProgressLog() const {
    ClsTask* impl = implOf<ClsTask>(*this);
    return impl && impl->get_KeepProgressLog();
}

void ZvTaskU::put_KeepProgressLog(bool newVal) {
    if (ClsTask* impl = implOf<ClsTask>(*this)) impl->put_KeepProgressLog(newVal);
}

bool ZvTaskU::get_Live() const {
    ClsTask* impl = implOf<ClsTask>(*this);
    return impl && impl->get_Live();
}

int ZvTaskU::get_PercentDone() const {
    ClsTask* impl = implOf<ClsTask>(*this);
    return impl ? impl->get_PercentDone() : -1;
}

int ZvTaskU::get_ProgressLogSize() const {
    ClsTask* impl = implOf<ClsTask>(*this);
    return impl ? impl->get_ProgressLogSize() : -1;
}

void ZvTaskU::get_ResultErrorText(ZvString& str) const {
    ClsTask* impl = implOf<ClsTask>(*this);
    XString* strText = emptied(str);
    if (impl && strText) impl->get_ResultErrorText(*strText);
}

const uint16_t* ZvTaskU::resultErrorText() {
    ZvString* slot = nextResult();
    if (!slot) return nullptr;
    get_ResultErrorText(*slot);
    return slot->getUtf16();
}

void ZvTaskU::get_ResultType(ZvString& str) const {
    ClsTask* impl = implOf<ClsTask>(*this);
    XString* strText = emptied(str);
    if (impl && strText) impl->get_ResultType(*strText);
}

const uint16_t* ZvTaskU::resultType() {
    ZvString* slot = nextResult();
    if (!slot) return nullptr;
    get_ResultType(*slot);
    return slot->getUtf16();
}

void ZvTaskU::get_Status(ZvString& str) const {
    ClsTask* impl = implOf<ClsTask>(*this);
    XString* strText = emptied(str);
    if (impl && strText) impl->get_Status(*strText);
}

const uint16_t* ZvTaskU::status() {
    ZvString* slot = nextResult();
    if (!slot) return nullptr;
    get_Status(*slot);
    return slot->getUtf16();
}

int ZvTaskU::get_StatusInt() const {
    ClsTask* impl = implOf<ClsTask>(*this);
    return impl ? impl->get_StatusInt() : -1;
}

int ZvTaskU::get_TaskId() const {
    ClsTask* impl = implOf<ClsTask>(*this);
    return impl ? impl->get_TaskId() : -1;
}

bool ZvTaskU::get_TaskSuccess() const {
    ClsTask* impl = implOf<ClsTask>(*this);
    return impl && impl->get_TaskSuccess();
}

void ZvTaskU::get_UserData(ZvString& str) const {
    ClsTask* impl = implOf<ClsTask>(*this);
    XString* strText = emptied(str);
    if (impl && strText) impl->get_UserData(*strText);
}

const uint16_t* ZvTaskU::userData() {
    ZvString* slot = nextResult();
    if (!slot) return nullptr;
    get_UserData(*slot);
    return slot->getUtf16();
}

void ZvTaskU::put_UserData(const uint16_t* newVal) {
    if (ClsTask* impl = implOf<ClsTask>(*this)) impl->put_UserData(TextArg(newVal));
}

bool ZvTaskU::Cancel() {
    ClsTask* impl = implOf<ClsTask>(*this);
    return impl && impl->Cancel();
}

void ZvTaskU::ClearProgressLog() {
    if (ClsTask* impl = startCall<ClsTask>(*this, true)) impl->ClearProgressLog();
}

bool ZvTaskU::CopyResultBytes(ZvByteData& outBytes) {
    ClsTask* impl = startCall<ClsTask>(*this);
    DataBuffer* outBytesData = outBytes.getImpl();
    return impl && outBytesData && endCall(*impl, impl->CopyResultBytes(*outBytesData));
}

bool ZvTaskU::GetResultBool() {
    ClsTask* impl = implOf<ClsTask>(*this);
    return impl && impl->GetResultBool();
}

bool ZvTaskU::GetResultBytes(ZvByteData& outBytes) {
    ClsTask* impl = startCall<ClsTask>(*this);
    DataBuffer* outBytesData = outBytes.getImpl();
    return impl && outBytesData && endCall(*impl, impl->GetResultBytes(*outBytesData));
}

int ZvTaskU::GetResultInt() {
    ClsTask* impl = implOf<ClsTask>(*this);
    return impl ? impl->GetResultInt() : -1;
}

bool ZvTaskU::GetResultString(ZvString& outStr) {
    ClsTask* impl = startCall<ClsTask>(*this);
    XString* outStrText = outStr.getImpl();
    return impl && outStrText && endCall(*impl, impl->GetResultString(*outStrText));
}

const uint16_t* ZvTaskU::getResultString() {
    ZvString* slot = nextResult();
    return slot && GetResultString(*slot) ? slot->getUtf16() : nullptr;
}
const uint16_t* ZvTaskU::resultString() { return getResultString(); }

bool ZvTaskU::ProgressInfoName(int index, ZvString& outStr) {
    ClsTask* impl = startCall<ClsTask>(*this);
    XString* outStrText = outStr.getImpl();
    return impl && outStrText && endCall(*impl, impl->ProgressInfoName(index, *outStrText));
}

const uint16_t* ZvTaskU::progressInfoName(int index) {
    ZvString* slot = nextResult();
    return slot && ProgressInfoName(index, *slot) ? slot->getUtf16() : nullptr;
}

bool ZvTaskU::ProgressInfoValue(int index, ZvString& outStr) {
    ClsTask* impl = startCall<ClsTask>(*this);
    XString* outStrText = outStr.getImpl();
    return impl && outStrText && endCall(*impl, impl->ProgressInfoValue(index, *outStrText));
}

const uint16_t* ZvTaskU::progressInfoValue(int index) {
    ZvString* slot = nextResult();
    return slot && ProgressInfoValue(index, *slot) ? slot->getUtf16() : nullptr;
}

void ZvTaskU::RemoveProgressInfo(int index) {
    if (ClsTask* impl = startCall<ClsTask>(*this, true)) impl->RemoveProgressInfo(index);
}

bool ZvTaskU::Run() {
    ClsTask* impl = startCall<ClsTask>(*this);
    return impl && endCall(*impl, impl->Run());
}

bool ZvTaskU::RunSynchronously() {
    ClsTask* impl = startCall<ClsTask>(*this);
    return impl && endCall(*impl, impl->RunSynchronously());
}

void ZvTaskU::SleepMs(int numMs) {
    if (ClsTask* impl = startCall<ClsTask>(*this, true)) impl->SleepMs(numMs);
}

bool ZvTaskU::Wait(int maxWaitMs) {
    ClsTask* impl = startCall<ClsTask>(*this);
    return impl && endCall(*impl, impl->Wait(maxWaitMs));
}

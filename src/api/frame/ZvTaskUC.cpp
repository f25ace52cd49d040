#include "zelvane/c/ZvTaskU.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvTaskU.h"

// Written by hand until the generator makes it: the pattern of a class's C functions.

ZvTaskU* ZvTaskU_CreateW() { return ZvTaskU::createNew(); }
void ZvTaskU_DisposeW(ZvTaskU* self) { delete self; }

void ZvTaskU_getDebugLogFilePathW(ZvTaskU* self, ZvString* out) {
    if (self && out) self->get_DebugLogFilePath(*out);
}
const uint16_t* ZvTaskU_debugLogFilePathW(ZvTaskU* self) { return self ? self->debugLogFilePath() : nullptr; }
void ZvTaskU_putDebugLogFilePathW(ZvTaskU* self, const uint16_t* path) {
    if (self) self->put_DebugLogFilePath(path);
}
void ZvTaskU_getLastErrorHtmlW(ZvTaskU* self, ZvString* out) {
    if (self && out) self->LastErrorHtml(*out);
}
const uint16_t* ZvTaskU_lastErrorHtmlW(ZvTaskU* self) { return self ? self->lastErrorHtml() : nullptr; }
void ZvTaskU_getLastErrorTextW(ZvTaskU* self, ZvString* out) {
    if (self && out) self->LastErrorText(*out);
}
const uint16_t* ZvTaskU_lastErrorTextW(ZvTaskU* self) { return self ? self->lastErrorText() : nullptr; }
void ZvTaskU_getLastErrorXmlW(ZvTaskU* self, ZvString* out) {
    if (self && out) self->LastErrorXml(*out);
}
const uint16_t* ZvTaskU_lastErrorXmlW(ZvTaskU* self) { return self ? self->lastErrorXml() : nullptr; }
int ZvTaskU_getLastMethodSuccessW(ZvTaskU* self) { return self && self->get_LastMethodSuccess(); }
void ZvTaskU_putLastMethodSuccessW(ZvTaskU* self, int success) {
    if (self) self->put_LastMethodSuccess(success != 0);
}
int ZvTaskU_getVerboseLoggingW(ZvTaskU* self) { return self && self->get_VerboseLogging(); }
void ZvTaskU_putVerboseLoggingW(ZvTaskU* self, int verbose) {
    if (self) self->put_VerboseLogging(verbose != 0);
}
void ZvTaskU_getVersionW(ZvTaskU* self, ZvString* out) {
    if (self && out) self->get_Version(*out);
}
const uint16_t* ZvTaskU_versionW(ZvTaskU* self) { return self ? self->version() : nullptr; }
int ZvTaskU_SaveLastErrorW(ZvTaskU* self, const uint16_t* path) { return self && self->SaveLastError(path); }

int ZvTaskU_getFinishedW(ZvTaskU* self) { return self && self->get_Finished(); }
int ZvTaskU_getHeartbeatMsW(ZvTaskU* self) { return self ? self->get_HeartbeatMs() : -1; }
void ZvTaskU_putHeartbeatMsW(ZvTaskU* self, int newVal) {
    if (self) self->put_HeartbeatMs(newVal);
}
int ZvTaskU_getInertW(ZvTaskU* self) { return self && self->get_Inert(); }
int ZvTaskU_getKeepProgressLogW(ZvTaskU* self) { return self && self->get_KeepProgressLog(); }
void ZvTaskU_putKeepProgressLogW(ZvTaskU* self, int newVal) {
    if (self) self->put_KeepProgressLog(newVal != 0);
}
int ZvTaskU_getLiveW(ZvTaskU* self) { return self && self->get_Live(); }
int ZvTaskU_getPercentDoneW(ZvTaskU* self) { return self ? self->get_PercentDone() : -1; }
int ZvTaskU_getProgressLogSizeW(ZvTaskU* self) { return self ? self->get_ProgressLogSize() : -1; }
void ZvTaskU_getResultErrorTextW(ZvTaskU* self, ZvString* out) {
    if (self && out) self->get_ResultErrorText(*out);
}
const uint16_t* ZvTaskU_resultErrorTextW(ZvTaskU* self) { return self ? self->resultErrorText() : nullptr; }
void ZvTaskU_getResultTypeW(ZvTaskU* self, ZvString* out) {
    if (self && out) self->get_ResultType(*out);
}
const uint16_t* ZvTaskU_resultTypeW(ZvTaskU* self) { return self ? self->resultType() : nullptr; }
void ZvTaskU_getStatusW(ZvTaskU* self, ZvString* out) {
    if (self && out) self->get_Status(*out);
}
const uint16_t* ZvTaskU_statusW(ZvTaskU* self) { return self ? self->status() : nullptr; }
int ZvTaskU_getStatusIntW(ZvTaskU* self) { return self ? self->get_StatusInt() : -1; }
int ZvTaskU_getTaskIdW(ZvTaskU* self) { return self ? self->get_TaskId() : -1; }
int ZvTaskU_getTaskSuccessW(ZvTaskU* self) { return self && self->get_TaskSuccess(); }
void ZvTaskU_getUserDataW(ZvTaskU* self, ZvString* out) {
    if (self && out) self->get_UserData(*out);
}
const uint16_t* ZvTaskU_userDataW(ZvTaskU* self) { return self ? self->userData() : nullptr; }
void ZvTaskU_putUserDataW(ZvTaskU* self, const uint16_t* newVal) {
    if (self) self->put_UserData(newVal);
}

int ZvTaskU_CancelW(ZvTaskU* self) { return self && self->Cancel(); }
void ZvTaskU_ClearProgressLogW(ZvTaskU* self) {
    if (self) self->ClearProgressLog();
}
int ZvTaskU_CopyResultBytesW(ZvTaskU* self, ZvByteData* outBytes) {
    return self && outBytes && self->CopyResultBytes(*outBytes);
}
int ZvTaskU_GetResultBoolW(ZvTaskU* self) { return self && self->GetResultBool(); }
int ZvTaskU_GetResultBytesW(ZvTaskU* self, ZvByteData* outBytes) {
    return self && outBytes && self->GetResultBytes(*outBytes);
}
int ZvTaskU_GetResultIntW(ZvTaskU* self) { return self ? self->GetResultInt() : -1; }
int ZvTaskU_GetResultStringW(ZvTaskU* self, ZvString* outStr) {
    return self && outStr && self->GetResultString(*outStr);
}
const uint16_t* ZvTaskU_getResultStringW(ZvTaskU* self) { return self ? self->getResultString() : nullptr; }
int ZvTaskU_ProgressInfoNameW(ZvTaskU* self, int index, ZvString* outStr) {
    return self && outStr && self->ProgressInfoName(index, *outStr);
}
const uint16_t* ZvTaskU_progressInfoNameW(ZvTaskU* self, int index) {
    return self ? self->progressInfoName(index) : nullptr;
}
int ZvTaskU_ProgressInfoValueW(ZvTaskU* self, int index, ZvString* outStr) {
    return self && outStr && self->ProgressInfoValue(index, *outStr);
}
const uint16_t* ZvTaskU_progressInfoValueW(ZvTaskU* self, int index) {
    return self ? self->progressInfoValue(index) : nullptr;
}
void ZvTaskU_RemoveProgressInfoW(ZvTaskU* self, int index) {
    if (self) self->RemoveProgressInfo(index);
}
int ZvTaskU_RunW(ZvTaskU* self) { return self && self->Run(); }
int ZvTaskU_RunSynchronouslyW(ZvTaskU* self) { return self && self->RunSynchronously(); }
void ZvTaskU_SleepMsW(ZvTaskU* self, int numMs) {
    if (self) self->SleepMs(numMs);
}
int ZvTaskU_WaitW(ZvTaskU* self, int maxWaitMs) { return self && self->Wait(maxWaitMs); }

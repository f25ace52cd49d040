/*
 * Lets C programs start a background call, follow it, and fetch its result. A task is run, then
 * watched by polling its state or by waiting for it, and its result is read by the function that
 * fits the result's type. Texts come out in two ways: into a ZvString of the caller, or as a
 * pointer that the task owns. Yes-or-no values are plain int here, which is the same type as
 * ZvBool.
 */
#pragma once

#include "zelvane/c/ZvTypes.h"

// Written by hand until the generator makes it: the pattern of a class's C functions.

// The C functions of ZvTaskU, a call that runs in the background. <zelvane/ZvTaskU.h> says what each member does.

ZV_CLASS(ZvTaskU);

#ifdef __cplusplus
extern "C" {
#endif

ZV_API ZvTaskU* ZvTaskU_CreateW(void);
ZV_API void ZvTaskU_DisposeW(ZvTaskU* self);

ZV_API void ZvTaskU_getDebugLogFilePathW(ZvTaskU* self, ZvString* out);
// Copy a text that must outlast the task or many further calls; the pointer is only borrowed.
ZV_API const uint16_t* ZvTaskU_debugLogFilePathW(ZvTaskU* self);
ZV_API void ZvTaskU_putDebugLogFilePathW(ZvTaskU* self, const uint16_t* path);
ZV_API void ZvTaskU_getLastErrorHtmlW(ZvTaskU* self, ZvString* out);
ZV_API const uint16_t* ZvTaskU_lastErrorHtmlW(ZvTaskU* self);
ZV_API void ZvTaskU_getLastErrorTextW(ZvTaskU* self, ZvString* out);
ZV_API const uint16_t* ZvTaskU_lastErrorTextW(ZvTaskU* self);
ZV_API void ZvTaskU_getLastErrorXmlW(ZvTaskU* self, ZvString* out);
ZV_API const uint16_t* ZvTaskU_lastErrorXmlW(ZvTaskU* self);
ZV_API int ZvTaskU_getLastMethodSuccessW(ZvTaskU* self);
ZV_API void ZvTaskU_putLastMethodSuccessW(ZvTaskU* self, int success);
ZV_API int ZvTaskU_getVerboseLoggingW(ZvTaskU* self);
ZV_API void ZvTaskU_putVerboseLoggingW(ZvTaskU* self, int verbose);
ZV_API void ZvTaskU_getVersionW(ZvTaskU* self, ZvString* out);
ZV_API const uint16_t* ZvTaskU_versionW(ZvTaskU* self);
ZV_API int ZvTaskU_SaveLastErrorW(ZvTaskU* self, const uint16_t* path);

ZV_API int ZvTaskU_getFinishedW(ZvTaskU* self);
ZV_API int ZvTaskU_getHeartbeatMsW(ZvTaskU* self);
ZV_API void ZvTaskU_putHeartbeatMsW(ZvTaskU* self, int newVal);
ZV_API int ZvTaskU_getInertW(ZvTaskU* self);
ZV_API int ZvTaskU_getKeepProgressLogW(ZvTaskU* self);
ZV_API void ZvTaskU_putKeepProgressLogW(ZvTaskU* self, int newVal);
ZV_API int ZvTaskU_getLiveW(ZvTaskU* self);
ZV_API int ZvTaskU_getPercentDoneW(ZvTaskU* self);
ZV_API int ZvTaskU_getProgressLogSizeW(ZvTaskU* self);
ZV_API void ZvTaskU_getResultErrorTextW(ZvTaskU* self, ZvString* out);
ZV_API const uint16_t* ZvTaskU_resultErrorTextW(ZvTaskU* self);
ZV_API void ZvTaskU_getResultTypeW(ZvTaskU* self, ZvString* out);
ZV_API const uint16_t* ZvTaskU_resultTypeW(ZvTaskU* self);
ZV_API void ZvTaskU_getStatusW(ZvTaskU* self, ZvString* out);
ZV_API const uint16_t* ZvTaskU_statusW(ZvTaskU* self);
ZV_API int ZvTaskU_getStatusIntW(ZvTaskU* self);
ZV_API int ZvTaskU_getTaskIdW(ZvTaskU* self);
ZV_API int ZvTaskU_getTaskSuccessW(ZvTaskU* self);
ZV_API void ZvTaskU_getUserDataW(ZvTaskU* self, ZvString* out);
ZV_API const uint16_t* ZvTaskU_userDataW(ZvTaskU* self);
ZV_API void ZvTaskU_putUserDataW(ZvTaskU* self, const uint16_t* newVal);

// A program that frees its data in TaskIdCompleted must also free it when it cancels a task that
// still waits in the queue, as no such event comes then.
ZV_API int ZvTaskU_CancelW(ZvTaskU* self);
ZV_API void ZvTaskU_ClearProgressLogW(ZvTaskU* self);
ZV_API int ZvTaskU_CopyResultBytesW(ZvTaskU* self, ZvByteData* outBytes);
// A 0 can be the call's own answer, so it doesn't prove by itself that the task failed.
ZV_API int ZvTaskU_GetResultBoolW(ZvTaskU* self);
ZV_API int ZvTaskU_GetResultBytesW(ZvTaskU* self, ZvByteData* outBytes);
ZV_API int ZvTaskU_GetResultIntW(ZvTaskU* self);
ZV_API int ZvTaskU_GetResultStringW(ZvTaskU* self, ZvString* outStr);
// Differs from GetResultStringW in the case of one letter only, so a binding for a language that
// ignores case must rename one of them.
ZV_API const uint16_t* ZvTaskU_getResultStringW(ZvTaskU* self);
ZV_API int ZvTaskU_ProgressInfoNameW(ZvTaskU* self, int index, ZvString* outStr);
ZV_API const uint16_t* ZvTaskU_progressInfoNameW(ZvTaskU* self, int index);
ZV_API int ZvTaskU_ProgressInfoValueW(ZvTaskU* self, int index, ZvString* outStr);
ZV_API const uint16_t* ZvTaskU_progressInfoValueW(ZvTaskU* self, int index);
ZV_API void ZvTaskU_RemoveProgressInfoW(ZvTaskU* self, int index);
ZV_API int ZvTaskU_RunW(ZvTaskU* self);
ZV_API int ZvTaskU_RunSynchronouslyW(ZvTaskU* self);
ZV_API void ZvTaskU_SleepMsW(ZvTaskU* self, int numMs);
// A 0 doesn't prove that the time ran out: within TaskIdCompleted the answer is 0 as well.
ZV_API int ZvTaskU_WaitW(ZvTaskU* self, int maxWaitMs);

#ifdef __cplusplus
}
#endif

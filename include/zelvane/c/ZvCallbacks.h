#pragma once

#include "zelvane/c/ZvTypes.h"

// The functions that a C program can set for the events of an object: what each receives. They run on the thread that
// does the work, one at a time for each object. Texts are valid during the call only. To answer yes, write a 1 to where
// the last argument points; there is a 0 before. A byteCount is a running total, over HTTP that of the connection,
// which may serve several requests.
//
// For bindings to other languages:
// - A function pointer must stay valid until the object's Dispose function has returned, or the next setFn call for the
//   same event. Both wait for a callback that is running: one that hands its work to the disposing thread, and waits
//   for that, never ends. So where callbacks run on the main thread of your language, disposing an object there while a
//   task runs waits for ever, and so do a finalizer and ZvZipU_lastErrorTextW and its like: let another thread do it.
// - A callback must return normally, without an exception or a long jump. Before your language's runtime ends, dispose
//   the objects or set their functions to null. (A thread that the runtime ends within a callback, by pthread_exit,
//   ends the call or the task with it.)
// - Ruby's Fiddle, Perl, PHP and LuaJIT can't be called on a task's thread. Set no functions there for an object whose
//   tasks run, and ask ZvTaskU_getPercentDoneW instead.
// - A runtime that waits for all threads at its end, as Mono does for those that have called back, needs
//   ZvGlobalU_FinalizeThreadPoolW before it.
// - A callback may set the functions of the object that it comes from, and its AbortCurrent, but not dispose it.
// - TaskIdCompleted can read the task's result, but not run, cancel or wait for it: ZvTaskU_WaitW is false there.
// - A task that is canceled while it waits in the queue reports no TaskIdCompleted. That of any other may come shortly
//   after ZvTaskU_WaitW has returned, and not at all when the object is disposed by then.
// - Where a finalizer disposes of objects, keep each alive until the call has returned and its text is copied, or the
//   program crashes: by runtime.KeepAlive in Go, Reference.reachabilityFence in Java, GC.KeepAlive in C#.

// ---- Every class with events ----
typedef void (*ZvAbortCheckFn)(ZvBool* abort);
typedef void (*ZvPercentDoneFn)(int percentDone, ZvBool* abort);
typedef void (*ZvProgressInfoFn)(const uint16_t* name, const uint16_t* value);
typedef void (*ZvTaskIdCompletedFn)(int taskId);
typedef void (*ZvTextDataFn)(const uint16_t* text);

// ---- Transfers ----
typedef void (*ZvUploadRateFn)(int64_t byteCount, uint32_t bytesPerSec);
typedef void (*ZvDownloadRateFn)(int64_t byteCount, uint32_t bytesPerSec);
typedef void (*ZvSendRateFn)(int64_t byteCount, uint32_t bytesPerSec);
typedef void (*ZvReceiveRateFn)(int64_t byteCount, uint32_t bytesPerSec);

// ---- FTP ----
// From GetFile, these two get the local path.
typedef void (*ZvBeginDownloadFileFn)(const uint16_t* remotePath, ZvBool* skip);
typedef void (*ZvEndDownloadFileFn)(const uint16_t* remotePath, int64_t byteCount);
typedef void (*ZvVerifyDownloadDirFn)(const uint16_t* remotePath, ZvBool* skip);
typedef void (*ZvBeginUploadFileFn)(const uint16_t* localPath, ZvBool* skip);
typedef void (*ZvEndUploadFileFn)(const uint16_t* localPath, int64_t byteCount);
// From CreatePlan, this one gets the local path.
typedef void (*ZvVerifyUploadDirFn)(const uint16_t* remotePath, ZvBool* skip);
typedef void (*ZvVerifyDeleteDirFn)(const uint16_t* remotePath, ZvBool* skip);
typedef void (*ZvVerifyDeleteFileFn)(const uint16_t* remotePath, ZvBool* skip);

// ---- HTTP ----
typedef void (*ZvHttpRedirectFn)(const uint16_t* oldUrl, const uint16_t* newUrl, ZvBool* abort);
typedef void (*ZvHttpChunkedFn)(void);
typedef void (*ZvHttpBeginReceiveFn)(void);
typedef void (*ZvHttpEndReceiveFn)(ZvBool success);
typedef void (*ZvHttpBeginSendFn)(void);
typedef void (*ZvHttpEndSendFn)(ZvBool success);

// ---- Mail ----
typedef void (*ZvEmailReceivedFn)(const uint16_t* subject, const uint16_t* fromAddr, const uint16_t* fromName,
                                  const uint16_t* returnPath, const uint16_t* date, const uint16_t* uidl,
                                  int sizeInBytes);

// ---- TAR and ZIP archives ----
typedef void (*ZvNextTarFileFn)(const uint16_t* path, int64_t size, ZvBool isDirectory, ZvBool* skip);
typedef void (*ZvToBeAddedFn)(const uint16_t* path, int64_t fileSize, ZvBool* exclude);
typedef void (*ZvDirToBeAddedFn)(const uint16_t* path, ZvBool* exclude);
typedef void (*ZvFileAddedFn)(const uint16_t* path, int64_t fileSize, ZvBool* abort);
typedef void (*ZvToBeZippedFn)(const uint16_t* path, int64_t fileSize, ZvBool* exclude);
typedef void (*ZvFileZippedFn)(const uint16_t* path, int64_t fileSize, int64_t compressedSize, ZvBool* abort);
typedef void (*ZvToBeUnzippedFn)(const uint16_t* path, int64_t compressedSize, int64_t fileSize, ZvBool* exclude);
typedef void (*ZvFileUnzippedFn)(const uint16_t* path, int64_t compressedSize, int64_t fileSize, ZvBool* abort);
typedef void (*ZvSkippedForUnzipFn)(const uint16_t* path, int64_t compressedSize, int64_t fileSize, ZvBool isDirectory);
typedef void (*ZvAddFilesBeginFn)(void);
typedef void (*ZvAddFilesEndFn)(void);
typedef void (*ZvWriteZipBeginFn)(void);
typedef void (*ZvWriteZipEndFn)(void);
typedef void (*ZvUnzipBeginFn)(void);
typedef void (*ZvUnzipEndFn)(void);

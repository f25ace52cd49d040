#pragma once

#include <cstdio>

class LogBase;
class StringBuffer;
class XString;
struct FileStatus;

// The system's calls beneath FileSys and ZelvaneHandle, which everybody else uses. Paths are UTF-8. Nothing is logged:
// a failure leaves its reason in errno, and for LogLastErrorOS.
namespace SystemFiles {

// That reason, the error and the path, and all three as the cause.
void logFailure(const char* error, const char* pathName, const XString& path, LogBase& log);

// ---- By path

// For reading and writing. A missing file is created with that mode; with mustBeNew, whatever has the name is a
// failure.
FILE* openOrCreate(const char* path, bool mustBeNew, int mode);
// A new file with all its content at once, in fewer steps than by a name beside its place. False when something has the
// name, where the system has no such way, and when it fails: then nothing is there.
bool createWhole(const char* path, int mode, const void* data, unsigned int n);
// An empty directory, too. On Windows it may wait half a second for others who hold the file; errno is EBUSY when they
// go on to.
bool remove(const char* path, bool waits = true);
// What Windows keeps from being removed because it is marked so. Always false on Linux, where no file is kept by that.
bool removeReadOnly(const char* path);
// Also to another file system. An existing target is replaced at once or not at all.
bool rename(const char* from, const char* to);
// Gives a new file the owner and rights of an old one. False when it still couldn't take that one's place unnoticed:
// the old one is a link, has other names or attributes, or may not be written. One that somebody else has replaced
// since it was opened is no hindrance.
bool imitate(const char* old, const char* successor);
// Never on Windows, where rights don't hang on the owner.
bool belongsToOther(const char* path);
// Gives a file the group of an old one; false where the system forbids it.
bool takeGroup(const char* old, const char* successor);
// Of the attributes of Windows: read-only, hidden, system and archive. Linux has none.
bool setAttributes(const char* path, unsigned int attributes);
bool makeDirectory(const char* path);
bool removeDirectory(const char* path);
bool setCurrentDirectory(const char* path);
bool appendCurrentDirectory(StringBuffer& out);
void appendTemporaryDirectory(StringBuffer& out);
// The form in which the system takes paths of any length.
bool appendLongForm(const char* path, StringBuffer& out);

// ---- Open files

bool statusOf(FILE* stream, FileStatus& status);
// All n bytes as the file has them now, past what is buffered; the position stays.
bool readAt(FILE* stream, long long position, void* to, unsigned int n);
// Up to n bytes from one place to the other, without passing through memory: how many, or -1 where that can't be done.
long long copyWithin(FILE* from, FILE* to, unsigned int n);
// Keeps others from locking the file, but not from using it, until it is closed. False when one of them has locked it.
bool lock(FILE* stream);
bool sync(FILE* stream);  // returns when what the system has is on the disk
bool truncate(FILE* stream, long long size);
// Gives a file another size, with room on the disk for all of it. Without that nothing changes.
bool resize(FILE* stream, long long size);
// With what is buffered written first, so that closing the file doesn't change them again.
bool setTimes(FILE* stream, long long accessed, long long modified, long long created);

// ---- Standard input, as bytes and unbuffered

// As many as have come, at least one; 0 at the end and after a failure.
unsigned int readStandardInput(void* to, unsigned int n);
// The other end learns that nobody will read on.
void closeStandardInput();

}  // namespace SystemFiles

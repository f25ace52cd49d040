#pragma once

#include <functional>
#include <map>
#include <string>

#include "core/streams/_zvIoParams.h"
#include "core/strings/XString.h"
#include "core/time/ZelvaneFileTime.h"
#include "crypto/cipher/_zvCryptAes2.h"

// The archive behind a self-extracting program. Its numbers are little-endian:
//
//   begin marker (8), version (4), encrypted (1), key length code (1)
//   arguments: name and value, each behind its length (2); then a length of 0
//   if encrypted: the check text, encrypted, behind its length (1)
//   entries: marker (4), type (1), name behind its length (2), local FILETIME (8), attributes (4); a file goes on with
//            chunks, each behind its length (4), and a length of 0. With its top bit the chunk is stored, else
//            deflated.
//   marker (4), type 0
//
// Names, chunks and the check text are encrypted one by one: AES-CBC with an IV of zeros and a key from MD5 of the
// password. That is weak, and nothing proves that the content is the writer's.
namespace SimpleArchive {

constexpr uint32_t kVersion = 1, kEntryMarker = 0x6D27E59B, kStoredChunk = 0x80000000;
constexpr unsigned int kLargestPiece = 1048576;  // of a file, that makes one chunk
constexpr unsigned int kLargestChunk = 2048575;
constexpr unsigned int kMarkerSize = 8;
constexpr char kCheckText[] = "open";

// Put together at run time, so that no program that looks for these bytes has them itself.
void getBeginMarker(unsigned char (&marker)[kMarkerSize]);

struct Entry {
    enum Type : unsigned char { kEnd, kDirectory, kFile };  // other values have no more than this either
    enum Attribute : uint32_t { kDirectoryAttribute = 0x10, kArchiveAttribute = 0x20 };

    Type type = kEnd;
    std::string name;  // UTF-8, with '/'
    ZelvaneFileTime localTime;
    uint32_t attributes = 0;
};

class Cipher {
  public:
    enum KeyLength : unsigned char { k128, k192, k256 };

    bool setKey(const char* password, KeyLength length);
    // These replace out.
    bool encrypt(const DataBuffer& in, DataBuffer& out, LogBase& log);
    bool decrypt(const DataBuffer& in, DataBuffer& out, LogBase& log);

  private:
    _zvSymSettings m_settings;
    _zvCryptAes2 m_aes;
};

// Its calls come in the order in which they stand here. After a failure the output may have had bytes.
class Writer {
  public:
    Writer(_zvOutput& output, LogBase& log) : m_output(output), m_log(log) {}

    // White space around the password doesn't count; false when nothing else is there. Writes nothing.
    bool setEncryption(int keyLengthBits, const char* password);

    bool writeHeader();  // with the begin marker
    bool writeArg(const char* name, const char* value);
    bool writeArgsEnd();  // with the check of the password

    // A file's content is written to the output that is handed over, in pieces of any size.
    using Content = std::function<bool(_zvOutput&)>;
    bool appendDirEntry(const Entry& entry) { return writeEntryHeader(Entry::kDirectory, entry); }
    bool appendFile(const Entry& entry, bool isCompressible, const Content& content);
    static bool isCompressible(const char* name);

    bool writeEndMarker();

  private:
    class Chunker;

    bool write(const DataBuffer& bytes);
    bool appendSized(const DataBuffer& bytes, DataBuffer& out);
    const DataBuffer* sealed(const DataBuffer& plain);
    bool writeEntryHeader(Entry::Type type, const Entry& entry);
    bool writeChunk(const DataBuffer& piece, bool& isCompressible);

    _zvOutput& m_output;
    LogBase& m_log;
    bool m_isEncrypted = false;
    Cipher::KeyLength m_keyLength = Cipher::k128;
    Cipher m_cipher;
    DataBuffer m_piece, m_deflated, m_encrypted;
};

// Its calls come in the order in which they stand here.
class Reader {
  public:
    // The source can seek. The monitor may be null.
    Reader(_zvDataSource& source, ProgressMonitor* monitor, LogBase& log)
        : m_source(source), m_params(monitor), m_log(log) {}

    // Finds the archive behind whatever comes first, and reads its header and arguments.
    bool open();
    const char* arg(const char* name) const;  // empty when there is none
    bool isEncrypted() const { return m_isEncrypted; }

    // Of an encrypted archive, until one is right.
    bool checkPassword(const XString& password);

    bool readEntry(Entry& entry);
    bool readData(_zvOutput& output);  // after each entry that is a file

  private:
    bool skipProgram();
    bool findMarker();
    bool readHeader();
    bool readArgs();
    bool read(unsigned int n, DataBuffer& out);
    bool readNumber(unsigned int size, uint64_t& number);
    bool readName(std::string& name);
    const DataBuffer* unsealed(const DataBuffer& stored);

    _zvDataSource& m_source;
    _zvIoParams m_params;
    LogBase& m_log;
    std::map<std::string, std::string> m_args;
    bool m_isEncrypted = false;
    Cipher::KeyLength m_keyLength = Cipher::k128;
    Cipher m_cipher;
    DataBuffer m_checkBlock, m_stored, m_decrypted;
};

}  // namespace SimpleArchive

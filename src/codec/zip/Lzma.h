#pragma once

#include <cstdint>

class LogBase;
class _zvDataSource;
class _zvIoParams;
class _zvOutput;

// LZMA data as an archive's entry keeps them: five bytes of properties, then the bare stream. Its length isn't among
// them; it stands elsewhere in the archive, and all one bits mean that it is unknown. The encoder writes no end marker,
// so that its data need the length to be read.

// What was decoded before a failure is in the output.
bool LzmaDecodeSrcOut(_zvOutput& output, _zvDataSource& source, uint64_t unpackSize, _zvIoParams& params, LogBase& log);

// The size is what the source is expected to have. If it has more, the data are still right, but larger.
bool _zvLzmaEncode(_zvDataSource& source, _zvOutput& output, uint64_t size, _zvIoParams& params, LogBase& log);

#pragma once

class DataBuffer;
class LogBase;
class SfxConfig;

// The program that stands before the archive of a self-extracting one. Its sources are in windows/runner.
namespace SfxRuntime {

bool getRuntime(DataBuffer& image);
// Puts the configured texts, or else the usual ones, in the place of the six placeholders of its version resource. Each
// is cut or filled up to its placeholder's length. False when one of those is missing.
bool customizeExeVersion(DataBuffer& image, const SfxConfig& config, LogBase& log);

}  // namespace SfxRuntime

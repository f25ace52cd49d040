#pragma once

#include "core/strings/StringBuffer.h"

// Some write a letter and its accent as one character, and some as two.

// For comparing with names of this machine, and for nothing else: here they are two.
StringBuffer comparableName(const char* text);
// The other way round: one character for a letter with its accents wherever Unicode has it.
StringBuffer composedText(const char* text);

#pragma once

#include <string_view>

class StringBuffer;

// What a log leaves out of texts that carry names and values.
namespace SecretNames {

// Whether what goes by that name is usually a secret, as "X-Api-Key" or "access_token".
bool isSecret(std::string_view name);

// Appends a URL, or a request's first line, with "***" for its password and for the values of such parameters.
void appendMaskedUrl(std::string_view url, StringBuffer& out);

}  // namespace SecretNames

#pragma once

#include <string>
#include <string_view>

// What an xml:base attribute comes to when the one around it is left out: RFC 3986, 5.2, but the outer one may be
// relative, too, and so may the result. That is how Canonical XML 1.1 joins them.
std::string joinXmlBases(std::string_view outer, std::string_view inner);

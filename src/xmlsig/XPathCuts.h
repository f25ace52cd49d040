#pragma once

#include <vector>

#include "xmlsig/DSigReference.h"

// No XPath is evaluated. The expressions that invoicing and messaging standards prescribe are recognised, and each
// stands for some elements that are left out. Gives them in document order, none inside another; false for an
// expression that isn't known.
bool transformXPath(const XmlSigMap& map, const DSigReference::Transform& transform, std::vector<int>& cuts,
                    LogBase& log);

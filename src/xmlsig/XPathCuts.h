#pragma once

#include <vector>

#include "xmlsig/DSigReference.h"

// No XPath is evaluated. The expressions that invoicing and messaging standards prescribe are recognised, and each
// stands for some elements that are left out. Gives them in document order, none inside another; false for an
// expression that isn't known. Only one with "here()" depends on the element that holds the signature. Formerly,
// elements that declare a namespace of their own stayed.
bool transformXPath(const XmlSigMap& map, const DSigReference::Transform& transform, int signatureParent,
                    bool formerRules, std::vector<int>& cuts, LogBase& log);

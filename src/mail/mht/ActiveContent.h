#pragma once

class StringBuffer;

// Removes script elements, event handlers and "javascript:" values from finished HTML, also inside comments and from
// tags that earlier changes have put together. Text outside tags stays. Objects, forms and style sheets stay too: this
// doesn't make hostile HTML harmless. False when memory is short.
bool removeActiveContent(StringBuffer& html);

#include "support/AnsiCodePage.h"

void AnsiCodePage::set(int codePage) { Psdk::setAnsiCodePage(codePage); }

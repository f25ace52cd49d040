#pragma once

// The DLL as a binding uses it: ZV(name) looks a function up in `library`.
#include <stdio.h>
#include <stdlib.h>
#include <windows.h>

static HMODULE library;

static void* find(const char* name) {
    void* function = (void*)GetProcAddress(library, name);
    if (function) return function;
    printf("no %s\n", name);
    exit(1);
}

#define ZV(name) ((__typeof__(&name))find(#name))

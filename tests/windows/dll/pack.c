// The README's first program as a binding would run it: the DLL is loaded by its name, every function is looked up, and
// texts are read through the lower-case twins. Packs the files that are named, in the current directory.
#include <zelvane/c/ZvCsvU.h>
#include <zelvane/c/ZvGzipU.h>
#include <zelvane/c/ZvJsonObjectU.h>
#include <zelvane/c/ZvStringBuilderU.h>
#include <zelvane/c/ZvTaskU.h>
#include <zelvane/c/ZvXmlU.h>

#include "library.h"

static void showPercent(int percent, int* abort) {
    (void)abort;
    printf("compressing: %d %%\n", percent);
}

static void addText(ZvXmlU* xml, const wchar_t* path) {
    ZvStringBuilderU* text = ZV(ZvStringBuilderU_CreateW)();
    if (ZV(ZvStringBuilderU_LoadFileW)(text, path, L"utf-8")) {
        ZvXmlU* element = ZV(ZvXmlU_NewChildW)(xml, L"text", ZV(ZvStringBuilderU_getAsStringW)(text));
        ZV(ZvXmlU_AddAttributeW)(element, L"path", path);
        ZV(ZvXmlU_AddAttributeIntW)(element, L"length", ZV(ZvStringBuilderU_getLengthW)(text));
        ZV(ZvXmlU_DisposeW)(element);
    }
    ZV(ZvStringBuilderU_DisposeW)(text);
}

int wmain(int argc, wchar_t** argv) {
    library = LoadLibraryW(L"zelvaneMono-9_5_0.dll");
    ZvXmlU* xml = ZV(ZvXmlU_CreateW)();
    ZV(ZvXmlU_putTagW)(xml, L"texts");
    if (!ZV(ZvXmlU_SaveXmlW)(xml, L"no/such/place.xml")) printf("%ls\n", ZV(ZvXmlU_lastErrorTextW)(xml));
    for (int i = 1; i < argc; i++) addText(xml, argv[i]);
    ZV(ZvXmlU_SaveXmlW)(xml, L"texts.xml");

    ZvGzipU* gzip = ZV(ZvGzipU_Create2W)(1);
    ZV(ZvGzipU_setFnPercentDoneW)(gzip, showPercent);
    ZvTaskU* task = ZV(ZvGzipU_CompressFileAsyncW)(gzip, L"texts.xml", L"texts.xml.gz");
    ZV(ZvTaskU_RunW)(task);
    ZV(ZvTaskU_WaitW)(task, 0);
    ZV(ZvGzipU_setFnPercentDoneW)(gzip, NULL);

    ZvCsvU* table = ZV(ZvCsvU_CreateW)();
    ZV(ZvXmlU_LoadXmlW)(xml, ZV(ZvGzipU_uncompressFileToStringW)(gzip, L"texts.xml.gz", L"utf-8"));
    int row = 0;
    for (int more = ZV(ZvXmlU_FirstChild2W)(xml); more; more = ZV(ZvXmlU_NextSibling2W)(xml), row++) {
        ZV(ZvCsvU_SetCellW)(table, row, 0, ZV(ZvXmlU_getAttrValueW)(xml, L"path"));
        ZV(ZvCsvU_SetCellW)(table, row, 1, ZV(ZvXmlU_getAttrValueW)(xml, L"length"));
    }
    ZV(ZvCsvU_SaveFile2W)(table, L"texts.csv", L"utf-8");

    ZvJsonObjectU* result = ZV(ZvJsonObjectU_CreateW)();
    ZV(ZvJsonObjectU_UpdateBoolW)(result, L"packed", ZV(ZvTaskU_getTaskSuccessW)(task));
    ZV(ZvJsonObjectU_UpdateIntW)(result, L"texts", row);
    printf("%ls\n", ZV(ZvJsonObjectU_emitW)(result));

    ZV(ZvJsonObjectU_DisposeW)(result);
    ZV(ZvCsvU_DisposeW)(table);
    ZV(ZvTaskU_DisposeW)(task);
    ZV(ZvGzipU_DisposeW)(gzip);
    ZV(ZvXmlU_DisposeW)(xml);

    // The pool's thread is still waiting inside the library.
    FreeLibrary(library);
    puts(GetModuleHandleW(L"zelvaneMono-9_5_0.dll") ? "still loaded" : "unloaded");
    return 0;
}

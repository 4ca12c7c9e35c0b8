// What wine_test.py packs as Parlevo.exe. It leaves its command line in C:\command, copies of two of the files beside
// it in C:\ too, and some litter, and ends with status 7.
#include "windows.h"

KERNEL32 const char* GetCommandLineA(void);
KERNEL32 int CopyFileA(const char* from, const char* to, int must_be_new);

enum { FILE_ATTRIBUTE_READONLY = 1 };

_Noreturn void start(void) {
    const char* command = GetCommandLineA();
    uint32_t length = 0, done;
    while (command[length]) length++;
    WriteFile(CreateFileW(L"C:\\command", GENERIC_WRITE, 0, NULL, CREATE_ALWAYS, 0, NULL), command, length, &done,
              NULL);
    CopyFileA("config1.ini", "C:\\config1.ini", false);
    CopyFileA("deep\\down\\mixed.bin", "C:\\mixed.bin", false);
    CreateFileW(L"deep\\litter", GENERIC_WRITE, 0, NULL, CREATE_ALWAYS, FILE_ATTRIBUTE_READONLY, NULL);
    ExitProcess(7);
}

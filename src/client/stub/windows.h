// windows.h: the little of Windows that the stub calls. build.py makes the import libraries from these lines.
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

typedef void* handle;
#define INVALID_HANDLE ((handle)-1)

enum {
    GENERIC_READ = (int)0x80000000,
    GENERIC_WRITE = 0x40000000,
    FILE_SHARE_READ = 1,
    FILE_SHARE_DELETE = 4,
    CREATE_ALWAYS = 2,
    OPEN_EXISTING = 3,
    FILE_ATTRIBUTE_DIRECTORY = 0x10,
    FILE_ATTRIBUTE_NORMAL = 0x80,
    FILE_ATTRIBUTE_REPARSE_POINT = 0x400,
    FILE_TYPE_DISK = 1,
    FILE_TYPE_PIPE = 3,
    STD_ERROR_HANDLE = -12,
    ERROR_ALREADY_EXISTS = 183,
    CP_IBM_PC = 437,
    CP_UTF8 = 65001,
    MB_ERR_INVALID_CHARS = 8,
    MB_ICONERROR = 0x10,
    INFINITE = -1,
};

struct find_data {
    uint32_t attributes, times_and_sizes[10];
    wchar_t name[260], short_name[14];
};
struct startup_info {
    uint64_t size, unused[12];
};
struct process_info {
    handle process, thread;
    uint32_t ids[2];
};

#define KERNEL32 __declspec(dllimport)
#define USER32 __declspec(dllimport)

KERNEL32 int CloseHandle(handle object);
KERNEL32 int CreateDirectoryW(const wchar_t* path, void* security);
KERNEL32 handle CreateFileW(const wchar_t* path, uint32_t access, uint32_t sharing, void* security, uint32_t creation,
                            uint32_t attributes, handle model);
KERNEL32 int CreateProcessW(const wchar_t* program, wchar_t* command, void* process_security, void* thread_security,
                            int inherit, uint32_t flags, void* environment, const wchar_t* folder,
                            struct startup_info* startup, struct process_info* started);
KERNEL32 int DeleteFileW(const wchar_t* path);
KERNEL32 _Noreturn void ExitProcess(uint32_t status);
KERNEL32 int FindClose(handle search);
KERNEL32 handle FindFirstFileW(const wchar_t* pattern, struct find_data* found);
KERNEL32 int FindNextFileW(handle search, struct find_data* found);
KERNEL32 int GetExitCodeProcess(handle process, uint32_t* status);
KERNEL32 uint32_t GetFileSize(handle file, uint32_t* upper_half);
KERNEL32 uint32_t GetFileType(handle file);
KERNEL32 uint32_t GetLastError(void);
KERNEL32 uint32_t GetModuleFileNameW(handle module, wchar_t* path, uint32_t room);
KERNEL32 handle GetProcessHeap(void);
KERNEL32 handle GetStdHandle(uint32_t which);
KERNEL32 uint32_t GetTempPathW(uint32_t room, wchar_t* path);
KERNEL32 void* HeapAlloc(handle heap, uint32_t flags, size_t bytes);
KERNEL32 int MultiByteToWideChar(uint32_t page, uint32_t flags, const char* text, int bytes, wchar_t* wide, int room);
KERNEL32 int ReadFile(handle file, void* bytes, uint32_t count, uint32_t* done, void* overlapped);
KERNEL32 int RemoveDirectoryW(const wchar_t* path);
KERNEL32 int SetCurrentDirectoryW(const wchar_t* path);
KERNEL32 int SetFileAttributesW(const wchar_t* path, uint32_t attributes);
KERNEL32 uint32_t WaitForSingleObject(handle object, uint32_t milliseconds);
KERNEL32 int WriteFile(handle file, const void* bytes, uint32_t count, uint32_t* done, void* overlapped);
USER32 int MessageBoxW(handle owner, const wchar_t* text, const wchar_t* title, uint32_t kind);

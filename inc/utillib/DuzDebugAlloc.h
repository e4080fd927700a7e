// A heap that remembers who allocated what. Three variants with the same calls, the caller's file and line
// first:
//   sm_          every block is listed with its caller, lies between guard bytes and is poisoned when
//                fresh and when released; what is left at the end can be listed as leaks
//   partial_sm_  blocks only carry a mark in front, by which sm_free and sm_realloc know them
//   no_sm_       the C library's heap; the questions about blocks have empty answers
// Whatever is wrong with a block is written to standard error. The program goes on, and a damaged block
// stays allocated.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

// What do_sm_check_bounds says of an intact block.
constexpr std::uint32_t DUZ_FULL_BLOCK = 0xBAB6B6BA;
constexpr std::uint32_t DUZ_PARTIAL_BLOCK = 0xB6BABAB6;

void* sm_malloc(const char* in_pszFile, std::uint32_t in_un32Line, std::size_t in_Size);
void* sm_calloc(const char* in_pszFile, std::uint32_t in_un32Line, std::size_t in_Count, std::size_t in_Size);
// Bytes that the block grows by are 0.
void* sm_realloc(const char* in_pszFile, std::uint32_t in_un32Line, void* in_pData, std::size_t in_Size);
void sm_free(const char* in_pszFile, std::uint32_t in_un32Line, void* in_pData);

// Blocks allocated while the flag is above 0 are meant to live as long as the process: no leaks.
void sm_static(int in_nFlag);

// Lists the leaks, with their data if asked, and returns their number.
std::uint32_t do_sm_dump(std::uint32_t in_fDumpData);
std::uint32_t do_sm_dump_to_file(std::FILE* in_pStream, std::uint32_t in_fDumpData);
// From now on only later allocations count as leaks. Returns the number of blocks alive.
std::uint32_t do_sm_restart();

// DUZ_FULL_BLOCK, DUZ_PARTIAL_BLOCK, or 0 for a damaged block or one of another heap.
std::uint32_t do_sm_check_bounds(const void* in_pData);
// The number of damaged blocks.
std::uint32_t do_sm_check_all_bounds();

void do_sm_print_file(const void* in_pData, std::FILE* in_pStream);
void do_sm_change_file(void* in_pData, const char* in_pszFile, std::uint32_t in_un32Line);
// An empty text and line 0xFFFFFFFF for what isn't an intact full block.
void do_sm_get_alloc_file_line(const void* in_pData, const char** out_ppszFile, std::uint32_t* out_pun32Line);

void* partial_sm_malloc(const char* in_pszFile, std::uint32_t in_un32Line, std::size_t in_Size);
void* partial_sm_calloc(const char* in_pszFile, std::uint32_t in_un32Line, std::size_t in_Count,
                        std::size_t in_Size);
void* partial_sm_realloc(const char* in_pszFile, std::uint32_t in_un32Line, void* in_pData,
                         std::size_t in_Size);

void* no_sm_malloc(const char* in_pszFile, std::uint32_t in_un32Line, std::size_t in_Size);
void* no_sm_calloc(const char* in_pszFile, std::uint32_t in_un32Line, std::size_t in_Count,
                   std::size_t in_Size);
void* no_sm_realloc(const char* in_pszFile, std::uint32_t in_un32Line, void* in_pData, std::size_t in_Size);
void no_sm_free(const char* in_pszFile, std::uint32_t in_un32Line, void* in_pData);
std::uint32_t no_sm_dump(std::uint32_t in_fDumpData);
std::uint32_t no_sm_dump_to_file(std::FILE* in_pStream, std::uint32_t in_fDumpData);
std::uint32_t no_sm_restart();
std::uint32_t no_sm_check_bounds(const void* in_pData);
std::uint32_t no_sm_check_all_bounds();
void no_sm_print_file(const void* in_pData, std::FILE* in_pStream);
void no_sm_change_file(void* in_pData, const char* in_pszFile, std::uint32_t in_un32Line);
void no_sm_get_alloc_file_line(const void* in_pData, const char** out_ppszFile, std::uint32_t* out_pun32Line);

// The C library's heap, for code in which the names malloc and free are redirected to one of the above.
void* actuallymalloc(std::size_t in_Size);
void* actuallycalloc(std::size_t in_Count, std::size_t in_Size);
void* actuallyrealloc(void* in_pData, std::size_t in_Size);
void actuallyfree(void* in_pData);

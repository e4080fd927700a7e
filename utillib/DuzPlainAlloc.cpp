// The variants of the debug allocator that pass everything on to the C library.
#include "utillib/DuzDebugAlloc.h"

#include <cstdlib>

void* actuallymalloc(std::size_t in_Size)
{
    return std::malloc(in_Size);
}

void* actuallycalloc(std::size_t in_Count, std::size_t in_Size)
{
    return std::calloc(in_Count, in_Size);
}

void* actuallyrealloc(void* in_pData, std::size_t in_Size)
{
    return std::realloc(in_pData, in_Size);
}

void actuallyfree(void* in_pData)
{
    std::free(in_pData);
}

void* no_sm_malloc(const char*, std::uint32_t, std::size_t in_Size)
{
    return std::malloc(in_Size);
}

void* no_sm_calloc(const char*, std::uint32_t, std::size_t in_Count, std::size_t in_Size)
{
    return std::calloc(in_Count, in_Size);
}

void* no_sm_realloc(const char*, std::uint32_t, void* in_pData, std::size_t in_Size)
{
    return std::realloc(in_pData, in_Size);
}

void no_sm_free(const char*, std::uint32_t, void* in_pData)
{
    std::free(in_pData);
}

std::uint32_t no_sm_dump(std::uint32_t)
{
    return 0;
}

std::uint32_t no_sm_dump_to_file(std::FILE*, std::uint32_t)
{
    return 0;
}

std::uint32_t no_sm_restart()
{
    return 0;
}

std::uint32_t no_sm_check_bounds(const void*)
{
    return 0;
}

std::uint32_t no_sm_check_all_bounds()
{
    return 0;
}

void no_sm_print_file(const void*, std::FILE*) {}

void no_sm_change_file(void*, const char*, std::uint32_t) {}

void no_sm_get_alloc_file_line(const void*, const char** out_ppszFile, std::uint32_t* out_pun32Line)
{
    *out_ppszFile = "";
    *out_pun32Line = 0;
}

#pragma once
// Bytes on the heap with their count: TRY(read_key(Out(key.data), &key.size)).
#include "fundamental/memory-blocks.h"

template <auto free_bytes> struct OwnedBytes {
    Owned<void, free_bytes> data;
    size_t size = 0;
};
using PlainBytes = OwnedBytes<::free>;
using SecretBytes = OwnedBytes<erase_and_free>; // erased before they are freed

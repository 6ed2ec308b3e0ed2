#include "basic/containers/key-hashing.h"

#include "basic/text/paths.h"
#include "basic/text/string-vector.h"

#include <stdlib.h>

const hash_ops trivial_hash_ops = {trivial_hash_func, trivial_compare_func, nullptr, nullptr};
const hash_ops trivial_hash_ops_free = {trivial_hash_func, trivial_compare_func, untyped_free<free>, nullptr};
const hash_ops trivial_hash_ops_free_free = {trivial_hash_func, trivial_compare_func, untyped_free<free>,
                                             untyped_free<free>};
const hash_ops string_hash_ops = typed_hash_ops<string_hash_func, strcmp>;
const hash_ops string_hash_ops_free = typed_hash_ops<string_hash_func, strcmp, free>;
const hash_ops string_hash_ops_free_free = typed_hash_ops<string_hash_func, strcmp, free, free>;
const hash_ops string_hash_ops_free_strv_free = typed_hash_ops<string_hash_func, strcmp, free, strv_free>;
const hash_ops string_strv_hash_ops = typed_hash_ops<string_hash_func, strcmp, free, strv_free>;
const hash_ops path_hash_ops = typed_hash_ops<path_hash_func, path_compare>;
const hash_ops path_hash_ops_free = typed_hash_ops<path_hash_func, path_compare, free>;
const hash_ops path_hash_ops_free_free = typed_hash_ops<path_hash_func, path_compare, free, free>;
const hash_ops uint64_hash_ops = typed_hash_ops<uint64_hash_func, uint64_compare_func>;
const hash_ops devt_hash_ops = typed_hash_ops<uint64_hash_func, devt_compare_func>;

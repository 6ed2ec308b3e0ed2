/*
 * Reads single keys from state files with parse_env_file. read_state fetches one value, and the
 * readers for words and booleans go through it, so they pass on its errors, -ENODATA among them.
 */
#include "libcorvane/state-file.h"

#include "basic/files/environment-files.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/string-vector.h"
#include "fundamental/result.h"

int read_state(const char *path, const char *key, char **ret) {
    OwnedString value;
    TRY(parse_env_file(nullptr, path, key, InOut(value)));
    if (is_empty(value.get()))
        return -ENODATA;
    *ret = value.release();
    return 0;
}

int read_state_words(const char *path, const char *key, char ***ret) {
    OwnedString value;
    OwnedStrings words;
    TRY(read_state(path, key, Out(value)));
    TRY(strv_split(Out(words), value.get()));
    // Done before counting: "a b a" gives 2. The count is returned even if ret is null.
    strv_uniq(words.get());
    const int count = static_cast<int>(strv_length(words.get()));
    if (ret)
        *ret = words.release();
    return count;
}

int read_state_boolean(const char *path, const char *key) {
    OwnedString value;
    TRY(read_state(path, key, Out(value)));
    return parse_boolean(value.get());
}

#pragma once
// Small files of KEY=value lines in which the family's daemons publish their state.

// The value of one key; -ENODATA when it is unset or empty.
int read_state(const char *path, const char *key, char **ret);
// Its words, without repetitions: their number, or -ENODATA.
int read_state_words(const char *path, const char *key, char ***ret);
// yes or no.
int read_state_boolean(const char *path, const char *key);

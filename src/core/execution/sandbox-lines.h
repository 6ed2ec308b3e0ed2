#pragma once
// Mounts, images and filters of a unit's sandbox as lines of the stream to the executor program.
#include "core/execution/execution-records.h"

#include <stdio.h>

int write_image_options(const ExecContext &c, const char *key, FILE *f);
int read_image_options(ExecContext &c, const char *value);

int write_bind_mounts(const ExecContext &c, const char *key, const char *read_only_key, FILE *f);
int read_bind_mount(ExecContext &c, const char *value, bool read_only);
int write_temporary_filesystems(const ExecContext &c, const char *key, FILE *f);
int read_temporary_filesystem(ExecContext &c, const char *value);
int write_images(const MountImage *images, size_t n, const char *key, FILE *f);
int read_image(ExecContext &c, const char *value, MountImageType type);

int write_label(const char *label, bool ignore, const char *key, FILE *f);
// A leading "-" in the value says that the label may be refused.
int read_label(const char *value, char **label, bool *ignore);

int write_system_calls(const Hashmap *calls, const char *key, FILE *f);
int read_system_call(const char *value, Hashmap **calls);
int write_architectures(const Set *architectures, const char *key, FILE *f);
int read_architecture(const char *value, Set **architectures);
int write_address_families(const Set *families, const char *key, FILE *f);
int read_address_family(const char *value, Set **families);

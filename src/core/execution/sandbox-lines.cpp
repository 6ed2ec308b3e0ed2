/*
 * Turns the mounts, images, labels and filters of an ExecContext into lines of key and value, and
 * reads such values back into a context. The functions come in pairs: the writer of a list emits
 * one line for each entry it keeps, while its reader takes the value of a single line and adds one
 * entry. Options of the root image are the exception, as they all share one line. Both halves of a
 * pair have to agree on separators, escaping and the shift of numbers, so a change in one needs
 * its counterpart in the other.
 */
#include "core/execution/sandbox-lines.h"

#include "basic/collections/key-hashing.h"
#include "basic/system/kernel-names.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "core/state/stream-lines.h"
#include "shared/images/partition-designators.h"

// ---- Options of the partitions of an image: root:nodev usr:noatime ----

static int extend_with_options(OwnedString &text, const MountOptions *options) {
    // Entries go behind whatever text holds already: an empty text becomes "root:nodev
    // usr:noatime", while the line of an image gets its options after the paths.
    for (; options; options = options->mount_options.next) {
        if (is_empty(options->options))
            continue;
        // A colon parts the name from the options, so one inside the options must be escaped or
        // the reader would split there.
        const OwnedString escaped = TRY_NEW(escape_piece(options->options, ":"));
        const OwnedString entry = TRY_NEW(
            strjoin(partition_designator_to_string(options->partition_designator), ":", escaped.get()));
        TRY_NEW(strextend_with_separator(InOut(text), " ", entry.get()));
    }
    return 0;
}

// Options without a partition are for the root; those of a partition without a known name are left out.
static int read_partition_options(const char *word, MountOptions **head) {
    OwnedString name, options;
    if (TRY(next_piece(&word, Out(name), ":")) == 0)
        return 0;
    // For "nodev" there is no second piece, so what was read as the name is really the options and
    // goes to the root. "usr:noatime" gives both pieces and goes on to the lookup.
    if (TRY(next_piece(&word, Out(options), ":")) == 0)
        return mount_options_append(head, PARTITION_ROOT, InOut(name));
    const PartitionDesignator designator = partition_designator_from_string(name.get());
    return designator < 0 ? 0 : mount_options_append(head, designator, InOut(options));
}

// Backslashes stay in the word, because it is split again at ":" afterwards and an escaped colon
// must still be recognisable then.
static constexpr ExtractFlags whole_words = EXTRACT_UNQUOTE | EXTRACT_RETAIN_ESCAPE;

int write_image_options(const ExecContext &c, const char *key, FILE *f) {
    OwnedString text;
    TRY(extend_with_options(text, c.root_image_options));
    return serialize_item(f, key, text.get());
}

int read_image_options(ExecContext &c, const char *value) {
    OwnedString word;
    while (TRY(extract_first_word(&value, Out(word), nullptr, whole_words)) > 0) {
        OwnedString name, options;
        const char *cursor = word.get();
        if (TRY(next_piece(&cursor, Out(name), ":")) == 0)
            continue;
        const PartitionDesignator designator = partition_designator_from_string(name.get());
        // An unknown partition is an error here, not skipped as in read_partition_options. Entries
        // appended before it stay in the context.
        TRY(designator);
        TRY(next_piece(&cursor, Out(options), ":"));
        TRY(mount_options_append(&c.root_image_options, designator, InOut(options)));
    }
    return 0;
}

// ---- Mounts ----

// In the order of the list: of two at one place the first counts.
int write_bind_mounts(const ExecContext &c, const char *key, const char *read_only_key, FILE *f) {
    for (const BindMount &mount : std::span(c.bind_mounts, c.n_bind_mounts)) {
        const OwnedString source = TRY_NEW(escape_piece(mount.source, ":"));
        const OwnedString destination = TRY_NEW(escape_piece(mount.destination, ":"));
        // The key alone tells whether the mount is read-only; the rest is in the value. A source
        // /srv that may be missing, put at /data without its submounts, gives
        // "-/srv:/data:norbind".
        TRY(serialize_item_format(f, mount.read_only ? read_only_key : key, "%s%s:%s:%s",
                                  mount.ignore_enoent ? "-" : "", source.get(), destination.get(),
                                  mount.recursive ? "rbind" : "norbind"));
    }
    return 0;
}

int read_bind_mount(ExecContext &c, const char *value, bool read_only) {
    OwnedString source, destination, options;
    if (TRY(next_piece(&value, Out(source), ":")) == 0)
        return -EINVAL;
    // To be taken before the next call moves value: it is null when nothing follows the source.
    // Then the source is mounted at its own path, but a destination that was announced and can't
    // be read drops the line.
    const bool names_destination = value;
    if (TRY(next_piece(&value, Out(destination), ":")) == 0 && names_destination)
        return 0;
    TRY(next_piece(&value, Out(options), ":"));
    // Without a third piece the mount is recursive. A word other than the two known ones drops the
    // line without an error.
    const bool recursive = is_empty(options.get()) || streq(options.get(), "rbind");
    if (!recursive && !streq(options.get(), "norbind"))
        return 0;

    // Serves as a flag and as an offset: for "-/srv" it is 1, so the path starts after the dash. A
    // destination taken from the source lacks the dash too.
    const bool ignore_missing = source[0] == '-';
    BindMount mount = {};
    mount.source = source.get() + ignore_missing;
    mount.destination = destination ? destination.get() : mount.source;
    mount.read_only = read_only;
    mount.recursive = recursive;
    mount.ignore_enoent = ignore_missing;
    return bind_mount_add(&c.bind_mounts, &c.n_bind_mounts, &mount);
}

int write_temporary_filesystems(const ExecContext &c, const char *key, FILE *f) {
    for (const TemporaryFileSystem &t : std::span(c.temporary_filesystems, c.n_temporary_filesystems)) {
        const OwnedString path = TRY_NEW(escape_piece(t.path, ":"));
        const OwnedString options = TRY_NEW(escape_piece(or_empty(t.options), ":"));
        // The colon is left out together with the options: "/run" alone, but "/run:size=1M" with
        // them.
        TRY(serialize_item_format(f, key, "%s%s%s", path.get(), is_empty(options.get()) ? "" : ":",
                                  options.get()));
    }
    return 0;
}

int read_temporary_filesystem(ExecContext &c, const char *value) {
    OwnedString path, options;
    TRY(next_piece(&value, Out(path), ":"));
    if (is_empty(path.get()))
        return 0;
    TRY(next_piece(&value, Out(options), ":"));
    return temporary_filesystem_add(&c.temporary_filesystems, &c.n_temporary_filesystems, path.get(),
                                    options.get());
}

// Serves both lists of images. The type isn't written, so the caller has to choose a key for each
// list from which the reader's type follows.
int write_images(const MountImage *images, size_t n, const char *key, FILE *f) {
    for (const MountImage &image : std::span(images, n)) {
        const OwnedString source = TRY_NEW(escape_piece(image.source, ""));
        OwnedString line = TRY_NEW(strjoin(image.ignore_enoent ? "-" : "", source.get()));
        // Only these have a destination, as the second word: "/a.raw /mnt root:nodev". For an
        // extension the options follow the source at once: "/a.raw root:nodev".
        if (image.type == MOUNT_IMAGE_DISCRETE) {
            const OwnedString destination = TRY_NEW(escape_piece(or_empty(image.destination), ""));
            TRY_NEW(strextend(InOut(line), " ", destination.get()));
        }
        TRY(extend_with_options(line, image.mount_options));
        TRY(serialize_item(f, key, line.get()));
    }
    return 0;
}

int read_image(ExecContext &c, const char *value, MountImageType type) {
    static constexpr ExtractFlags path_words =
        EXTRACT_UNQUOTE | EXTRACT_CUNESCAPE | EXTRACT_UNESCAPE_SEPARATORS;
    const bool is_extension = type == MOUNT_IMAGE_EXTENSION;
    OwnedString source, destination, word;
    if (TRY(extract_first_word(&value, Out(source), nullptr, path_words)) == 0)
        return -EINVAL;
    // The type has to come from the caller, since the line doesn't show whether its second word is
    // a destination or already an option.
    if (!is_extension) {
        TRY(extract_first_word(&value, Out(destination), nullptr, path_words));
        if (is_empty(destination.get()))
            return 0;
    }
    OwnedMountOptions options;
    while (TRY(extract_first_word(&value, Out(word), nullptr, whole_words)) > 0)
        TRY(read_partition_options(word.get(), InOut(options)));

    const bool ignore_missing = source[0] == '-';
    // The image only borrows its strings and options from the locals, which are freed on return.
    const MountImage image = {source.get() + ignore_missing, destination.get(), options.get(), ignore_missing,
                              type};
    return is_extension ? mount_image_add(&c.extension_images, &c.n_extension_images, &image)
                        : mount_image_add(&c.mount_images, &c.n_mount_images, &image);
}

// ---- Labels and filters ----

int write_label(const char *label, bool ignore, const char *key, FILE *f) {
    // A null label writes no line, so the reader's side keeps what it had.
    return label ? serialize_item_format(f, key, "%s%s", ignore ? "-" : "", label) : 0;
}

int read_label(const char *value, char **label, bool *ignore) {
    // The flag is only ever set here, not cleared, so the caller must start with false.
    if (*value == '-') {
        *ignore = true;
        value++;
    }
    return free_and_strdup(label, value);
}

// Containers can't hold 0, which is the number of a system call and of an architecture: all are stored plus
// one.
int write_system_calls(const Hashmap *calls, const char *key, FILE *f) {
    // Only the number is shifted back, the action is written as stored: call 0 lies under key 1
    // and its line begins with "0".
    for (const auto &[number, action] : entries<const void, void>(calls))
        TRY(serialize_item_format(f, key, "%d %d", pointer_number<int>(number) - 1,
                                  pointer_number<int>(action)));
    return 0;
}

int read_system_call(const char *value, Hashmap **calls) {
    OwnedString number_text, action_text;
    // Exactly two words are wanted, and value must be null after them; otherwise the line is
    // dropped. Words that aren't numbers are an error instead.
    if (TRY(extract_many_words(&value, nullptr, 0, Out(number_text), Out(action_text), nullptr)) != 2 ||
        value)
        return 0;
    int number, action;
    TRY(safe_atoi(number_text.get(), &number));
    TRY(safe_atoi(action_text.get(), &action));
    return hashmap_ensure_put(calls, nullptr, number_pointer(number + 1), number_pointer(action));
}

int write_architectures(const Set *architectures, const char *key, FILE *f) {
    // Shifted like the system calls: a stored 1 is written as 0, and read_architecture adds the
    // one again.
    for (const void *architecture : values<const void>(architectures))
        TRY(write_number(f, key, pointer_number<unsigned>(architecture) - 1));
    return 0;
}

int read_architecture(const char *value, Set **architectures) {
    unsigned architecture;
    TRY(safe_atou(value, &architecture));
    return set_ensure_put(architectures, nullptr, number_pointer(architecture + 1));
}

int write_address_families(const Set *families, const char *key, FILE *f) {
    for (const void *member : values<const void>(families)) {
        const int family = pointer_number<int>(member);
        // Families aren't shifted, as 0 is no family to filter. Numbers outside 1 to af_max() - 1
        // are left out silently.
        if (family > 0 && family < af_max())
            TRY(write_number(f, key, family));
    }
    return 0;
}

int read_address_family(const char *value, Set **families) {
    int family;
    TRY(safe_atoi(value, &family));
    // Stored as read, without the plus one of the other two filters, to match what the writer
    // expects.
    return set_ensure_put(families, nullptr, number_pointer(family));
}

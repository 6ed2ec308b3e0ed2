// Settings that shape the file system as the processes of a unit see it: mounts, images, and directories of
// their own.
#include "basic/log/log.h"
#include "basic/text/binary-text.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "shared/bus/setting-encoders.h"

#include <sys/mount.h>

static int refuse_argument(int error) {
    // Parsers report lack of memory and bad syntax through the same return value; the user gets
    // the plain message for the first.
    return error == -ENOMEM ? log_oom() : log_error_errno(error, "Failed to parse argument: %m");
}
static int refuse_missing(const char *value) {
    return log_error_errno(-EINVAL, "Missing argument after ':': %s", value);
}

// ---- Mounts ----

// "-/source:/destination:norbind", of which only the source is needed. Takes one off the front of *items.
static int append_bind(SettingRecord &record, const char **items, const char *value) {
    OwnedString source, destination, option;
    // Neighbouring separators aren't merged, so a field left out is seen as empty: "/a::norbind"
    // is refused for its missing destination instead of taking "norbind" for one.
    const auto take = [&](OwnedString &field, const char *separators) {
        return extract_first_word(items, Out(field), separators,
                                  EXTRACT_UNQUOTE | EXTRACT_DONT_COALESCE_SEPARATORS);
    };
    // Looks at the separator that was just passed: a ":" means that this item has another field,
    // white space that the next item begins. In "/a:/b /c" the answer is yes after "/a" and no
    // after "/b". It may be asked only after a take(), as there must be a character before the
    // rest.
    const auto continues = [&] { return *items && (*items)[-1] == ':'; };

    int r = take(source, ":" WHITESPACE);
    if (r >= 0 && continues()) {
        r = take(destination, ":" WHITESPACE);
        if (r >= 0 && is_empty(destination.get()))
            return refuse_missing(value);
        // The option ends at white space alone, so another ":" stays part of it and makes it
        // unknown.
        if (r >= 0 && continues())
            r = take(option, WHITESPACE);
    }
    if (r < 0)
        return refuse_argument(r);
    // Without an option the mount is recursive, the same as with "rbind".
    const bool recursive = is_empty(option.get()) || streq(option.get(), "rbind");
    if (!recursive && !streq(option.get(), "norbind"))
        return log_error_errno(-EINVAL, "Unknown options: %s", value);
    const int may_be_missing = *source.get() == '-';
    const char *path = source.get() + may_be_missing;
    // "/a" gives ("/a", "/a", false, MS_REC) and "-/a:/b:norbind" gives ("/a", "/b", true, 0). The
    // mark is skipped before the source stands in for a destination, so it doesn't get into either
    // path.
    record.add("(ssbt)", path, destination ? destination.get() : path, may_be_missing,
               recursive ? uint64_t{MS_REC} : uint64_t{0});
    return 0;
}

static int append_binds(cv_bus_message *m, const char *name, const char *value) {
    SettingRecord record(m, name, "a(ssbt)");
    record.open('a', "(ssbt)");
    // The rest is NULL after the last item. White space is skipped before the test for the end, so
    // trailing blanks don't make an empty item. An empty value sends an array without elements.
    for (const char *items = value; items && *(items = skip_whitespace(items));)
        TRY(append_bind(record, &items, value));
    return record.done();
}

static int append_temporary_file_systems(cv_bus_message *m, const char *name, const char *value) {
    OwnedStrings words;
    int r = strv_split(Out(words), value, nullptr, EXTRACT_UNQUOTE);
    if (r < 0)
        return refuse_argument(r);
    SettingRecord record(m, name, "a(ss)");
    record.open('a', "(ss)");
    for (const char *options : each_string(words)) {
        OwnedString path;
        // Moves the loop's own pointer past the first ":" and leaves the options whole:
        // "/tmp:size=10M,mode=1777" gives "/tmp" and "size=10M,mode=1777". Without a ":" the
        // pointer becomes NULL, which is sent as an empty string.
        r = extract_first_word(&options, Out(path), ":", EXTRACT_DONT_COALESCE_SEPARATORS);
        if (r < 0)
            return refuse_argument(r);
        if (is_empty(path.get()))
            return log_error_errno(-EINVAL, "Failed to parse argument: %s", value);
        record.add("(ss)", path.get(), or_empty(options));
    }
    return record.done();
}

// ---- Images ----

static int append_root_hash(cv_bus_message *m, const char *name, const char *value) {
    // No hexadecimal text starts with "/", so the first character is enough to tell a path from a
    // hash. Paths go out under a setting of their own.
    if (*value == '/')
        return bus_append_string(m, "RootHashPath", value);
    OwnedBlock<void> hash;
    size_t size;
    const int r = unhexmem(value, Out(hash), &size);
    if (r < 0)
        return log_error_errno(r, "Failed to decode RootHash= '%s': %m", value);
    // 16 bytes are 32 hexadecimal digits; anything shorter is refused here.
    if (size < 16)
        return log_error_errno(-EINVAL, "RootHash= '%s' is too short: %m", value);
    return bus_append_byte_array(m, name, hash.get(), size);
}

static int append_root_hash_signature(cv_bus_message *m, const char *name, const char *value) {
    if (*value == '/')
        return bus_append_string(m, "RootHashSignaturePath", value);
    // "/" is also a digit of base64, so a bare signature could look like a path. The prefix is
    // required to keep the two apart.
    const char *text = startswith(value, "base64:");
    if (!text)
        return log_error_errno(-EINVAL,
                               "Failed to decode RootHashSignature= '%s', not a path but doesn't start with "
                               "'base64:': %m",
                               value);
    OwnedBlock<void> signature;
    size_t size;
    const int r = unbase64mem(text, Out(signature), &size);
    return r < 0 ? log_error_errno(r, "Failed to decode RootHashSignature= '%s': %m", value)
                 : bus_append_byte_array(m, name, signature.get(), size);
}

// Mount options without a partition are those of the root partition.
static void append_mount_options(SettingRecord &record, const char *partition, const char *options) {
    // A word that stands alone arrives as the partition, with no options behind it, but is in fact
    // the options: "ro" gives ("root", "ro"), while "usr:noexec" gives ("usr", "noexec").
    if (is_empty(options))
        record.add("(ss)", "root", partition);
    else
        record.add("(ss)", partition, options);
}

static int append_root_image_options(cv_bus_message *m, const char *name, const char *value) {
    OwnedStrings pairs;
    const int r = strv_split_colon_pairs(Out(pairs), value);
    if (r < 0)
        return refuse_argument(r);
    SettingRecord record(m, name, "a(ss)");
    record.open('a', "(ss)");
    for (const auto [partition, options] : each_pair(pairs))
        append_mount_options(record, partition, options);
    return record.done();
}

// "-/image.raw:/destination:root:ro:usr:noexec". Extensions have no destination; -ENODATA: another one lacks
// it.
static int append_image(SettingRecord &record, const char *item, bool has_destination) {
    constexpr ExtractFlags syntax = EXTRACT_CUNESCAPE | EXTRACT_UNESCAPE_SEPARATORS;
    OwnedString source, destination, partition, options;
    int r = extract_first_word(&item, Out(source), ":", syntax);
    if (r > 0 && has_destination)
        r = extract_first_word(&item, Out(destination), ":", syntax);
    // An item without any word returns 0 and adds nothing to the record.
    if (r < 0 || !source)
        return r;
    if (has_destination && is_empty(destination.get()))
        return -ENODATA;
    const int may_be_missing = *source.get() == '-';
    // Opened once source and destination are known, so an item refused for those leaves no
    // half-filled structure behind.
    record.open('r', has_destination ? "ssba(ss)" : "sba(ss)").add("s", source.get() + may_be_missing);
    if (has_destination)
        record.add("s", destination.get());
    record.add("b", may_be_missing).open('a', "(ss)");
    // Reads two words at a time until none are left. The example above ends up as ("/image.raw",
    // "/destination", true, [("root", "ro"), ("usr", "noexec")]). With a single word left the
    // options are empty, and append_mount_options() takes it for those of the root partition.
    while ((r = extract_many_words(&item, ":", syntax, Out(partition), Out(options), nullptr)) > 0)
        append_mount_options(record, partition.get(), options.get());
    // Ends the list of options and then the structure, so that the next image is added to the
    // outer array. The error that may have ended the loop is returned after that.
    record.close().close();
    return r;
}

static int append_images(cv_bus_message *m, const char *name, const char *value) {
    const bool has_destination = streq(name, "MountImages");
    const char *const element = has_destination ? "(ssba(ss))" : "(sba(ss))";
    SettingRecord record(m, name, has_destination ? "a(ssba(ss))" : "a(sba(ss))");
    record.open('a', element);
    OwnedStrings items;
    // Escapes are kept in this first split because append_image() splits again at ":" and resolves
    // them there. Resolved here, an escaped ":" inside a path would look like a separator.
    int r = strv_split(Out(items), value, nullptr, EXTRACT_UNQUOTE | EXTRACT_RETAIN_ESCAPE);
    // After the first error the remaining items are passed over and that error is reported below;
    // a failed split reaches the same place.
    for (const char *item : each_string(items))
        if (r >= 0)
            r = append_image(record, item, has_destination);
    if (r < 0)
        return r == -ENODATA ? refuse_missing(value)
                             : log_error_errno(r, "Failed to parse %s= property: %s", name, value);
    return record.done();
}

// ---- Directories of the unit's own ----

// "DIRECTORY:LINK", where the link isn't needed. Those with one go into a record of their own.
static int append_directories(cv_bus_message *m, const char *name, const char *value) {
    OwnedStrings words, directories, links;
    int r = strv_split(Out(words), value, nullptr, EXTRACT_UNQUOTE);
    if (r < 0)
        return refuse_argument(r);
    for (const char *word : each_string(words)) {
        OwnedString directory, link;
        // A word without a ":" leaves the link unset; an empty word gives 0 and is refused as
        // invalid.
        r = extract_many_words(&word, ":", EXTRACT_UNQUOTE | EXTRACT_DONT_COALESCE_SEPARATORS, Out(directory),
                               Out(link), nullptr);
        if (r <= 0)
            return refuse_argument(r < 0 ? r : -EINVAL);
        path_simplify(directory.get());
        if (is_empty(link.get()))
            r = strv_consume(InOut(directories), directory.release());
        else
            r = strv_consume_pair(InOut(links), directory.release(), path_simplify(link.release()));
        if (r < 0)
            return log_oom();
    }

    // One assignment can make two records. StateDirectory with "foo bar:baz" sends StateDirectory
    // with ["foo"] and StateDirectorySymlink with [("bar", "baz", 0)]; a directory with a link is
    // in the second one alone.
    if (directories)
        TRY(SettingRecord(m, name, "as").add_texts(directories.get()).done());
    // 1 and not 0, since 0 would tell the callers that the setting is unknown and make them try
    // elsewhere.
    if (!links)
        return 1;
    const OwnedString links_name = strjoin(name, "Symlink");
    if (!links_name)
        return log_oom();
    SettingRecord record(m, links_name.get(), "a(sst)");
    record.open('a', "(sst)");
    for (const auto [directory, link] : each_pair(links))
        record.add("(sst)", directory, link, uint64_t{0});
    return record.done();
}

// ---- The whole ----

static constexpr SettingNames mount_view_settings[] = {
    {append_binds, {"BindPaths", "BindReadOnlyPaths"}},
    {append_temporary_file_systems, {"TemporaryFileSystem"}},
    {append_root_hash, {"RootHash"}},
    {append_root_hash_signature, {"RootHashSignature"}},
    {append_root_image_options, {"RootImageOptions"}},
    {append_images, {"MountImages", "ExtensionImages"}},
    {append_directories, {"RuntimeDirectory", "StateDirectory", "CacheDirectory", "LogsDirectory"}},
};
int append_mount_view_setting(cv_bus_message *m, const char *name, const char *value) {
    // Gives 0 for a name that isn't in the table, upon which bus_append_execute_property() goes on
    // to the resource limits.
    return append_listed(mount_view_settings, m, name, value);
}

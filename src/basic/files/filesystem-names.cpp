#include "basic/files/filesystem-names.h"

#include "basic/files/file-kinds.h"
#include "basic/text/string-vector.h"
#include "fundamental/flags.h"
#include "fundamental/text-basics.h"

// Sorted by name for bisection.
static constexpr FilesystemName filesystems[] = {
    {"adfs", {0xadf5}},
    {"affs", {0xadff}},
    {"afs", {0x6b414653, 0x5346414f}},
    {"anon_inodefs", {0x9041934}},
    {"apparmorfs", {0x5a3c69f0}},
    {"autofs", {0x187}},
    {"balloon-kvm", {0x13661366}},
    {"bcachefs", {0xca451a4e}},
    {"bdev", {0x62646576}},
    {"binder", {0x6c6f6f70}},
    {"binfmt_misc", {0x42494e4d}},
    {"bpf", {0xcafe4a11}},
    {"btrfs", {0x9123683e}},
    {"btrfs_test_fs", {0x73727279}},
    {"ceph", {0xc36400}},
    {"cgroup", {0x27e0eb}},
    {"cgroup2", {0x63677270}},
    {"cifs", {0xff534d42, 0xfe534d42}},
    {"coda", {0x73757245}},
    {"configfs", {0x62656570}},
    {"cpuset", {0x27e0eb}},
    {"cramfs", {0x28cd3d45}},
    {"dax", {0x64646178}},
    {"debugfs", {0x64626720}},
    {"devmem", {0x454d444d}},
    {"devpts", {0x1cd1}},
    {"devtmpfs", {0x1021994}},
    {"dmabuf", {0x444d4142}},
    {"ecryptfs", {0xf15f}},
    {"efivarfs", {0xde5e81e4}},
    {"efs", {0x414a53}},
    {"erofs", {0xe0f5e1e2}},
    {"exfat", {0x2011bab0}},
    {"ext2", {0xef53}},
    {"ext3", {0xef53}},
    {"ext4", {0xef53}},
    {"f2fs", {0xf2f52010}},
    {"fuse", {0x65735546}},
    {"fuseblk", {0x65735546}},
    {"fusectl", {0x65735543}},
    {"gfs", {0x1161970}},
    {"gfs2", {0x1161970}},
    {"hostfs", {0xc0ffee}},
    {"hpfs", {0xf995e849}},
    {"hugetlbfs", {0x958458f6}},
    {"iso9660", {0x9660}},
    {"jffs2", {0x72b6}},
    {"minix", {0x137f, 0x138f, 0x2468, 0x2478, 0x4d5a}},
    {"mqueue", {0x19800202}},
    {"msdos", {0x4d44}},
    {"ncp", {0x564c}},
    {"ncpfs", {0x564c}},
    {"nfs", {0x6969}},
    {"nfs4", {0x6969}},
    {"nilfs2", {0x3434}},
    {"nsfs", {0x6e736673}},
    {"ntfs", {0x5346544e}},
    {"ntfs3", {0x7366746e}},
    {"ocfs2", {0x7461636f}},
    {"openpromfs", {0x9fa1}},
    {"orangefs", {0x20030529}},
    {"overlay", {0x794c7630}},
    {"pidfs", {0x50494446}},
    {"pipefs", {0x50495045}},
    {"ppc-cmm", {0xc7571590}},
    {"proc", {0x9fa0}},
    {"pstore", {0x6165676c}},
    {"pvfs2", {0x20030529}},
    {"qnx4", {0x2f}},
    {"qnx6", {0x68191122}},
    {"ramfs", {0x858458f6}},
    {"reiserfs", {0x52654973}},
    {"resctrl", {0x7655821}},
    {"rpc_pipefs", {0x67596969}},
    {"secretmem", {0x5345434d}},
    {"securityfs", {0x73636673}},
    {"selinuxfs", {0xf97cff8c}},
    {"shiftfs", {0x6a656a62}},
    {"smackfs", {0x43415d53}},
    {"smb3", {0xff534d42}},
    {"smbfs", {0x517b}},
    {"sockfs", {0x534f434b}},
    {"squashfs", {0x73717368}},
    {"sysfs", {0x62656572}},
    {"tmpfs", {0x1021994}},
    {"tracefs", {0x74726163}},
    {"udf", {0x15013346}},
    {"usbdevfs", {0x9fa2}},
    {"v9fs", {0x1021997}},
    {"vboxsf", {0x786f4256}},
    {"vfat", {0x4d44}},
    {"xenfs", {0xabba1974}},
    {"xfs", {0x58465342}},
    {"z3fold", {0x33}},
    {"zonefs", {0x5a4f4653}},
    {"zsmalloc", {0x58295829}},
};

constexpr size_t SHORTEST_NAME = 3, LONGEST_NAME = 13;

static constexpr size_t length_of(const char *name) {
    size_t length = 0;
    while (name[length])
        length++;
    return length;
}

static constexpr int compare_names(const char *a, size_t length_a, const char *b, size_t length_b) {
    for (size_t i = 0; i < length_a && i < length_b; i++)
        if (a[i] != b[i])
            return a[i] < b[i] ? -1 : 1;
    return (length_a > length_b) - (length_a < length_b);
}

static_assert([] {
    for (size_t i = 0; i < ELEMENTSOF(filesystems); i++) {
        const size_t length = length_of(filesystems[i].name);
        if (length < SHORTEST_NAME || length > LONGEST_NAME)
            return false;
        if (i > 0 && compare_names(filesystems[i - 1].name, length_of(filesystems[i - 1].name),
                                   filesystems[i].name, length) >= 0)
            return false;
    }
    return true;
}());

// All names of the table as a packed list.
static constexpr struct KnownNames {
    char text[ELEMENTSOF(filesystems) * (LONGEST_NAME + 1) + 1] = {};
    constexpr KnownNames() {
        char *at = text;
        for (const FilesystemName &filesystem : filesystems) {
            for (const char *c = filesystem.name; *c; c++)
                *at++ = *c;
            at++;
        }
    }
} known_names;

const FileSystemSetEntry filesystem_sets[_FILESYSTEM_SET_MAX] = {
    {"@basic-api", "Basic filesystem API", "cgroup\0cgroup2\0devpts\0devtmpfs\0mqueue\0proc\0sysfs\0"},
    {"@anonymous", "Anonymous inodes", "anon_inodefs\0pipefs\0sockfs\0"},
    {"@application", "Application virtual filesystems", "autofs\0fuse\0overlay\0"},
    {"@auxiliary-api", "Auxiliary filesystem API",
     "binfmt_misc\0configfs\0efivarfs\0fusectl\0hugetlbfs\0rpc_pipefs\0securityfs\0"},
    {"@common-block", "Common block device filesystems",
     "btrfs\0erofs\0exfat\0ext4\0f2fs\0iso9660\0ntfs3\0squashfs\0udf\0vfat\0xfs\0"},
    {"@historical-block", "Historical block device filesystems", "ext2\0ext3\0minix\0"},
    {"@network", "Well-known network filesystems",
     "afs\0ceph\0cifs\0gfs\0gfs2\0ncp\0ncpfs\0nfs\0nfs4\0ocfs2\0orangefs\0pvfs2\0smb3\0smbfs\0"},
    {"@privileged-api", "Privileged filesystem API", "bpf\0debugfs\0pstore\0tracefs\0"},
    {"@security", "Security/MAC API VFS", "apparmorfs\0selinuxfs\0smackfs\0"},
    {"@temporary", "Temporary filesystems", "ramfs\0tmpfs\0"},
    {"@known", "All known filesystems declared in the kernel", known_names.text},
};

const FilesystemName *filesystems_gperf_lookup(const char *name, size_t length) {
    if (length < SHORTEST_NAME || length > LONGEST_NAME)
        return nullptr;
    size_t begin = 0, end = ELEMENTSOF(filesystems);
    while (begin < end) {
        const size_t middle = (begin + end) / 2;
        const FilesystemName &candidate = filesystems[middle];
        const int order = compare_names(name, length, candidate.name, strlen(candidate.name));
        if (order == 0)
            return &candidate;
        if (order < 0)
            end = middle;
        else
            begin = middle + 1;
    }
    return nullptr;
}

int fs_type_from_string(const char *name, const statfs_f_type_t **ret) {
    const FilesystemName *filesystem = filesystems_gperf_lookup(name, strlen(name));
    if (!filesystem)
        return -EINVAL;
    *ret = filesystem->magic;
    return 0;
}

static bool has_magic(const FilesystemName &filesystem, statfs_f_type_t magic) {
    for (const statfs_f_type_t candidate : filesystem.magic)
        if (candidate == magic)
            return magic != 0;
    return false;
}

const char *fs_type_to_string(statfs_f_type_t magic) {
    // Names that share their number with a better known one.
    constexpr char lesser_names[] =
        "cpuset\0devtmpfs\0ext2\0ext3\0fuseblk\0gfs\0msdos\0ncp\0nfs\0pvfs2\0smb3\0";
    for (const FilesystemName &filesystem : filesystems)
        if (has_magic(filesystem, magic) && !nulstr_get(lesser_names, filesystem.name))
            return filesystem.name;
    return nullptr;
}

const FileSystemSetEntry *filesystem_set_find(const char *name) {
    if (is_empty(name) || name[0] != '@')
        return nullptr;
    for (const FileSystemSetEntry &set : filesystem_sets)
        if (streq(set.name, name))
            return &set;
    return nullptr;
}

bool fs_in_group(const struct statfs *status, FileSystemSetIndex set) {
    for (const char *name : each_nulstr(filesystem_sets[set].value)) {
        const FilesystemName *filesystem = filesystems_gperf_lookup(name, strlen(name));
        if (filesystem && has_magic(*filesystem, status->f_type))
            return true;
    }
    return false;
}

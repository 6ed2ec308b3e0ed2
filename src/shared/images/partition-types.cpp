/*
 * Translates between the type identifiers of GPT partitions, their names, architectures and roles,
 * and checks the labels and headers of such tables. One constant table holds all types: macros
 * make six rows for an architecture and a suffix, and the types without an architecture follow
 * singly. Lookups go through find_type(), which walks the table from its start and takes the first
 * match, so the order of the rows decides which of several names an identifier gets. Text is
 * turned into an identifier first and then looked up by it, which replaces an alias with the usual
 * name.
 */
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/images/partition-designators.h"

#include <string.h>

// The six types of an architecture, under the names that the infix makes.
#define TYPES(infix, architecture, root, root_verity, root_signature, usr, usr_verity, usr_signature)        \
    {CV_ID128(root), "root" infix, architecture, PARTITION_ROOT},                                            \
        {CV_ID128(root_verity), "root" infix "-verity", architecture, PARTITION_ROOT_VERITY},                \
        {CV_ID128(root_signature), "root" infix "-verity-sig", architecture, PARTITION_ROOT_VERITY_SIG},     \
        {CV_ID128(usr), "usr" infix, architecture, PARTITION_USR},                                           \
        {CV_ID128(usr_verity), "usr" infix "-verity", architecture, PARTITION_USR_VERITY},                   \
        {CV_ID128(usr_signature), "usr" infix "-verity-sig", architecture, PARTITION_USR_VERITY_SIG},

// The infix is a parameter so that one set of identifiers can appear under several names without
// being written twice. "-alpha" makes "root-alpha", "root-alpha-verity", "root-alpha-verity-sig"
// and the same three for usr. The strings must keep the order of TYPES: root, its Verity
// partition, its signature, then those of usr. They all look alike, so a swapped pair would still
// compile and give partitions the wrong role.
#define TYPES_ALPHA(infix)                                                                                   \
    TYPES(infix, ARCHITECTURE_ALPHA, "6523f8ae3eb14e2aa05a18b695ae656f", "fc56d9e9e6e54c06be32e74407ce09a5", \
          "d46495b7a053414f80f7700c99921ef8", "e18cf08c33ec4c0d8246c6c6fb3da024",                            \
          "8cce0d25c0d04a44bd8746331bf1df67", "5c6e1c76076a457aa0fef3b4cd21ce6e")

#define TYPES_ARC(infix)                                                                                     \
    TYPES(infix, ARCHITECTURE_ARC, "d27f46ed29194cb8bd259531f3c16534", "24b2d9750f974521afa1cd531e421b8d",   \
          "143a70bacbd34f06919f6c05683a78bc", "7978a68363164922bbee38bff5a2fecc",                            \
          "fca0598cd88045918c164eda05c7347c", "94f9a9a19971427aa40050cb297f0f35")

// In the table twice, as -arm and then as -armv7l: "root-armv7l" is understood, but its identifier
// is shown as "root-arm".
#define TYPES_ARM(infix)                                                                                     \
    TYPES(infix, ARCHITECTURE_ARM, "69dad7102ce44e3cb16c21a1d49abed3", "7386cdf2203c47a9a498f2ecce45a2d6",   \
          "42b0455feb11491d98d356145ba9d037", "7d0359a302b34f0a865c654403e70625",                            \
          "c215d7517bcd4649be906627490a4c05", "d7ff812f37d14902a810d76ba57b975a")

// Used for -arm64 and -aarch64; the first of them is the name that an identifier is turned into.
#define TYPES_ARM64(infix)                                                                                   \
    TYPES(infix, ARCHITECTURE_ARM64, "b921b0451df041c3af444c6f280d3fae", "df3300ced69f4c92978c9bfb0f38d820", \
          "6db69de629f44758a7a5962190f00ce3", "b0e01050ee5f4390949a9101b17104e9",                            \
          "6e11a4e7fbca4dedb9e9e1a512bb664e", "c23ce4ff44bd4b00b2d4b41b3419e02a")

#define TYPES_IA64(infix)                                                                                    \
    TYPES(infix, ARCHITECTURE_IA64, "993d8d3df80e4225855a9daf8ed7ea97", "86ed10d5b60745bb8957d350f23d0571",  \
          "e98b36ee32ba48829b120ce14655f46a", "4301d2a64e3b4b2abb949e0b2c4225ea",                            \
          "6a491e033be745458e3883320e0ea880", "8de58bc22a43460db14ea76e4a17b47f")

#define TYPES_LOONGARCH64(infix)                                                                             \
    TYPES(infix, ARCHITECTURE_LOONGARCH64, "77055800792c4f94b39a98c91b762bb6",                               \
          "f3393b22e9af4613a9489d3bfbd0c535", "5afb67ebecc84f85ae8eac1e7c50e7d0",                            \
          "e611c702575c4cbe9a46434fa0bf7e3f", "f46b2c2659ae48f09106c50ed47f673d",                            \
          "b024f315d330444c846144bbde524e99")

#define TYPES_MIPS(infix)                                                                                    \
    TYPES(infix, ARCHITECTURE_MIPS, "e94345446e2c47ccbae212d6deafb44c", "7a430799f7114c7e8e5b1d685bd48607",  \
          "bba210a29c5d45ee9e87ff2ccbd002d0", "773b2abc2a9943988bf503baac40d02b",                            \
          "6e5a1bc8d22349b7bca837a5fcceb996", "97ae158df216497b8057f7f905770f54")

#define TYPES_MIPS64(infix)                                                                                  \
    TYPES(infix, ARCHITECTURE_MIPS64, "d113af7680ef41b4bdb60cff4d3d4a25",                                    \
          "579536f86a334055a95adf2d5e2c42a8", "43ce94d40f3d49998250b9deafd98e6e",                            \
          "57e13958733143658e6e35eeee17c61b", "81cf9d9074584df48dcfc8a3a404f09b",                            \
          "05816ce2dd404ac6a61d37d32dc1ba7d")

#define TYPES_MIPS_LE(infix)                                                                                 \
    TYPES(infix, ARCHITECTURE_MIPS_LE, "37c58c8ad9134156a25f48b1b64e07f0",                                   \
          "d7d150d22a044a338f1216651205ff7b", "c919cc1f44564eff918cf75e94525ca5",                            \
          "0f4868e999524706979f3ed3a473e947", "46b98d8db55c4e8faab337fca7f80752",                            \
          "3e23ca0ba4bc4b4e80875ab6a26aa8a9")

#define TYPES_MIPS64_LE(infix)                                                                               \
    TYPES(infix, ARCHITECTURE_MIPS64_LE, "700bda437a344507b179eeb93d7a7ca3",                                 \
          "16b417f83e064f578dd29b5232f41aa6", "904e58ef5c654a319c576af5fc7c5de7",                            \
          "c97c1f32ba0640b49f22236061b08aa8", "3c3d61feb5f3414dbb718739a694a4ef",                            \
          "f2c2c7eeadcc4351b5c6ee9816b66e16")

#define TYPES_PARISC(infix)                                                                                  \
    TYPES(infix, ARCHITECTURE_PARISC, "1aacdb3b54444138bd9ee5c2239b2346",                                    \
          "d212a430fbc549f9a983a7feef2b8d0e", "15de617065d3431c916eb0dcd8393f25",                            \
          "dc4a448069174262a4ecdb9384949f25", "5843d618ec3748d79f12cea8e08768b2",                            \
          "450dd7d1322445ec9cf2a43a346d71ee")

#define TYPES_PPC(infix)                                                                                     \
    TYPES(infix, ARCHITECTURE_PPC, "1de3f1effa9847b58dcd4a860a654d78", "98cfe649158846dcb2f0add147424925",   \
          "1b31b5aaadd9463ab2edbd467fc857e7", "7d14fec5cc71415d9d6c06bf0b3c3eaf",                            \
          "df765d00270e49e5bc75f47bb2118b09", "7007891dd3714a8086a45cb875b9302e")

#define TYPES_PPC64(infix)                                                                                   \
    TYPES(infix, ARCHITECTURE_PPC64, "912ade1da83949138964a10eee08fbd2", "9225a9a33c194d89b4f6eeff88f17631", \
          "f5e2c20c45b24ffabce92a60737e1aaf", "2c9739e2f06846b39fd001c5a9afbcca",                            \
          "bdb528a5a259475fa87dda53fa736a07", "0b888863d7f84d9e9766239fce4d58af")

// Shared by the spellings -ppc64-le and -ppc64le. The infix stands before "-verity", so
// "root-ppc64le-verity" comes back as "root-ppc64-le-verity".
#define TYPES_PPC64_LE(infix)                                                                                \
    TYPES(infix, ARCHITECTURE_PPC64_LE, "c31c45e63f39412e80fb4809c4980599",                                  \
          "906bd94445894aaea4e4dd983917446a", "d4a236e7e8734c07bf1dbf6cf7f1c3c6",                            \
          "15bb03af77e74d4ab12bc0d084f7491c", "ee2b998321e8415386d9b6901a54d1ce",                            \
          "c8bfbd1e268e45218bbabf314c399557")

#define TYPES_RISCV32(infix)                                                                                 \
    TYPES(infix, ARCHITECTURE_RISCV32, "60d5a7fe8e7d435cb7143dd8162144e1",                                   \
          "ae0253be11674007ac6843926c14c5de", "3a112a7587294380b4cf764d79934448",                            \
          "b933fb225c3f4f91af90e2bb0fa50702", "cb1ee4e38cd04136a0a4aa61a32e8730",                            \
          "c3836a13313745bab583b16c50fe5eb4")

#define TYPES_RISCV64(infix)                                                                                 \
    TYPES(infix, ARCHITECTURE_RISCV64, "72ec70a6cf7440e6bd494bda08e8f224",                                   \
          "b6ed5582440b4209b8da5ff7c419ea3d", "efe0f087ea8d4469821a4c2a96a8386a",                            \
          "beaec34b8442439ba40b984381ed097d", "8f1056be9b0547c481d6be53128e5b54",                            \
          "d2f9000a7a18453fb5cd4d32f77a7b32")

#define TYPES_S390(infix)                                                                                    \
    TYPES(infix, ARCHITECTURE_S390, "08a7acea624c4a2091e86e0fa67d23f9", "7ac63b47b25c463b8df8b4a94e6c90e1",  \
          "3482388e4254435aa241766a065f9960", "cd0f869bd0fb4ca0b1419ea87cc78d66",                            \
          "b663c618e7bc4d6d90aa11b756bb1797", "17440e4fa8d0467fa46e3912ae6ef2c5")

#define TYPES_S390X(infix)                                                                                   \
    TYPES(infix, ARCHITECTURE_S390X, "5eead9a9fe094a1ea1d7520d00531306", "b325bfbec7be4ab88357139e652d2f6b", \
          "c80187a573a3491a901a017c3fa953e9", "8a4f577050aa4ed3874a99b710db6fea",                            \
          "31741cc41a2a4111a581e00b447d2d06", "3f324816667b46ae86ee9b0c0c6c11b4")

#define TYPES_TILEGX(infix)                                                                                  \
    TYPES(infix, ARCHITECTURE_TILEGX, "c50cdd7038624cc390e1809a8c93ee2c",                                    \
          "966061ec28e44b2eb4a51f0a825a1d84", "b367143997b04a5390f72d5a8f3ad47b",                            \
          "55497029c7c144ccaa39815ed1558630", "2fb4bf5607fa42da81326b139f2026ae",                            \
          "4ede75e26ccc4cc8b9c770334b087510")

// Also in the table as -secondary, far behind -x86, so "usr-secondary" is read as the x86 type and
// comes back as "usr-x86".
#define TYPES_X86(infix)                                                                                     \
    TYPES(infix, ARCHITECTURE_X86, "44479540f29741b29af7d131d5f0458a", "d13c5d3bb5d1422ab29f9454fdc89d76",   \
          "5996fc05109c48de808b23fa0830b676", "75250d768cc6458ebd66bd47cc81a812",                            \
          "8f461b0d14ee4e819aa9049b6fb97abd", "974a71c0de4143c3be5d5c5ccd1ad2c0")

// In the table four times: as -x86-64, -x86_64, -amd64 and with an empty infix. Plain "root" and
// "usr" therefore mean the x86-64 types here.
#define TYPES_X86_64(infix)                                                                                  \
    TYPES(infix, ARCHITECTURE_X86_64, "4f68bce3e8cd4db196e7fbcaf984b709",                                    \
          "2c7357edebd246d9aec123d437ec2bf5", "41092b059fc84523994f2def0408b176",                            \
          "8484680c952148c69c11b0720656f69e", "77ff5f63e7b64633acf41565b864c0e6",                            \
          "e7bb33fb06cf4e818273e543b413e2e2")

// The 28 uses of the macros give 168 rows, and the nine single ones make it 177. The size stands
// in the header, too, and has to change with the rows: one row too many doesn't compile, but one
// too few leaves a zeroed row at the end, whose null name gpt_partition_type_from_string() would
// compare. TYPES ends in a comma, so none may follow a use of it, not even before the first single
// row. Where an identifier has several names, the usual one must come first. The last two rows
// have a name but no role.
const GptPartitionType gpt_partition_type_table[177] = {
    TYPES_ALPHA("-alpha") TYPES_ARC("-arc") TYPES_ARM("-arm") TYPES_ARM("-armv7l") TYPES_ARM64("-arm64")
        TYPES_ARM64("-aarch64") TYPES_IA64("-ia64") TYPES_LOONGARCH64("-loongarch64") TYPES_MIPS("-mips")
            TYPES_MIPS64("-mips64") TYPES_MIPS_LE("-mips-le") TYPES_MIPS64_LE("-mips64-le")
                TYPES_PARISC("-parisc") TYPES_PPC("-ppc") TYPES_PPC64("-ppc64") TYPES_PPC64_LE("-ppc64-le")
                    TYPES_PPC64_LE("-ppc64le") TYPES_RISCV32("-riscv32") TYPES_RISCV64("-riscv64")
                        TYPES_S390("-s390") TYPES_S390X("-s390x") TYPES_TILEGX("-tilegx") TYPES_X86("-x86")
                            TYPES_X86_64("-x86-64") TYPES_X86_64("-x86_64") TYPES_X86_64("-amd64")
                                TYPES_X86_64("")
                                    TYPES_X86("-secondary"){CV_ID128("c12a7328f81f11d2ba4b00a0c93ec93b"),
                                                            "esp", _ARCHITECTURE_INVALID, PARTITION_ESP},
    {CV_ID128("bc13c2ff59e64262a352b275fd6f7172"), "xbootldr", _ARCHITECTURE_INVALID, PARTITION_XBOOTLDR},
    {CV_ID128("0657fd6da4ab43c484e50933c84b4f4f"), "swap", _ARCHITECTURE_INVALID, PARTITION_SWAP},
    {CV_ID128("933ac7e12eb44f13b8440e14e2aef915"), "home", _ARCHITECTURE_INVALID, PARTITION_HOME},
    {CV_ID128("3b8f842520e04f3b907f1a25a76f98e8"), "srv", _ARCHITECTURE_INVALID, PARTITION_SRV},
    {CV_ID128("4d21b016b53445c2a9fb5c16e091fd2d"), "var", _ARCHITECTURE_INVALID, PARTITION_VAR},
    {CV_ID128("7ec6f5573bc54acab29316ef5df639d1"), "tmp", _ARCHITECTURE_INVALID, PARTITION_TMP},
    {CV_ID128("773f91ef66d449b5bd83d683bf40ad16"), "user-home", _ARCHITECTURE_INVALID,
     _PARTITION_DESIGNATOR_INVALID},
    {CV_ID128("0fc63daf848347728e793d69d8477de4"), "linux-generic", _ARCHITECTURE_INVALID,
     _PARTITION_DESIGNATOR_INVALID},
};

// Takes any condition on a row. The result points into the constant table, so it stays valid and
// nobody frees it; null when no row fits.
static const GptPartitionType *find_type(auto matches) {
    for (const GptPartitionType &type : gpt_partition_type_table)
        if (matches(type))
            return &type;
    return nullptr;
}

// A call with an identifier comes here, since a plain function wins over a template that fits
// equally well. The lambda inside goes to the template above, so this doesn't call itself.
static const GptPartitionType *find_type(cv_id128_t uuid) {
    return find_type([&](const GptPartitionType &type) { return cv_id128_equal(type.uuid, uuid); });
}

// Null for an identifier that the table lacks. For one with aliases this is the name of its first
// row.
const char *gpt_partition_type_uuid_to_string(cv_id128_t uuid) {
    const GptPartitionType *type = find_type(uuid);
    return type ? type->name : nullptr;
}

const char *gpt_partition_type_uuid_to_string_harder(cv_id128_t uuid, char buffer[CV_ID128_UUID_STRING_MAX]) {
    check(buffer);
    const char *name = gpt_partition_type_uuid_to_string(uuid);
    // The buffer is filled only when the table has no name, so callers must read the returned
    // pointer and not the buffer.
    return name ? name : cv_id128_to_uuid_string(uuid, buffer);
}

// Negative both for an unknown identifier and for a type like home that is the same on all
// architectures; the result alone doesn't tell the two apart.
Architecture gpt_partition_type_uuid_to_arch(cv_id128_t uuid) {
    return gpt_partition_type_from_uuid(uuid).arch;
}

GptPartitionType gpt_partition_type_from_uuid(cv_id128_t uuid) {
    const GptPartitionType *type = find_type(uuid);
    // An unknown identifier is no error: it is kept in the result, with a null name and a negative
    // architecture and designator, so the caller can still pass it on. The
    // gpt_partition_type_knows_ functions then answer false, and there are no mount points.
    return type ? *type
                : GptPartitionType{uuid, nullptr, _ARCHITECTURE_INVALID, _PARTITION_DESIGNATOR_INVALID};
}

// Takes a name from the table or else an identifier written as text. Text that is neither returns
// the parser's error and leaves *ret as it was. An identifier that parses but isn't in the table
// succeeds, with a null name in the result. With a null ret this only tests the text.
int gpt_partition_type_from_string(const char *text, GptPartitionType *ret) {
    check(text);
    const GptPartitionType *type =
        find_type([&](const GptPartitionType &known) { return streq(known.name, text); });
    cv_id128_t uuid;
    if (type)
        uuid = type->uuid;
    else
        TRY(cv_id128_from_string(text, &uuid));
    // The row that matched isn't copied, because it may be an alias: "root-amd64" is found in its
    // own row, but its identifier is found first at "root-x86-64", and that is what the caller
    // gets.
    if (ret)
        *ret = gpt_partition_type_from_uuid(uuid);
    return 0;
}

GptPartitionType gpt_partition_type_override_architecture(GptPartitionType type, Architecture arch) {
    // _ARCHITECTURE_INVALID would match the rows that have no architecture. With an unknown type,
    // whose designator is negative as well, that would find "user-home" and return a wrong type.
    check(arch >= 0);
    const GptPartitionType *other = find_type([&](const GptPartitionType &known) {
        return known.designator == type.designator && known.arch == arch;
    });
    // "root-x86-64" with ARCHITECTURE_ARM64 becomes "root-arm64", identifier and name included.
    // Types like esp or home have no row with an architecture and come back unchanged, as do
    // unknown ones.
    return other ? *other : type;
}

// 1: it fits, 0: it is too long, negative: the conversion gave nothing. The limit counts UTF-16
// units, since the table stores a label in 72 bytes. So 36 times "ä" fits, though it is 72 bytes
// in UTF-8, while a character beyond U+FFFF takes two units and 19 of those, being 38 units, are
// too long.
int gpt_partition_label_valid(const char *label) {
    check(label);
    constexpr size_t LABEL_UNITS_MAX = 36;
    const OwnedBlock<char16_t> name(utf8_to_utf16(label, strlen(label)));
    return name ? char16_strlen(name.get()) <= LABEL_UNITS_MAX : -ENOMEM;
}

// Needs just the first 40 bytes of the header, which are what GptHeader covers. The signature
// fills its eight bytes without a terminator, hence memcmp() and no string comparison. The
// revision stands for 1.0, and 92 bytes is the size of the header that it defines. my_lba is the
// block where the header itself lies: 1 for the primary one, so the backup at the end of a disk
// isn't accepted.
bool gpt_header_has_signature(const GptHeader *header) {
    check(header);
    return memcmp(header->signature, "EFI PART", sizeof header->signature) == 0 &&
           header->revision == 0x10000 && header->header_size >= 92 && header->header_size <= 4096 &&
           header->my_lba == 1;
}

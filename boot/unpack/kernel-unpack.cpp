/*
 * Decompresses the payload straight to the output address, moves the ELF segments to where they
 * run and then adjusts the addresses stored in them. The order is fixed: relocation offsets count
 * from the place where the segments run, so place_segments has to come first. The size from
 * unpack_frame also leads to the relocation list, which ends the unpacked data. Decompression
 * errors go through the reporter and come back as UNPACK_FAILED, while a bad ELF file or
 * relocation ends in boot_die.
 */
#include "boot/unpack/kernel-unpack.h"

#include <elf.h>
#define ZSTD_STATIC_LINKING_ONLY
#include <zstd.h>
#include <zstd_errors.h>

#include "boot/runtime/boot-console.h"
#include "boot/runtime/bytes.h"
#include "boot/runtime/heap.h"
#include "boot/unpack/library-call.h"
#include "fundamental/ownership.h"

namespace {

template <typename T> using HeapBlock = Owned<T, boot_heap_release>;

template <typename T> HeapBlock<T> heap_block(size_t size) {
    return HeapBlock<T>(static_cast<T *>(boot_heap_alloc(static_cast<long>(size))));
}

// Whether the library's answer is an error. The reporter gets a text for it.
bool unpack_zstd_error(size_t answer, UnpackErrorReporter report) {
    // zstd returns an error as the negated code in a size_t. A real size negates to a number far
    // above ZSTD_error_maxCode and so counts as success, as does 0.
    const size_t code = -answer;
    if (code == 0 || code >= ZSTD_error_maxCode)
        return false;
    switch (code) {
    case ZSTD_error_prefix_unknown:
        report("Input is not in the ZSTD format (wrong magic bytes)");
        break;
    case ZSTD_error_memory_allocation:
        report("ZSTD decompressor ran out of memory");
        break;
    case ZSTD_error_corruption_detected:
    case ZSTD_error_checksum_wrong:
    case ZSTD_error_dstSize_tooSmall:
        report("ZSTD-compressed data is corrupt");
        break;
    default:
        report("ZSTD-compressed data is probably corrupt");
        break;
    }
    return true;
}

// One call for the whole frame, straight to where the kernel will be. Returns how much was unpacked.
uint64_t unpack_frame(uint8_t *output, UnpackErrorReporter report) {
    const size_t workspace_size = ZSTD_estimateDCtxSize();
    const auto workspace = heap_block<void>(workspace_size);
    ZSTD_DCtx *context = nullptr;
    size_t frame_size = 0, unpacked_size = 0;
    if (workspace) {
        // The guard lives only for this block, so the reporter runs after the processor's state
        // has been put back.
        const LibraryCall library;
        context = ZSTD_initStaticDCtx(workspace.get(), workspace_size);
        frame_size = ZSTD_findFrameCompressedSize(payload_facts.start, payload_facts.length);
        // An error value in frame_size is larger than the payload's length, so nothing is unpacked
        // then and the check after the block reports it.
        if (context && frame_size <= payload_facts.length) {
            const size_t room =
                payload_facts.unpacked_size ? payload_facts.unpacked_size : ~address_of(output);
            unpacked_size = ZSTD_decompressDCtx(context, output, room, payload_facts.start, frame_size);
        }
    }
    if (!context) {
        report("Out of memory while allocating zstd_dctx");
        return UNPACK_FAILED;
    }
    if (unpack_zstd_error(frame_size, report) || unpack_zstd_error(unpacked_size, report))
        return UNPACK_FAILED;
    return unpacked_size;
}

// Moves the segments from where the file has them to where they run. Returns the entry's offset.
uint64_t place_segments(uint8_t *output) {
    Elf64_Ehdr header;
    memcpy(&header, output, sizeof header);
    if (memcmp(header.e_ident, ELFMAG, SELFMAG) != 0)
        boot_die("Kernel is not a valid ELF file");

    const size_t table_size = header.e_phnum * sizeof(Elf64_Phdr);
    const auto segments = heap_block<Elf64_Phdr>(table_size);
    if (!segments)
        boot_die("Failed to allocate space for phdrs");
    // Moving segments can overwrite the header and this table in the output, so both are copied
    // first.
    memcpy(segments.get(), output + header.e_phoff, table_size);

    for (int i = 0; i < header.e_phnum; i++) {
        const Elf64_Phdr &segment = segments[i];
        if (segment.p_type != PT_LOAD)
            continue;
        if (static_cast<uint32_t>(segment.p_align) % KERNEL_SEGMENT_ALIGNMENT != 0)
            boot_die("Alignment of LOAD segment isn't multiple of 2MB");
        // A segment with p_paddr 0x1200000 goes to output + 0x200000. Source and destination may
        // overlap, hence memmove.
        memmove(output + (segment.p_paddr - KERNEL_LINK_ADDRESS), output + segment.p_offset,
                segment.p_filesz);
    }
    return header.e_entry - KERNEL_LINK_ADDRESS;
}

// Adds the distance to every field of a list, which is read backwards up to its 0. Returns what stands before
// that.
template <typename Field>
const int32_t *relocate_fields(const int32_t *entry, uint8_t *output, uint64_t distance,
                               const char *complaint) {
    for (; *entry; entry--) {
        // The entry 0x81234560 is sign-extended to 0xffffffff81234560, which gives the offset
        // 0x234560. An entry below the link address wraps to a huge offset and fails the
        // comparison.
        const uint64_t offset = int64_t{*entry} - (KERNEL_VIRTUAL_BASE + KERNEL_LINK_ADDRESS);
        if (offset > payload_facts.relocation_bound)
            boot_die(complaint);
        Field field;
        memcpy(&field, output + offset, sizeof field);
        field += static_cast<Field>(distance);
        memcpy(output + offset, &field, sizeof field);
    }
    return entry - 1;
}

} // namespace

uint64_t unpack_kernel_payload(uint64_t output_address, uint64_t virtual_address,
                               UnpackErrorReporter report) {
    if (!boot_heap_is_set())
        boot_heap_use_own_area();
    auto *output = at_address<uint8_t>(output_address);
    const uint64_t unpacked_size = unpack_frame(output, report);
    if (unpacked_size == UNPACK_FAILED)
        return UNPACK_FAILED;

    const uint64_t entry_offset = place_segments(output);
    if (const uint64_t distance = virtual_address - KERNEL_LINK_ADDRESS) {
        // From its end backwards, the list holds the 32-bit entries, a 0, the 64-bit entries and
        // another 0, so the second call goes on where the first one stopped. At distance 0 the
        // list isn't read.
        const auto *list = at_address<const int32_t>(output_address + unpacked_size) - 1;
        list = relocate_fields<uint32_t>(list, output, distance, "32-bit relocation outside of kernel!\n");
        relocate_fields<uint64_t>(list, output, distance, "64-bit relocation outside of kernel!\n");
    }
    return entry_offset;
}

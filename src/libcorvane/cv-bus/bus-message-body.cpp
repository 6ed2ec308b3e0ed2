// The memory behind the body of a message: a chain of parts that grows at its end.
#include "basic/files/memory-files.h"
#include "basic/io/descriptor.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-message.h"

#include <sys/mman.h>

static BusBodyPart *poison(cv_bus_message *m) {
    m->poisoned = true;
    return nullptr;
}

BusBodyPart *message_append_part(cv_bus_message *m) {
    if (m->poisoned)
        return nullptr;
    // The first part is embedded in the message and the later ones are allocated, so walking the
    // chain starts at m->body and goes by n_body_parts.
    BusBodyPart *part = &m->body;
    if (m->n_body_parts > 0) {
        part = allocate_zeroed<BusBodyPart>();
        if (!part)
            return poison(m);
        m->body_end->next = part;
    } else
        *part = {};
    // Zero would be a valid descriptor, so a part without a file needs a negative one.
    part->memfd = -EBADF;
    m->body_end = part;
    ++m->n_body_parts;
    return part;
}

// What points into a part's memory follows when it moves.
template <typename Value> static void move_view(Value *&view, const BusBodyPart *part, char *to) {
    const auto *place = reinterpret_cast<const char *>(view), *from = static_cast<const char *>(part->data);
    if (place >= from && place < from + part->size)
        view = reinterpret_cast<Value *>(to + (place - from));
}
static void move_views(cv_bus_message *m, const BusBodyPart *part, char *to) {
    // Must run before the old memory is freed and before part->size changes, as both tell which
    // pointers lie in this part.
    for (size_t i = 0; i < m->n_containers; ++i)
        move_view(m->containers[i].array_size, part, to);
    move_view(m->error.message, part, to);
}

// Makes the part this large; the new bytes begin where it ended.
static char *part_make_space(cv_bus_message *m, BusBodyPart *part, size_t size) {
    if (m->poisoned)
        return nullptr;
    if (!part->data || size > part->allocated) {
        // Doubling keeps many small appends from copying the part each time: the first 20 bytes
        // allocate 128, and growing to 150 allocates 300.
        const size_t allocated = size > 64 ? size * 2 : 128;
        char *data = allocate<char>(allocated);
        if (data && part->data) {
            move_views(m, part, data);
            memcpy(data, part->data, part->size);
            if (m->sensitive) // no copy of a secret stays behind in freed memory
                explicit_bzero(part->data, part->allocated);
            free(part->data);
        }
        if (!data) {
            poison(m);
            return nullptr;
        }
        part->data = data;
        part->allocated = allocated;
        part->free_this = true;
    }
    char *space = static_cast<char *>(part->data) + part->size;
    part->size = size;
    return space;
}

void message_extend_containers(cv_bus_message *m, size_t added) {
    // Goes through the outer arrays as well, since an inner array's bytes count for them too.
    // Other containers have no array_size.
    for (size_t i = 0; i < m->n_containers; ++i)
        if (uint32_t *size = m->containers[i].array_size)
            *size += static_cast<uint32_t>(added);
}

void *message_extend_body(cv_bus_message *m, size_t alignment, size_t size) {
    static char nothing;
    if (m->poisoned)
        return nullptr;
    // Rounds up to the alignment, which must be a power of two. At body size 13 with alignment 8,
    // begin is 16 and the padding 3.
    const size_t begin = (m->body_size + alignment - 1) & ~(alignment - 1);
    const size_t padding = begin - m->body_size;
    size_t end;
    if (!add_fits(begin, size, &end) || end > BUS_MESSAGE_SIZE_LIMIT)
        return poison(m);
    // Nothing to add, but the result must differ from NULL, which means failure.
    if (end == m->body_size)
        return &nothing;

    char *space;
    BusBodyPart *last = m->n_body_parts ? m->body_end : nullptr;
    // The last part is extended only if the padding comes out the same counted from its own start.
    // A part of 4 bytes that begins at 12 ends at 16: for alignment 8 the body needs no padding
    // but the part would need 4, so the value would lie misaligned in memory. It gets a new part
    // instead.
    if (last && !last->sealed && ((last->size + alignment - 1) & ~(alignment - 1)) - last->size == padding) {
        space = part_make_space(m, last, last->size + padding + size);
        if (!space)
            return nullptr;
        for (size_t i = 0; i < padding; ++i)
            *space++ = 0;
    } else {
        if (padding > 0) {
            BusBodyPart *part = message_append_part(m);
            if (!part)
                return nullptr;
            part->size = padding;
            part->is_zero = part->sealed = true;
        }
        space = &nothing;
        if (size > 0) {
            BusBodyPart *part = message_append_part(m);
            space = part ? part_make_space(m, part, size) : nullptr;
            if (!space)
                return nullptr;
        }
    }
    m->body_size = end;
    message_extend_containers(m, padding + size);
    return space;
}

int bus_body_part_map(BusBodyPart *part) {
    static constexpr uint64_t zero = 0;
    if (part->data || part->size == 0)
        return 0;
    // Up to 7 zero bytes share one constant, which spares a mapping of a whole page.
    if (part->is_zero && part->size < sizeof zero) {
        part->data = const_cast<uint64_t *>(&zero);
        return 0;
    }
    if (part->memfd < 0 && !part->is_zero)
        return -EINVAL;
    // mmap takes offsets in whole pages. With pages of 4096, offset 5000 maps from 4096 and data
    // begins 904 bytes in.
    const size_t shift = part->memfd_offset % page_size();
    const size_t length = ALIGN_TO(part->size + shift, page_size());
    if (length == SIZE_MAX || part->size + shift < shift)
        return -EFBIG;
    void *map = mmap(nullptr, length, PROT_READ, MAP_PRIVATE | (part->memfd < 0 ? MAP_ANONYMOUS : 0),
                     part->memfd, static_cast<off_t>(part->memfd_offset - shift));
    if (map == MAP_FAILED)
        return -errno;
    part->mmap_begin = map;
    part->mapped = length;
    part->data = static_cast<char *>(map) + shift;
    part->munmap_this = true;
    return 0;
}

void bus_body_part_unmap(BusBodyPart *part) {
    // Clearing data along with the mapping lets bus_body_part_map map the file again later.
    if (part->memfd < 0 || !part->mmap_begin || !part->munmap_this)
        return;
    check(munmap(part->mmap_begin, part->mapped) == 0);
    part->mmap_begin = part->data = nullptr;
    part->mapped = 0;
    part->munmap_this = false;
}

int bus_message_get_blob(cv_bus_message *m, void **ret, size_t *ret_size) {
    check(m && ret && ret_size);
    const size_t size = bus_message_size(m);
    OwnedString blob(allocate<char>(size));
    if (!blob)
        return -ENOMEM;
    const size_t head = bus_message_header_size(m);
    char *to = blob.get() + head;
    // The fields are padded to a multiple of 8 before the body. The last 8 bytes of the head are
    // zeroed first, and the copy below then covers those that belong to the fields. Without fields
    // the size is 0 and nothing is touched.
    memset(to - 8 * (head > sizeof(BusHeader)), 0, 8 * (head > sizeof(BusHeader)));
    memcpy(blob.get(), m->header, sizeof(BusHeader) + m->fields_size);
    BusBodyPart *part = &m->body;
    for (unsigned i = 0; i < m->n_body_parts; ++i, part = part->next) {
        TRY(bus_body_part_map(part));
        memcpy_safe(to, part->data, part->size);
        to += part->size;
    }
    *ret = blob.release();
    *ret_size = size;
    return 0;
}

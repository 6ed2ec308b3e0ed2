// usage: make-noise MEGABYTES FILE
#include <cstdio>
#include <cstdlib>

#include "tests/boot/kernel/noise.h"

int main(int argc, char **argv) {
    FILE *file = argc == 3 ? fopen(argv[2], "wb") : nullptr;
    if (!file)
        return 1;
    Noise noise;
    // Counts in words of 8 bytes: one megabyte is 1048576 / 8 = 131072 words.
    for (long words = atol(argv[1]) * (1 << 20) / 8; words; words--) {
        const uint64_t word = noise.next();
        if (fwrite(&word, sizeof word, 1, file) != 1)
            return 1;
    }
    // Closing writes out what is still buffered, so a full disk may show only here.
    return fclose(file) != 0;
}

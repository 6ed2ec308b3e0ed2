#pragma once
// What a function writes to a stream: written([&](FILE *f) { unit_dump(u, f, ""); })
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>

inline std::string written(const std::function<void(FILE *)> &write) {
    char *text = nullptr;
    size_t size = 0;
    FILE *f = open_memstream(&text, &size);
    write(f);
    fclose(f);
    const std::string result(text, size);
    free(text);
    return result;
}

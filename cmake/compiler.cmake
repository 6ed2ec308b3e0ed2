# Compiler settings of everything that runs as an ordinary program or library.
# The boot image and the kernel modules run without a C library and bring their own.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)

option(CORVANE_SANITIZE "Build with the address and undefined-behaviour sanitizers" OFF)

add_library(house-style INTERFACE)
target_compile_options(house-style INTERFACE
    -fmacro-prefix-map=${CMAKE_SOURCE_DIR}/= -fmacro-prefix-map=../../= -fno-semantic-interposition
    -Wall -Wextra -Werror -Wvla -Wwrite-strings -Wformat=2 -Wno-format-nonliteral
    -Wno-missing-field-initializers
    # GCC can't know that "return -errno" is always a failure, and takes outputs for unset after it;
    # and it guesses at the length of texts that are cut on purpose.
    $<$<CXX_COMPILER_ID:GNU>:-Wno-maybe-uninitialized -Wno-format-truncation>)
if(CORVANE_SANITIZE)
    set(sanitizers -fsanitize=address,undefined -fno-sanitize-recover=undefined -fno-omit-frame-pointer)
    target_compile_options(house-style INTERFACE ${sanitizers} -O1)
    target_link_options(house-style INTERFACE ${sanitizers})
elseif(CMAKE_BUILD_TYPE STREQUAL "Release")
    # The hardening that a distribution applies to its own packages.
    target_compile_options(house-style INTERFACE
        -O2 -U_FORTIFY_SOURCE -D_FORTIFY_SOURCE=2 -fstack-protector-strong -fstack-clash-protection -fcf-protection)
    target_link_options(house-style INTERFACE -Wl,-z,relro -Wl,-z,now)
endif()

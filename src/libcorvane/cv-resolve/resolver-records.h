#pragma once
// What the resolver and its threads write to each other: records in datagrams, each beginning with a header.
#include <stddef.h>
#include <stdint.h>
#include <sys/socket.h>

constexpr size_t RECORD_MAX = 10240;
constexpr size_t WORKERS_MAX = 16, QUERIES_MAX = 256;

enum RecordType : uint32_t {
    REQUEST_ADDRINFO,
    RESPONSE_ADDRINFO,
    REQUEST_NAMEINFO,
    RESPONSE_NAMEINFO,
    REQUEST_TERMINATE,
    RESPONSE_DIED,
};

struct RHeader {
    RecordType type;
    unsigned id;
    uint64_t length; // of the whole record
};

// Lengths of texts count their NUL; 0 stands for none. The texts follow the record.
struct AddrInfoRequest {
    RHeader header;
    bool hints_valid;
    int ai_flags, ai_family, ai_socktype, ai_protocol;
    size_t node_len, service_len;
};

struct AddrInfoResponse {
    RHeader header;
    int ret, error, h_error;
};

struct SerializedAddrInfo { // followed by the address and the canonical name
    int ai_flags, ai_family, ai_socktype, ai_protocol;
    size_t ai_addrlen, canonname_len;
};

struct NameInfoRequest {
    RHeader header;
    int flags;
    socklen_t sockaddr_len;
    bool gethost : 1, getserv : 1;
};

struct NameInfoResponse {
    RHeader header;
    size_t hostlen, servlen;
    int ret, error, h_error;
};

static_assert(sizeof(RHeader) == 16 && sizeof(AddrInfoRequest) == 56 && sizeof(AddrInfoResponse) == 32 &&
              sizeof(SerializedAddrInfo) == 32 && sizeof(NameInfoRequest) == 32 &&
              sizeof(NameInfoResponse) == 48);

// One thread of a resolver: all of them share its descriptors and a mark that ends them.
struct ResolverThread {
    int request_fd, response_fd;
    const int *dead;
};
void *run_resolver_thread(void *resolver_thread);

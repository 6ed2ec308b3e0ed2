/*
 * Checks the signature of a root hash in user space with OpenSSL. The certificates come from
 * ".crt" files in four folders, the signed content is rebuilt from the hash in the settings, and
 * PKCS7_verify holds the signature against both. A refusal and an absence of certificates give 0,
 * whereas a signature that doesn't parse or a failed allocation gives a negative error.
 */
#include "shared/images/verity-signature.h"

#include "basic/files/config-lists.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/binary-text.h"
#include "basic/text/string-vector.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/crypto/openssl-objects.h"
#include "shared/images/verity-settings.h"

#include <openssl/bio.h>
#include <openssl/pem.h>
#include <openssl/pkcs7.h>
#include <openssl/x509.h>
#include <string.h>

constexpr char CERTIFICATE_FOLDERS[] =
    "/etc/verity.d\0/run/verity.d\0/usr/local/lib/verity.d\0/usr/lib/verity.d\0";

static void free_certificates(STACK_OF(X509) * certificates) { sk_X509_pop_free(certificates, X509_free); }

using OwnedCertificates = Owned<STACK_OF(X509), free_certificates>;
using OwnedCertificate = Owned<X509, X509_free>;
using OwnedSignature = Owned<PKCS7, PKCS7_free>;
using OwnedBio = Owned<BIO, BIO_free>;

static int load_certificates(char *const *paths, OwnedCertificates &ret) {
    ret.reset(TRY_NEW(sk_X509_new_null()));
    for (char *const *path = paths; path && *path; path++) {
        const OwnedStream file(fopen(*path, "re"));
        if (!file) {
            log_debug_errno(errno, "Failed to open '%s', ignoring: %m", *path);
            continue;
        }
        OwnedCertificate certificate(PEM_read_X509(file.get(), nullptr, nullptr, nullptr));
        if (!certificate) {
            log_debug("Failed to load X509 certificate '%s', ignoring.", *path);
            continue;
        }
        // The stack takes over the certificate only if the push succeeds, so the owner lets go of
        // it afterwards.
        if (sk_X509_push(ret.get(), certificate.get()) == 0)
            return -ENOMEM;
        (void) certificate.release();
    }
    return 0;
}

int verity_signature_is_trusted(const VeritySettings *verity) {
    OwnedStrings paths;
    const int r = conf_files_list_nulstr(Out(paths), ".crt", nullptr,
                                         CONF_FILES_REGULAR | CONF_FILES_FILTER_MASKED, CERTIFICATE_FOLDERS);
    if (r < 0)
        return log_debug_errno(r, "Failed to enumerate certificates: %m");
    if (!paths || !paths[0]) {
        log_debug("No userspace dm-verity certificates found.");
        return 0;
    }
    // d2i_PKCS7 moves the pointer past what it parsed. A copy keeps root_hash_sig at the start of
    // its block, where it can be freed.
    const uint8_t *der = verity->root_hash_sig;
    const OwnedSignature signature(d2i_PKCS7(nullptr, &der, static_cast<long>(verity->root_hash_sig_size)));
    if (!signature)
        return log_debug_errno(synthetic_errno(EINVAL), "Failed to parse PKCS7 DER signature data.");
    // What was signed is the hash as hex text, not its bytes: 32 bytes become 64 characters,
    // without a terminator. The BIO reads the text in place, so the text must outlive it.
    const OwnedString text = TRY_NEW(OwnedString(hexmem(verity->root_hash, verity->root_hash_size)));
    const OwnedBio content(TRY_NEW(BIO_new_mem_buf(text.get(), static_cast<int>(strlen(text.get())))));
    OwnedCertificates certificates;
    TRY(load_certificates(paths.get(), certificates));

    // PKCS7_NOINTERN looks for the signer only among the loaded certificates, not among those
    // inside the signature. PKCS7_NOVERIFY skips the check of the signer's chain, which is why no
    // store is passed.
    if (PKCS7_verify(signature.get(), certificates.get(), nullptr, content.get(), nullptr,
                     PKCS7_NOINTERN | PKCS7_NOVERIFY) == 0) {
        log_debug("Userspace PKCS#7 validation failed: %s", openssl_last_error().text);
        return 0;
    }
    log_debug("Userspace PKCS#7 validation succeeded.");
    return 1;
}

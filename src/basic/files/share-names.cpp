/*
 * Splits the name of a share into host, service and path at whichever separator the name began
 * with, checks the pieces it finds, and hands out results only once all of them have passed.
 */
#include "basic/files/share-names.h"

#include "basic/system/host-names.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

int parse_cifs_service(const char *text, char **ret_host, char **ret_service, char **ret_path) {
    if (!text || (!startswith(text, "//") && !startswith(text, "\\\\")))
        return -EINVAL;
    // A name that starts with backslashes is split only at backslashes: \\srv\data\a gives srv,
    // data and a.
    const char separator[] = {text[0], '\0'};
    const char *at = text + 2;

    OwnedString host = TRY_NEW(OwnedString(strdupcspn(at, separator)));
    if (!hostname_is_valid(host.get(), HostnameValidFlags{}))
        return -EINVAL;
    at += strlen(host.get());
    if (!*at)
        return -EINVAL;

    at++;
    OwnedString service = TRY_NEW(OwnedString(strdupcspn(at, separator)));
    if (!filename_is_valid(service.get()))
        return -EINVAL;
    at += strlen(service.get());

    OwnedString path;
    // Without anything after the service the path stays null, and the caller gets that null along
    // with success.
    if (*at) {
        path = TRY_NEW(copy_text(at + strspn(at, separator)));
        if (separator[0] != '/')
            string_replace_char(path.get(), separator[0], '/');
        if (!path_is_valid(path.get()) || !path_is_normalized(path_simplify(path.get())))
            return -EINVAL;
    }

    if (ret_host)
        *ret_host = host.release();
    if (ret_service)
        *ret_service = service.release();
    if (ret_path)
        *ret_path = path.release();
    return 0;
}

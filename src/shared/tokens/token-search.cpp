/*
 * Walks through the p11-kit modules, their slots and the tokens in them, and runs a callback in an
 * open session with a token that matches a URI. The way leads from pkcs11_find_token() through
 * module_process() and slot_process() to token_process(), and one rule holds on all levels:
 * -EAGAIN means to go on with the next candidate, while any other result, be it success or error,
 * ends the search and is returned. Callbacks steer the search by the same rule, which is how the
 * automatic choice and the listing work. Sessions and modules last no longer than the search.
 */
#include "shared/tokens/token-search.h"

#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/tools/table-output.h"

// The fields of a token have a fixed width and are padded with blanks. They are shown at terminals, where
// control characters would be commands.
template <size_t width> static char *text_of_field(const unsigned char (&field)[width]) {
    // The field has no terminating zero if its text fills it, so the copy gets one: a label of 32
    // bytes needs 33.
    char text[width + 1];
    memcpy(text, field, width);
    text[width] = 0;
    // A control character may have several bytes, and all of them are overwritten: U+0085 is C2 85
    // and becomes two blanks. For other text the size has to be 0, so that memset() changes
    // nothing. Stripping comes afterwards and so removes blanks made here at either end, too.
    for (char *c = text; *c; c++)
        memset(c, ' ', utf8_control_size(c));
    return strdup(strstrip(text));
}

// The caller frees the text, here and in the next two functions. Null means out of memory; a field
// of blanks gives an empty text.
char *pkcs11_token_label(const CK_TOKEN_INFO *token_info) { return text_of_field(token_info->label); }
char *pkcs11_token_manufacturer_id(const CK_TOKEN_INFO *token_info) {
    return text_of_field(token_info->manufacturerID);
}
char *pkcs11_token_model(const CK_TOKEN_INFO *token_info) { return text_of_field(token_info->model); }

// Sets the results only along with CKR_OK. Without any slots that's a null list and a count of 0,
// which isn't an error here.
CK_RV pkcs11_get_slot_list_malloc(CK_FUNCTION_LIST *m, CK_SLOT_ID **ret_slotids, CK_ULONG *ret_n_slotids) {
    check(m && ret_slotids && ret_n_slotids);
    CK_RV rv = CKR_OK;
    // The list may grow between the call that counts and the call that fills. Example: 2 slots are
    // counted, a third appears, the second call returns CKR_BUFFER_TOO_SMALL, and the next round
    // counts 3. The limit keeps a module that says so each time from holding us forever; its last
    // code is then returned.
    for (unsigned tries = 0; tries < 16; tries++) {
        CK_ULONG count = 0;
        // CK_FALSE asks for slots without a token as well. slot_process() sorts them out by
        // CKR_TOKEN_NOT_PRESENT.
        rv = m->C_GetSlotList(CK_FALSE, nullptr, &count);
        if (rv != CKR_OK)
            return rv;
        OwnedBlock<CK_SLOT_ID> slots;
        if (count > 0) {
            slots.reset(allocate<CK_SLOT_ID>(count));
            if (!slots)
                return CKR_HOST_MEMORY;
            rv = m->C_GetSlotList(CK_FALSE, slots.get(), &count);
        }
        if (rv == CKR_OK) {
            *ret_slotids = slots.release();
            *ret_n_slotids = count;
        }
        if (rv != CKR_BUFFER_TOO_SMALL) // a reader was plugged in meanwhile
            return rv;
    }
    return rv;
}

// ---- The search: modules have slots, and slots may hold a token ----

namespace {

// Without a URI each token matches. Without a callback the first match that opens a session ends
// the search with 1, which answers whether there is one. The pointers are borrowed from
// pkcs11_find_token() and its caller.
struct Search {
    P11KitUri *uri;
    Pkcs11FindTokenCallback callback;
    void *userdata;
};

} // namespace

static int token_process(const Search &search, CK_FUNCTION_LIST *m, CK_SLOT_ID slotid,
                         const CK_SLOT_INFO *slot_info, const CK_TOKEN_INFO *token_info) {
    const OwnedString label(pkcs11_token_label(token_info));
    if (!label)
        return log_oom();
    CK_SESSION_HANDLE session;
    // CKF_SERIAL_SESSION is mandatory in PKCS#11. CKF_RW_SESSION is left out, so callbacks get a
    // read-only session and can't change objects stored on the token.
    CK_RV rv = m->C_OpenSession(slotid, CKF_SERIAL_SESSION, nullptr, nullptr, &session);
    if (rv == CKR_TOKEN_NOT_RECOGNIZED) // nobody has set it up yet
        return log_debug_errno(synthetic_errno(EAGAIN), "Token is not initialized, ignoring.");
    if (rv != CKR_OK)
        return log_error_errno(synthetic_errno(EIO), "Failed to create session for security token '%s': %s",
                               label.get(), sym_p11_kit_strerror(rv));
    const int r = search.callback ? search.callback(m, session, slotid, slot_info, token_info, search.uri,
                                                    search.userdata)
                                  : 1;
    // The session is closed whatever the callback returned, so a callback mustn't keep the handle.
    // A failure here doesn't replace r, because the callback's work is already done.
    rv = m->C_CloseSession(session);
    if (rv != CKR_OK)
        log_warning("Failed to close session on PKCS#11 token, ignoring: %s", sym_p11_kit_strerror(rv));
    return r;
}

// Trouble with one slot is logged and turned into -EAGAIN, so that a bad reader doesn't hide the
// tokens in others. Running out of memory ends the whole search instead.
static int slot_process(const Search &search, CK_FUNCTION_LIST *m, CK_SLOT_ID slotid) {
    CK_SLOT_INFO slot_info;
    CK_RV rv = m->C_GetSlotInfo(slotid, &slot_info);
    if (rv != CKR_OK)
        return log_warning_errno(synthetic_errno(EAGAIN),
                                 "Failed to acquire slot info for slot %lu, ignoring slot: %s", slotid,
                                 sym_p11_kit_strerror(rv));
    const OwnedTokenUri slot_uri(uri_from_slot_info(&slot_info));
    if (!slot_uri)
        return log_oom();
    if (log_get_max_level() >= LOG_DEBUG) {
        OwnedString text;
        const int code = sym_p11_kit_uri_format(slot_uri.get(), P11_KIT_URI_FOR_ANY, Out(text));
        if (code != P11_KIT_URI_OK)
            return log_warning_errno(synthetic_errno(EAGAIN), "Failed to format slot URI, ignoring slot: %s",
                                     sym_p11_kit_uri_message(code));
        log_debug("Found slot with URI %s", text.get());
    }

    CK_TOKEN_INFO token_info;
    // An empty slot is normal and only worth a debug message, unlike the other errors, which are
    // warnings.
    rv = m->C_GetTokenInfo(slotid, &token_info);
    if (rv == CKR_TOKEN_NOT_PRESENT)
        return log_debug_errno(synthetic_errno(EAGAIN), "Token not present in slot, ignoring.");
    if (rv != CKR_OK)
        return log_warning_errno(synthetic_errno(EAGAIN),
                                 "Failed to acquire token info for slot %lu, ignoring slot: %s", slotid,
                                 sym_p11_kit_strerror(rv));
    OwnedString token_uri;
    TRY(format_token_uri(&token_info, Out(token_uri)));
    // Only the token's own fields are compared with the URI. The slot's URI above serves the log
    // alone.
    if (search.uri && !sym_p11_kit_uri_match_token_info(search.uri, &token_info))
        return log_debug_errno(synthetic_errno(EAGAIN), "Found non-matching token with URI %s.",
                               token_uri.get());
    log_debug("Found matching token with URI %s.", token_uri.get());
    return token_process(search, m, slotid, &slot_info, &token_info);
}

// Like slot_process(), it passes over a module that doesn't answer properly, so that one broken
// driver doesn't spoil the search in the rest.
static int module_process(const Search &search, CK_FUNCTION_LIST *m) {
    const OwnedString name(sym_p11_kit_module_get_name(m));
    if (!name)
        return log_oom();
    log_debug("Trying PKCS#11 module %s.", name.get());
    CK_INFO info;
    CK_RV rv = m->C_GetInfo(&info);
    if (rv != CKR_OK)
        return log_warning_errno(synthetic_errno(EAGAIN),
                                 "Failed to get info on PKCS#11 module, ignoring module: %s",
                                 sym_p11_kit_strerror(rv));
    const OwnedTokenUri uri(uri_from_module_info(&info));
    if (!uri)
        return log_oom();
    OwnedString text;
    const int code = sym_p11_kit_uri_format(uri.get(), P11_KIT_URI_FOR_ANY, Out(text));
    if (code != P11_KIT_URI_OK)
        return log_warning_errno(synthetic_errno(EAGAIN), "Failed to format module URI, ignoring module: %s",
                                 sym_p11_kit_uri_message(code));
    log_debug("Found module with URI %s", text.get());

    OwnedBlock<CK_SLOT_ID> slots;
    CK_ULONG count;
    rv = pkcs11_get_slot_list_malloc(m, Out(slots), &count);
    // count has no value unless the call succeeded, so rv must be looked at before it.
    if (rv != CKR_OK)
        return log_warning_errno(synthetic_errno(EAGAIN), "Failed to get slot list, ignoring module: %s",
                                 sym_p11_kit_strerror(rv));
    if (count == 0)
        return log_debug_errno(synthetic_errno(EAGAIN), "This module has no slots? Ignoring module.");
    for (CK_ULONG i = 0; i < count; i++)
        if (const int r = slot_process(search, m, slots[i]); r != -EAGAIN)
            return r;
    return -EAGAIN;
}

// This finalizes the modules as well as freeing the list. Function lists and sessions that a
// callback has seen are therefore useless once pkcs11_find_token() has returned.
static void release_modules(CK_FUNCTION_LIST **modules) { sym_p11_kit_modules_finalize_and_release(modules); }

// The URI is parsed before any module is loaded, so a malformed one fails early. Its PIN, if it
// has one, is kept out of the message.
int pkcs11_find_token(const char *pkcs11_uri, Pkcs11FindTokenCallback callback, void *userdata) {
    TRY(dlopen_p11kit());
    OwnedTokenUri uri;
    if (pkcs11_uri) {
        const int r = uri_from_string(pkcs11_uri, Out(uri));
        if (r < 0)
            return log_error_errno(r, "Failed to parse PKCS#11 URI '%.*s': %m", length_before_pin(pkcs11_uri),
                                   pkcs11_uri);
    }
    const Owned<CK_FUNCTION_LIST *, release_modules> modules(sym_p11_kit_modules_load_and_initialize(0));
    if (!modules)
        return log_error_errno(synthetic_errno(EIO), "Failed to initialize pkcs11 modules");
    const Search search = {uri.get(), callback, userdata};
    // The list ends with a null pointer. If it's empty, the result is -EAGAIN, the same as when no
    // token matches.
    for (CK_FUNCTION_LIST **m = modules.get(); *m; m++)
        if (const int r = module_process(search, *m); r != -EAGAIN)
            return r;
    return -EAGAIN;
}

// ---- What people search for ----

static int auto_callback(CK_FUNCTION_LIST *, CK_SESSION_HANDLE, CK_SLOT_ID, const CK_SLOT_INFO *,
                         const CK_TOKEN_INFO *token_info, P11KitUri *, void *userdata) {
    // Suitable is a token that has a random number generator and wants a login; others are passed
    // over.
    if (!(token_info->flags & CKF_RNG) || !(token_info->flags & CKF_LOGIN_REQUIRED))
        return -EAGAIN;
    char **uri = static_cast<char **>(userdata);
    if (*uri)
        return log_error_errno(synthetic_errno(ENOTUNIQ), "More than one suitable PKCS#11 token found.");
    return format_token_uri(token_info, uri);
}

// *ret must be null at the start, because auto_callback() gets it as its userdata and reads it.
// The search's -EAGAIN becomes -ENODEV here, so callers don't see the code that only steers the
// search.
int pkcs11_find_token_auto(char **ret) {
    check(ret && !*ret);
    const int r = pkcs11_find_token(nullptr, auto_callback, ret);
    if (r == -EAGAIN)
        return log_error_errno(synthetic_errno(ENODEV), "No suitable PKCS#11 tokens found.");
    return r < 0 ? r : 0;
}

// Returns -EAGAIN even after it has added a row, since anything else would end the search and the
// list would stop at the first token. Only real failures do that.
static int list_callback(CK_FUNCTION_LIST *, CK_SESSION_HANDLE, CK_SLOT_ID, const CK_SLOT_INFO *slot_info,
                         const CK_TOKEN_INFO *token_info, P11KitUri *, void *userdata) {
    // Keeps software tokens out of the list: their slots don't have CKF_HW_SLOT.
    if (!(slot_info->flags & CKF_TOKEN_PRESENT) || !(slot_info->flags & CKF_HW_SLOT))
        return -EAGAIN;
    const OwnedString label(pkcs11_token_label(token_info)),
        manufacturer(pkcs11_token_manufacturer_id(token_info)), model(pkcs11_token_model(token_info));
    if (!label || !manufacturer || !model)
        return log_oom();
    OwnedString uri;
    TRY(format_token_uri(token_info, Out(uri)));
    const int r = table_add_many(static_cast<Table *>(userdata), TABLE_STRING, uri.get(), TABLE_STRING,
                                 label.get(), TABLE_STRING, manufacturer.get(), TABLE_STRING, model.get());
    return r < 0 ? log_error_errno(r, "Failed to add cells to table: %m") : -EAGAIN;
}

int pkcs11_list_tokens(void) {
    const OwnedTable table = table_new("uri", "label", "manufacturer", "model");
    if (!table)
        return log_oom();
    int r = pkcs11_find_token(nullptr, list_callback, table.get());
    // -EAGAIN is the regular end here, as list_callback() returns it for each token that it has
    // dealt with.
    if (r < 0 && r != -EAGAIN)
        return r;
    // The header counts as a row: 1 row means no tokens, and a single token makes 2.
    if (table_get_rows(table.get()) <= 1) {
        log_info("No suitable PKCS#11 tokens found.");
        return 0;
    }
    r = table_print(table.get(), stdout);
    return r < 0 ? log_error_errno(r, "Failed to show device table: %m") : 0;
}

// Makes smart cards of the tokens that a software library keeps: they sit in a reader, are locked after three
// wrong PINs and may have a PIN pad of their own. A blank one is always there, too.
#include <dlfcn.h>
#include <p11-kit/pkcs11.h>

extern "C" {

unsigned card_wrong_pins; // in a row
bool card_has_pin_pad;    // its owner types "1234" there

static CK_FUNCTION_LIST *software;
static CK_FUNCTION_LIST card;

static CK_RV get_slot_info(CK_SLOT_ID slot, CK_SLOT_INFO *info) {
    const CK_RV rv = software->C_GetSlotInfo(slot, info);
    info->flags |= CKF_HW_SLOT;
    return rv;
}

static CK_RV get_token_info(CK_SLOT_ID slot, CK_TOKEN_INFO *info) {
    const CK_RV rv = software->C_GetTokenInfo(slot, info);
    constexpr CK_FLAGS warnings[] = {0, CKF_USER_PIN_COUNT_LOW,
                                     CKF_USER_PIN_COUNT_LOW | CKF_USER_PIN_FINAL_TRY, CKF_USER_PIN_LOCKED};
    info->flags &= ~(warnings[2] | warnings[3]);
    info->flags |= warnings[card_wrong_pins] | (card_has_pin_pad ? CKF_PROTECTED_AUTHENTICATION_PATH : 0);
    return rv;
}

static CK_RV log_in(CK_SESSION_HANDLE session, CK_USER_TYPE user, CK_UTF8CHAR *pin, CK_ULONG size) {
    if (card_wrong_pins == 3)
        return CKR_PIN_LOCKED;
    CK_UTF8CHAR typed[] = {'1', '2', '3', '4'};
    const CK_RV rv = !pin && card_has_pin_pad ? software->C_Login(session, user, typed, sizeof typed)
                                              : software->C_Login(session, user, pin, size);
    card_wrong_pins = rv == CKR_OK ? 0 : card_wrong_pins + 1;
    return rv;
}

__attribute__((visibility("default"))) CK_RV C_GetFunctionList(CK_FUNCTION_LIST **ret) {
    void *library = dlopen("/usr/lib/softhsm/libsofthsm2.so", RTLD_NOW);
    const auto get =
        reinterpret_cast<CK_C_GetFunctionList>(library ? dlsym(library, "C_GetFunctionList") : nullptr);
    if (!get || get(&software) != CKR_OK)
        return CKR_GENERAL_ERROR;
    card = *software;
    card.C_GetSlotInfo = get_slot_info;
    card.C_GetTokenInfo = get_token_info;
    card.C_Login = log_in;
    card.C_GetFunctionList = C_GetFunctionList;
    *ret = &card;
    return CKR_OK;
}
}

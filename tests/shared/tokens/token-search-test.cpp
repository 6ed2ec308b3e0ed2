/*
 * Covers finding tokens by URI, cleaning up their labels, choosing and listing them, and reading
 * the list of slots. The searches run on software cards and collect what the callback sees, while
 * the slot test uses a fake module whose list grows between calls. That fake keeps its count in a
 * static variable, which has to be set before each case.
 */
#include "shared/tokens/token-search.h"

#include "fundamental/memory-blocks.h"
#include "tests/support/captured-output.h"
#include "tests/support/smart-cards.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

// Records each token it is shown. Returning -EAGAIN sends the search on to the next token, and is
// also its final result when no token was accepted.
static int note_label(CK_FUNCTION_LIST *, CK_SESSION_HANDLE, CK_SLOT_ID, const CK_SLOT_INFO *,
                      const CK_TOKEN_INFO *token_info, P11KitUri *, void *userdata) {
    // The label is an allocated string; the temporary owner frees it after the vector has made its
    // copy.
    static_cast<std::vector<std::string> *>(userdata)->push_back(
        OwnedString(pkcs11_token_label(token_info)).get());
    return -EAGAIN;
}

TEST(TokenSearch, VisitsWhatTheUriNames) {
    run_with_smart_cards([](const SmartCards &cards) {
        cards.add("red card");
        cards.add("blue");
        const auto labels = [](const char *uri) {
            std::vector<std::string> visited;
            EXPECT_EQ(pkcs11_find_token(uri, note_label, &visited), -EAGAIN);
            return visited;
        };
        EXPECT_THAT(labels(nullptr), UnorderedElementsAre("red card", "blue"));
        // The escaped space is decoded before comparing. The card holds no object called "key", so
        // that part does not keep a token from being visited.
        EXPECT_THAT(labels("pkcs11:token=red%20card;object=key"), ElementsAre("red card"));
        EXPECT_THAT(labels("pkcs11:token=green"), ElementsAre());
        // Without a callback the search merely reports that a matching token exists, by returning
        // 1.
        EXPECT_EQ(pkcs11_find_token("pkcs11:token=blue", nullptr, nullptr), 1);
        const std::string errors =
            errors_of([] { EXPECT_EQ(pkcs11_find_token("token=blue", nullptr, nullptr), -EINVAL); });
        EXPECT_EQ(errors, "Failed to parse PKCS#11 URI 'token=blue': Invalid argument\n");
    });
}

TEST(TokenSearch, LabelsAreFitForTerminals) {
    CK_TOKEN_INFO token = {};
    // The escape character becomes one space and U+009B, two bytes in UTF-8, becomes two, while
    // the letter ä survives. The space at the end is cut off, and so is what follows the zero
    // byte.
    memcpy(token.label, "my\033[2J \u009b2Jcärd \0left over", 26);
    EXPECT_STREQ(OwnedString(pkcs11_token_label(&token)).get(), "my [2J   2Jcärd");
}

TEST(TokenSearch, PicksAndListsTokens) {
    run_with_smart_cards([](const SmartCards &cards) {
        cards.add("mine");
        OwnedString uri;
        ASSERT_EQ(pkcs11_find_token_auto(Out(uri)), 0);
        EXPECT_THAT(uri.get(), AllOf(HasSubstr("pkcs11:"), HasSubstr("manufacturer=SoftHSM%20project")));
        testing::internal::CaptureStdout();
        EXPECT_EQ(pkcs11_list_tokens(), 0);
        const std::string table = testing::internal::GetCapturedStdout();
        // The last pattern fixes the order of the columns: label, manufacturer, model.
        EXPECT_THAT(table, AllOf(HasSubstr("URI"), HasSubstr("token=mine"),
                                 HasSubstr(" mine  SoftHSM project SoftHSM v2\n")));
    });
}

TEST(TokenSearch, GoesWithoutTokens) {
    run_with_smart_cards([](const SmartCards &) {
        OwnedString uri;
        EXPECT_EQ(errors_of([&] { EXPECT_EQ(pkcs11_find_token_auto(Out(uri)), -ENODEV); }),
                  "No suitable PKCS#11 tokens found.\n");
        // An empty list is no failure, unlike the automatic choice above, which has no token to
        // return.
        EXPECT_EQ(errors_of([] { EXPECT_EQ(pkcs11_list_tokens(), 0); }),
                  "No suitable PKCS#11 tokens found.\n");
    });
}

// Readers are plugged in between the two questions for the list.
static CK_ULONG slots_by_now;
static CK_RV list_of_growing_slots(CK_BBOOL, CK_SLOT_ID *slots, CK_ULONG *count) {
    const CK_ULONG room = *count;
    *count = slots_by_now;
    if (!slots) {
        // Grows after the count has been given out: 1 becomes 2 and stays there, 10 or more grows
        // at each question, and 0 never does.
        slots_by_now += slots_by_now == 1 || slots_by_now >= 10;
        return CKR_OK;
    }
    std::fill_n(slots, std::min(room, slots_by_now), 7);
    // As with a real module, the count reports all slots even if the room was too small.
    return room < slots_by_now ? CKR_BUFFER_TOO_SMALL : CKR_OK;
}

TEST(TokenSearch, ReadsGrowingSlotLists) {
    CK_FUNCTION_LIST module = {};
    module.C_GetSlotList = list_of_growing_slots;
    OwnedBlock<CK_SLOT_ID> slots;
    CK_ULONG count = 99;
    // From 1, room for one slot meets two, and the second round succeeds with 2. From 10, each
    // round falls one short until the reader gives up; count then still holds the 2 of the row
    // before, so the order of the rows matters.
    const std::tuple<CK_ULONG, CK_RV, CK_ULONG> cases[] = {
        {0, CKR_OK, 0}, {1, CKR_OK, 2}, {10, CKR_BUFFER_TOO_SMALL, 2}};
    for (const auto &[at_first, result, found] : cases) {
        slots_by_now = at_first;
        EXPECT_EQ(pkcs11_get_slot_list_malloc(&module, Out(slots), &count), result) << at_first;
        EXPECT_EQ(count, found) << at_first;
    }
}

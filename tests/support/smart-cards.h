#pragma once
// Smart cards in software: within the body they are this machine's only security tokens, beside a blank card
// that is always there. It has a /run of its own, and is skipped where the software is missing. The PIN of
// each card is "1234", and three wrong ones lock them all.
#include "tests/support/scratch-folder.h"

#include <functional>
#include <openssl/types.h>
#include <string>

class SmartCards {
public:
    SmartCards();

    void add(const std::string &label) const;
    void add_key(const std::string &card, const std::string &label, EVP_PKEY *key) const;

    unsigned &wrong_pins; // in a row
    bool &have_pin_pads;  // their owner types the right PIN there

private:
    ScratchFolder folder_;
};

void run_with_smart_cards(const std::function<void(SmartCards &cards)> &body);

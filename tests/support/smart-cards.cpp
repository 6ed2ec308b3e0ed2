/*
 * Sets up software tokens for p11-kit in an isolated case with an empty /run and module folder.
 * run_with_smart_cards() makes the SmartCards there, whose constructor registers the test module
 * and points SoftHSM to a folder of its own; the body then adds cards and keys through
 * softhsm2-util. The two public references lead straight into the loaded module, so a test reads
 * and sets its variables directly.
 */
#include "tests/support/smart-cards.h"

#include "tests/support/isolated-case.h"
#include "tests/support/test-modules.h"

#include <dlfcn.h>
#include <fstream>
#include <gtest/gtest.h>
#include <openssl/pem.h>
#include <unistd.h>

using std::operator""s;

namespace {

constexpr char PROGRAM[] = "/usr/bin/softhsm2-util";
constexpr char MODULES[] = "/usr/share/p11-kit/modules"; // names the libraries of tokens

void run(const std::string &arguments) {
    // A shell splits this line, which is why labels are put in single quotes and may not contain
    // one.
    EXPECT_EQ(system((PROGRAM + (" " + arguments) + " --pin 1234 > /dev/null").c_str()), 0) << arguments;
}

// Loaded here, the module stays the same one for every search.
template <typename T> T &variable(const char *name) {
    void *module = dlopen(test_module("card-module.so").c_str(), RTLD_NOW);
    void *place = module ? dlsym(module, name) : nullptr;
    if (!place)
        throw std::runtime_error(dlerror());
    // Nothing checks the type: T has to be the one that the module declares for this name.
    return *static_cast<T *>(place);
}

} // namespace

SmartCards::SmartCards()
    : wrong_pins(variable<unsigned>("card_wrong_pins")), have_pin_pads(variable<bool>("card_has_pin_pad")) {
    EXPECT_TRUE(std::ofstream(MODULES + "/card.module"s)
                << "module: " << test_module("card-module.so") << "\n");
    folder_.file("cards.conf",
                 "directories.tokendir = " + folder_.folder("cards") + "\nobjectstore.backend = file\n");
    // Keeps the p11-kit settings of the user who runs the test out of it.
    setenv("P11_KIT_NO_USER_CONFIG", "1", 1);
    setenv("SOFTHSM2_CONF", folder_.path("cards.conf").c_str(), 1);
}

void SmartCards::add(const std::string &label) const {
    run("--init-token --free --so-pin 12345678 --label '" + label + "'");
}

void SmartCards::add_key(const std::string &card, const std::string &label, EVP_PKEY *key) const {
    const std::string path = folder_.path(label);
    FILE *f = fopen(path.c_str(), "w");
    ASSERT_TRUE(f);
    // Without a cipher the key is written unencrypted, so the import needs no password for it.
    EXPECT_EQ(PEM_write_PKCS8PrivateKey(f, key, nullptr, nullptr, 0, nullptr, nullptr), 1);
    // Closed before the import, or part of the key could still be in the buffer.
    fclose(f);
    // Shared by all cards, so each key gets another number: 10, then 11.
    static int id = 10;
    run("--import " + path + " --token '" + card + "' --label '" + label + "' --id " + std::to_string(id++));
}

void run_with_smart_cards(const std::function<void(SmartCards &cards)> &body) {
    if (access(PROGRAM, X_OK) != 0)
        GTEST_SKIP() << PROGRAM << " is not installed";
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", MODULES}}, [&] {
        SmartCards cards;
        body(cards);
    });
}

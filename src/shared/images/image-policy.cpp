/*
 * Holds image policies, which say for each partition of a disk image which protection and settings
 * are acceptable, and turns them into text and back. Parsing stores flags just as they were
 * written; they are widened and stripped of meaningless bits only when a partition is looked up. A
 * lookup takes an explicit rule first, then one derived from the file system that a verity or
 * signature partition belongs to, then the default. Comparing and simplifying build on that
 * lookup, so they judge by what is allowed rather than by spelling. A null policy counts as one
 * that allows everything, and errors travel as negative values, even inside the flags type.
 */
#include "shared/images/image-policy.h"

#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/state/state-lines.h"

#include <algorithm>
#include <stddef.h>

// Returns the enum rather than int, so that combined flags can be stored and passed on without a
// cast at each use. The enum has int as its fixed underlying type, so every combination of bits is
// a valid value.
static constexpr PartitionPolicyFlags operator|(PartitionPolicyFlags a, int b) {
    return static_cast<PartitionPolicyFlags>(static_cast<int>(a) | b);
}
static constexpr PartitionPolicyFlags operator&(PartitionPolicyFlags a, int b) {
    return static_cast<PartitionPolicyFlags>(static_cast<int>(a) & b);
}

// ---- Policies for common purposes ----

static constexpr auto PROTECTED_OR_PLAIN = PARTITION_POLICY_VERITY | PARTITION_POLICY_SIGNED |
                                           PARTITION_POLICY_ENCRYPTED | PARTITION_POLICY_UNPROTECTED |
                                           PARTITION_POLICY_ABSENT,
                      ENCRYPTED_OR_PLAIN =
                          PARTITION_POLICY_ENCRYPTED | PARTITION_POLICY_UNPROTECTED | PARTITION_POLICY_ABSENT,
                      PLAIN = PARTITION_POLICY_UNPROTECTED | PARTITION_POLICY_ABSENT,
                      SIGNED = PARTITION_POLICY_SIGNED | PARTITION_POLICY_ABSENT;

// In these constants the second field is a count kept by hand: lookups stop there, so a rule added
// without raising it would be ignored. The rules must also rise by designator, which
// image_policy_to_string checks.
const ImagePolicy image_policy_allow = {PARTITION_POLICY_OPEN, 0, {}};
const ImagePolicy image_policy_deny = {PARTITION_POLICY_ABSENT, 0, {}};
const ImagePolicy image_policy_ignore = {PARTITION_POLICY_IGNORE, 0, {}};
const ImagePolicy image_policy_sysext = {
    PARTITION_POLICY_IGNORE, 2, {{PARTITION_ROOT, PROTECTED_OR_PLAIN}, {PARTITION_USR, PROTECTED_OR_PLAIN}}};
// Unlike the policy above, this one accepts neither plain verity nor an encrypted or unprotected
// file system: root and usr are signed or not there at all.
const ImagePolicy image_policy_sysext_strict = {
    PARTITION_POLICY_IGNORE, 2, {{PARTITION_ROOT, SIGNED}, {PARTITION_USR, SIGNED}}};
const ImagePolicy image_policy_confext = {PARTITION_POLICY_IGNORE, 1, {{PARTITION_ROOT, PROTECTED_OR_PLAIN}}};
const ImagePolicy image_policy_container = {PARTITION_POLICY_IGNORE,
                                            8,
                                            {{PARTITION_ROOT, PROTECTED_OR_PLAIN},
                                             {PARTITION_USR, PROTECTED_OR_PLAIN},
                                             {PARTITION_HOME, ENCRYPTED_OR_PLAIN},
                                             {PARTITION_SRV, ENCRYPTED_OR_PLAIN},
                                             {PARTITION_ESP, PLAIN},
                                             {PARTITION_XBOOTLDR, PLAIN},
                                             {PARTITION_TMP, ENCRYPTED_OR_PLAIN},
                                             {PARTITION_VAR, ENCRYPTED_OR_PLAIN}}};
const ImagePolicy image_policy_host = {PARTITION_POLICY_IGNORE,
                                       9,
                                       {{PARTITION_ROOT, PROTECTED_OR_PLAIN},
                                        {PARTITION_USR, PROTECTED_OR_PLAIN},
                                        {PARTITION_HOME, ENCRYPTED_OR_PLAIN},
                                        {PARTITION_SRV, ENCRYPTED_OR_PLAIN},
                                        {PARTITION_ESP, PLAIN},
                                        {PARTITION_XBOOTLDR, PLAIN},
                                        {PARTITION_SWAP, ENCRYPTED_OR_PLAIN},
                                        {PARTITION_TMP, ENCRYPTED_OR_PLAIN},
                                        {PARTITION_VAR, ENCRYPTED_OR_PLAIN}}};
const ImagePolicy image_policy_service = {PARTITION_POLICY_IGNORE,
                                          6,
                                          {{PARTITION_ROOT, PROTECTED_OR_PLAIN},
                                           {PARTITION_USR, PROTECTED_OR_PLAIN},
                                           {PARTITION_HOME, ENCRYPTED_OR_PLAIN},
                                           {PARTITION_SRV, ENCRYPTED_OR_PLAIN},
                                           {PARTITION_TMP, ENCRYPTED_OR_PLAIN},
                                           {PARTITION_VAR, ENCRYPTED_OR_PLAIN}}};

// Returns a reference, not a copy, so the result is good only as long as the policy passed in; the
// fallback is a constant that stays.
static const ImagePolicy &or_open(const ImagePolicy *policy) { return policy ? *policy : image_policy_allow; }

// ---- What a policy allows ----

PartitionPolicyFlags partition_policy_flags_extend(PartitionPolicyFlags flags) {
    // An empty group means that any choice is fine, so it is filled with all its bits. For verity
    // alone (1), the read-only group adds 192 and the growfs group 768, which gives 961. A group
    // with at least one bit stays as it is.
    for (const int group :
         {_PARTITION_POLICY_USE_MASK, _PARTITION_POLICY_READ_ONLY_MASK, _PARTITION_POLICY_GROWFS_MASK})
        if (!(flags & group))
            flags = flags | group;
    return flags;
}

// Brings flags into a form in which two rules for the same partition can be compared bit by bit
// and tested with a plain mask.
PartitionPolicyFlags partition_policy_normalized_flags(const PartitionPolicy *policy) {
    check(policy);
    // Widening has to come before the stripping below. The other way round, a use group emptied by
    // stripping would be filled again and would allow everything. As it is, "verity" on a
    // partition that has no verity partition ends with no use bits at all.
    PartitionPolicyFlags flags = partition_policy_flags_extend(policy->flags);
    const PartitionDesignator d = policy->designator;
    // A verity or signature partition is itself never under verity or encrypted, so these bits say
    // nothing about it.
    if (partition_verity_to_data(d) >= 0 || partition_verity_sig_to_data(d) >= 0)
        flags = flags & ~(PARTITION_POLICY_VERITY | PARTITION_POLICY_SIGNED | PARTITION_POLICY_ENCRYPTED);
    // Without a matching verity partition the data can't be checked that way. Encryption needs no
    // second partition, so its bit stays.
    if (partition_verity_of(d) < 0)
        flags = flags & ~(PARTITION_POLICY_VERITY | PARTITION_POLICY_SIGNED);
    // What isn't there has no flags either.
    if ((flags & _PARTITION_POLICY_USE_MASK) == PARTITION_POLICY_ABSENT)
        flags = flags & ~(_PARTITION_POLICY_READ_ONLY_MASK | _PARTITION_POLICY_GROWFS_MASK);
    return flags;
}

// Lets a default or a derived value be normalized for one partition. The designator is needed
// because it decides which bits are stripped.
static PartitionPolicyFlags normalized(PartitionDesignator designator, PartitionPolicyFlags flags) {
    const PartitionPolicy rule = {designator, flags};
    return partition_policy_normalized_flags(&rule);
}

// A negative result means that neither a rule nor a derived rule exists, and callers that want an
// answer in any case use image_policy_get_exhaustively. A null policy gives open flags for each
// designator, never the negative result for a missing rule.
PartitionPolicyFlags image_policy_get(const ImagePolicy *policy, PartitionDesignator designator) {
    if (!policy)
        return normalized(designator, PARTITION_POLICY_OPEN);
    // An explicit rule wins over the derivation below, also for verity and signature partitions.
    // The scan doesn't depend on the order of the rules.
    for (size_t i = 0; i < policy->n_policies; i++)
        if (policy->policies[i].designator == designator)
            return partition_policy_normalized_flags(&policy->policies[i]);

    // What protects a file system may be there when the file system may be protected that way.
    PartitionDesignator data = partition_verity_to_data(designator);
    // A verity partition is of use for both verity and signed, a signature partition for signed
    // only. With "root=verity", the verity partition of root therefore gets a derived rule, while
    // its signature partition falls through to the default.
    int needed = PARTITION_POLICY_VERITY | PARTITION_POLICY_SIGNED;
    if (data < 0) {
        data = partition_verity_sig_to_data(designator);
        needed = PARTITION_POLICY_SIGNED;
    }
    if (data < 0)
        return _PARTITION_POLICY_FLAGS_INVALID;
    // Asks for the rule of the file system itself, which may be missing too; the default is not
    // mixed in here.
    const PartitionPolicyFlags flags = image_policy_get(policy, data);
    // The sign has to be tested first, since a negative number has high bits set and could pass
    // the mask test.
    if (flags < 0 || !(flags & needed))
        return flags < 0 ? flags : _PARTITION_POLICY_FLAGS_INVALID;
    constexpr int same =
        PARTITION_POLICY_IGNORE | _PARTITION_POLICY_READ_ONLY_MASK | _PARTITION_POLICY_GROWFS_MASK;
    // Whether the partition may be unused or absent, and its read-only and growfs settings, follow
    // the file system. For root=verity (961 when normalized) the mask keeps 960, and unprotected
    // adds 8, giving 968: the verity partition has to be there, as plain data.
    return normalized(designator, (flags & same) | PARTITION_POLICY_UNPROTECTED);
}

PartitionPolicyFlags image_policy_get_exhaustively(const ImagePolicy *policy,
                                                   PartitionDesignator designator) {
    // The negative answer for a missing rule is replaced by the default, normalized for this very
    // designator, so one default can give different flags for different partitions.
    const PartitionPolicyFlags flags = image_policy_get(policy, designator);
    return flags >= 0 ? flags : normalized(designator, or_open(policy).default_flags);
}

// Gives -1, 0 or 1 by designator alone; two rules with different flags for the same partition
// compare as equal.
int partition_policy_compare(const PartitionPolicy *a, const PartitionPolicy *b) {
    return a->designator < b->designator ? -1 : a->designator > b->designator;
}

// Compares flags as stored, without widening: "root=verity" and
// "root=verity+read-only-on+read-only-off" differ here but are equivalent below. The counts are
// compared before std::equal runs, because it takes the length from the first range and would
// otherwise read past the rules of the second.
bool image_policy_equal(const ImagePolicy *a, const ImagePolicy *b) {
    const ImagePolicy &x = or_open(a), &y = or_open(b);
    return x.default_flags == y.default_flags && x.n_policies == y.n_policies &&
           std::equal(x.policies, x.policies + x.n_policies, y.policies, [](const auto &p, const auto &q) {
               return p.designator == q.designator && p.flags == q.flags;
           });
}

// Gives 1 for equivalent, 0 for different and a negative error, so the result must not be used as
// a plain truth value.
int image_policy_equivalent(const ImagePolicy *a, const ImagePolicy *b) {
    // Defaults are compared on their own, so policies with different defaults differ even if rules
    // cover each partition. They are widened first: no flags (0) and "open" (63) both become 1023
    // and match.
    if (partition_policy_flags_extend(or_open(a).default_flags) !=
        partition_policy_flags_extend(or_open(b).default_flags))
        return 0;
    // Asking for each designator in turn also catches derived rules, which a comparison of the
    // rule lists would miss.
    for (int i = 0; i < _PARTITION_DESIGNATOR_MAX; i++) {
        const auto d = static_cast<PartitionDesignator>(i);
        const PartitionPolicyFlags x = image_policy_get_exhaustively(a, d),
                                   y = image_policy_get_exhaustively(b, d);
        if (x < 0 || y < 0)
            return x < 0 ? x : y;
        if (x != y)
            return 0;
    }
    return 1;
}

// An error from the comparison counts as not equivalent, as it does in the two functions below.
bool image_policy_equiv_allow(const ImagePolicy *policy) {
    return image_policy_equivalent(policy, &image_policy_allow) > 0;
}
bool image_policy_equiv_ignore(const ImagePolicy *policy) {
    return image_policy_equivalent(policy, &image_policy_ignore) > 0;
}
bool image_policy_equiv_deny(const ImagePolicy *policy) {
    return image_policy_equivalent(policy, &image_policy_deny) > 0;
}

// ---- As text ----

// In the order in which they are written.
static constexpr struct {
    // One bit, or several for the last two entries. Parsing simply adds them, so "ignore" gives
    // the same 48 as "unused+absent"; writing has to treat them apart.
    PartitionPolicyFlags flags;
    const char *word;
} words[] = {
    {PARTITION_POLICY_VERITY, "verity"},
    {PARTITION_POLICY_SIGNED, "signed"},
    {PARTITION_POLICY_ENCRYPTED, "encrypted"},
    {PARTITION_POLICY_UNPROTECTED, "unprotected"},
    {PARTITION_POLICY_UNUSED, "unused"},
    {PARTITION_POLICY_ABSENT, "absent"},
    {PARTITION_POLICY_READ_ONLY_ON, "read-only-on"},
    {PARTITION_POLICY_READ_ONLY_OFF, "read-only-off"},
    {PARTITION_POLICY_GROWFS_OFF, "growfs-off"},
    {PARTITION_POLICY_GROWFS_ON, "growfs-on"},
    {PARTITION_POLICY_OPEN, "open"},
    {PARTITION_POLICY_IGNORE, "ignore"},
};

// Separators in a row are not merged, so an empty word is a word of its own. The default rule
// "=open" depends on this, as its name is the empty word before the sign. Gives a positive value
// for a word, 0 at the end and a negative error.
static int next_word(const char **cursor, const char *separator, OwnedString *ret) {
    return extract_first_word(cursor, Out(*ret), separator, EXTRACT_DONT_COALESCE_SEPARATORS);
}

PartitionPolicyFlags partition_policy_flags_from_string(const char *text) {
    check(text);
    PartitionPolicyFlags flags{};
    // No flags at all is a valid value that later widens to everything; it is not an error.
    if (is_empty(text) || streq(text, "-"))
        return flags;
    for (const char *cursor = text;;) {
        OwnedString word;
        const int r = next_word(&cursor, "+", &word);
        if (r <= 0)
            return r < 0 ? static_cast<PartitionPolicyFlags>(r) : flags;
        const char *name = strstrip(word.get());
        // An empty word, as in "verity++signed", matches no entry and is refused like an unknown
        // one.
        const auto *known = std::ranges::find_if(words, [&](const auto &w) { return streq(w.word, name); });
        if (known == words + sizeof words / sizeof *words)
            return static_cast<PartitionPolicyFlags>(
                log_debug_errno(synthetic_errno(EBADRQC), "Unknown partition policy flag: %s", name));
        flags = flags | known->flags;
    }
}

// Writes words in table order, whatever order they were read in: "signed+verity" comes back as
// "verity+signed". With simplify, flags that say no more than leaving them out are dropped.
// Negative flags are an error value and are refused.
int partition_policy_flags_to_string(PartitionPolicyFlags flags, bool simplify, char **ret) {
    check(ret);
    if (flags < 0)
        return -EINVAL;
    OwnedStrings all;
    const int use = flags & _PARTITION_POLICY_USE_MASK;
    // All six use bits (63) shorten to "open", and unused with absent (48) to "ignore". Other
    // combinations are spelled out.
    const bool in_one_word = simplify && (use == PARTITION_POLICY_OPEN || use == PARTITION_POLICY_IGNORE);
    if (in_one_word)
        TRY(strv_extend(InOut(all), use == PARTITION_POLICY_OPEN ? "open" : "ignore"));
    for (const auto &[flag, word] : words) {
        const int group = flag & _PARTITION_POLICY_USE_MASK         ? _PARTITION_POLICY_USE_MASK
                          : flag & _PARTITION_POLICY_READ_ONLY_MASK ? _PARTITION_POLICY_READ_ONLY_MASK
                                                                    : _PARTITION_POLICY_GROWFS_MASK;
        // A full read-only or growfs group allows both settings, just as an empty one does after
        // widening, so it can go unmentioned.
        const bool said_by_nothing =
            simplify && group != _PARTITION_POLICY_USE_MASK && (flags & group) == group;
        // Entries of several bits share bits with others: verity (1) overlaps open (63) and would
        // print "open" as well.
        const bool composite = flag == PARTITION_POLICY_OPEN || flag == PARTITION_POLICY_IGNORE;
        if (flags & flag && !composite && !said_by_nothing &&
            !(in_one_word && group == _PARTITION_POLICY_USE_MASK))
            TRY(strv_extend(InOut(all), word));
    }
    *ret = TRY_NEW(strv_is_empty(all.get()) ? OwnedString(strdup("-")) : strv_join(all.get(), "+")).release();
    return 0;
}

// One rule, "root=verity", or the default, "=open".
static int parse_rule(const char *element, ImagePolicy *policy, bool *has_default) {
    OwnedString name;
    const char *rest = element;
    if (TRY(next_word(&rest, "=", &name)) == 0)
        return log_debug_errno(synthetic_errno(EINVAL),
                               "Expected designator name followed by '='; got instead: %s", element);
    // The cursor is null once the text ran out without a separator, which tells "root" from
    // "root=".
    if (!rest)
        return log_debug_errno(synthetic_errno(EINVAL), "Missing '=' in policy expression: %s", element);
    const char *designator_name = strstrip(name.get());
    const bool is_default = is_empty(designator_name);
    PartitionDesignator designator = _PARTITION_DESIGNATOR_INVALID;
    if (is_default) {
        // The flag lives in parse_rules for the whole text, since default_flags already holds a
        // value before any rule is read and can't show whether one was given.
        if (*has_default)
            return log_debug_errno(synthetic_errno(ENOTUNIQ),
                                   "Default partition policy flags specified more than once.");
        *has_default = true;
    } else {
        designator = partition_designator_from_string(designator_name);
        if (designator < 0)
            return log_debug_errno(synthetic_errno(EBADSLT), "Unknown partition designator: %s",
                                   designator_name);
        // Refusing duplicates also keeps the append below within bounds: the array has one slot
        // for each designator, and none can be used twice.
        for (size_t i = 0; i < policy->n_policies; i++)
            if (policy->policies[i].designator == designator)
                return log_debug_errno(synthetic_errno(ENOTUNIQ),
                                       "Partition designator specified more than once: %s", designator_name);
    }

    // Trimming needs a string that may be changed, while rest points into the caller's constant
    // text.
    const OwnedString value(TRY_NEW(strdup(rest)));
    const PartitionPolicyFlags flags = partition_policy_flags_from_string(strstrip(value.get()));
    // The unknown word has already been logged by name, so a second message would only repeat it.
    if (flags == -EBADRQC)
        return flags;
    if (flags < 0)
        return log_debug_errno(flags, "Failed to parse partition policy flags '%s': %m", value.get());
    if (is_default)
        policy->default_flags = flags;
    else
        policy->policies[policy->n_policies++] = {designator, flags};
    return 0;
}

static int parse_rules(const char *text, ImagePolicy *policy) {
    // Set before any rule is read, so that "=..." can override it. For "root=verity" all other
    // partitions thus get ignore: they may exist but are left alone.
    policy->default_flags = streq(text, "*")   ? PARTITION_POLICY_OPEN
                            : streq(text, "~") ? PARTITION_POLICY_ABSENT
                                               : PARTITION_POLICY_IGNORE;
    if (is_empty(text) || streq(text, "-") || streq(text, "*") || streq(text, "~"))
        return 0;
    bool has_default = false;
    for (;;) {
        OwnedString element;
        if (TRY(next_word(&text, ":", &element)) == 0)
            break;
        TRY(parse_rule(element.get(), policy, &has_default));
    }
    // Rules may be written in any order. Sorting lets image_policy_equal compare them by position
    // and satisfies the check in image_policy_to_string.
    std::sort(policy->policies, policy->policies + policy->n_policies,
              [](const auto &a, const auto &b) { return a.designator < b.designator; });
    return 0;
}

// Parses into a local policy and allocates only after success, so *ret is untouched when the text
// is bad. With a null ret the text is merely checked.
int image_policy_from_string(const char *text, ImagePolicy **ret) {
    check(text);
    ImagePolicy policy = {};
    TRY(parse_rules(text, &policy));
    if (ret)
        *ret = TRY_NEW(static_cast<ImagePolicy *>(memdup(&policy, sizeof policy)));
    return 0;
}

// Rules that only repeat the default. Some do and count all the same: for what protects a file system, its
// rule would hold without them.
static void leave_out_repetitions(ImagePolicy *policy) {
    // Each shortening is measured against the policy as it was at the start, so small changes
    // can't add up.
    const ImagePolicy whole = *policy;
    // Going from the back, removing a rule shifts only rules already looked at, so the remaining
    // indexes stay right.
    for (size_t i = policy->n_policies; i-- > 0;) {
        const PartitionPolicy rule = policy->policies[i];
        if (rule.flags != normalized(rule.designator, policy->default_flags))
            continue;
        ImagePolicy shorter = *policy;
        std::copy(policy->policies + i + 1, policy->policies + policy->n_policies, shorter.policies + i);
        shorter.n_policies--;
        // With "root=signed", a rule for the verity partition of root that equals the ignore
        // default (1008) can't go: without it, the derived value would be 968, which demands that
        // the partition is there.
        if (image_policy_equivalent(&shorter, &whole) > 0)
            *policy = shorter;
    }
}

int image_policy_to_string(const ImagePolicy *policy, bool simplify, char **ret) {
    check(ret);
    // These short forms are what parse_rules reads back as the same default without rules. A null
    // policy is equivalent to allow and becomes "*".
    const char *whole = !simplify                           ? nullptr
                        : image_policy_equiv_allow(policy)  ? "*"
                        : image_policy_equiv_ignore(policy) ? "-"
                        : image_policy_equiv_deny(policy)   ? "~"
                                                            : nullptr;
    if (whole) {
        *ret = TRY_NEW(strdup(whole));
        return 0;
    }
    ImagePolicy p = or_open(policy);
    if (simplify)
        leave_out_repetitions(&p);
    OwnedStrings all;
    // TRY in here leaves only the lambda, so each call needs its own TRY to pass the error on.
    const auto add = [&](const char *name, PartitionPolicyFlags flags) {
        OwnedString value;
        TRY(partition_policy_flags_to_string(flags, simplify, Out(value)));
        return strv_take(InOut(all), strjoin(name, "=", value.get()));
    };
    for (size_t i = 0; i < p.n_policies; i++) {
        const PartitionPolicy &rule = p.policies[i];
        // The strict comparison rules out duplicates as well as a wrong order.
        check(rule.designator >= 0 && (i == 0 || p.policies[i - 1].designator < rule.designator));
        TRY(add(partition_designator_to_string(rule.designator), rule.flags));
    }
    // Ignore is what parse_rules assumes when no default is given, so a short text can omit it.
    // Others are written with an empty name, as in "=absent".
    if (!simplify || partition_policy_flags_extend(p.default_flags) !=
                         partition_policy_flags_extend(PARTITION_POLICY_IGNORE))
        TRY(add("", p.default_flags));
    *ret = TRY_NEW(strv_is_empty(all.get()) ? OwnedString(strdup("-")) : strv_join(all.get(), ":")).release();
    return 0;
}

static const char *what_is_wrong(int error) {
    return error == -ENOTUNIQ  ? "Duplicate rule in image policy"
           : error == -EBADSLT ? "Unknown partition type in image policy"
           : error == -EBADRQC ? "Unknown partition policy flag in image policy"
                               : "Failed to parse image policy";
}

// An empty value resets the setting to null, which counts as allowing everything. A bad value
// returns early and leaves the earlier policy in place.
CONFIG_PARSER(config_parse_image_policy) {
    auto *policy = static_cast<ImagePolicy **>(data);
    OwnedImagePolicy parsed;
    if (!is_empty(rvalue)) {
        const int r = image_policy_from_string(rvalue, Out(parsed));
        if (r < 0)
            return log_syntax(unit, LOG_ERR, filename, line, r, "%s, refusing: %s", what_is_wrong(r), rvalue);
    }
    free(*policy);
    *policy = parsed.release();
    return 0;
}

// Unlike in the config parser, an empty text is parsed here and gives a policy that ignores all
// partitions, not a null one. The old policy is freed only once the new one is complete.
int parse_image_policy_argument(const char *text, ImagePolicy **policy) {
    check(text && policy);
    OwnedImagePolicy parsed;
    const int r = image_policy_from_string(text, Out(parsed));
    if (r < 0)
        return log_error_errno(r, "%s: %s", what_is_wrong(r), text);
    free(*policy);
    *policy = parsed.release();
    return 0;
}

// Written without simplifying, so that parsing the line gives back the same rules and flags, not
// just an equivalent policy.
int serialize_image_policy(FILE *f, const char *key, const ImagePolicy *policy) {
    check(f && key);
    if (!policy)
        return 0;
    OwnedString text;
    TRY(image_policy_to_string(policy, false, Out(text)));
    return serialize_item(f, key, text.get());
}

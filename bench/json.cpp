// JSON documents of 2 MB: read with everything that belongs to them, and written. All of them build a tree.
#include "fundamental/memory-blocks.h"
#include "shared/json/json-read.h"
#include "shared/json/json-write.h"

#include <benchmark/benchmark.h>
#include <json-c/json.h>
#include <memory>
#include <random>
#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>
#include <string>

namespace {

constexpr size_t document_size = 2000000;

// Fills an array up to the size.
template <typename Element> std::string array_of(Element element) {
    // The fixed seed gives the same document in every run, which keeps results comparable.
    std::mt19937_64 random(1);
    std::string text = "[";
    // The size is checked before an element is added, so the text ends up slightly over the limit
    // and no element is cut. A size of 1 means that only the bracket is there and no comma is due.
    while (text.size() < document_size)
        text += (text.size() > 1 ? "," : "") + element(random);
    return text + "]";
}

// As a list of a machine's units has them.
std::string record(std::mt19937_64 &random) {
    const std::string number = std::to_string(random() % 100000);
    return R"({"id":"service-)" + number + R"(.service","description":"Service number )" + number +
           R"(","loadState":"loaded","activeState":"active","mainPID":)" + number + R"(,"memoryCurrent":)" +
           std::to_string(random() >> 30) +
           R"(,"needsReload":false,"following":null,"after":["basic.target",)" +
           R"("system.slice"],"activeEnterTimestamp":)" + std::to_string(random() >> 14) + "}";
}

std::string number(std::mt19937_64 &random) {
    char text[32];
    // Dividing 64 random bits by 2^60 gives reals from 0 to 16.
    const double real = static_cast<double>(random()) / 0x1p60;
    // 17 significant digits are enough to restore any double exactly, while 6 make the short
    // numbers that people write. Both kinds occur about equally often.
    snprintf(text, sizeof(text), "%.*g", random() % 2 ? 17 : 6, real);
    // The random shift by 0 to 63 bits spreads integers over all lengths, from one digit to
    // twenty.
    return random() % 2 ? std::to_string(random() >> random() % 64) : text;
}

std::string long_text(std::mt19937_64 &random) {
    std::string text = "\"";
    // Between 500 and 4499 pieces. About one in 80 is no plain letter: half of those are an
    // escaped line break, which a reader must decode and a writer must escape again, and half a
    // character of two bytes in UTF-8.
    for (size_t n = 500 + random() % 4000; n > 0; n--)
        text += random() % 80  ? std::string(1, static_cast<char>('a' + random() % 26))
                : random() % 2 ? "\\n"
                               : "é";
    return text + "\"";
}

struct Ours {
    static constexpr const char *name = "ours";
    explicit Ours(const std::string &text) { json_parse(text.c_str(), {}, Out(value)); }
    size_t write() const {
        OwnedString text;
        return static_cast<size_t>(json_variant_format(value.get(), {}, Out(text)));
    }
    OwnedJson value;
};

struct JsonC {
    static constexpr const char *name = "json-c";
    explicit JsonC(const std::string &text) {
        // The tokener is freed on return, but the tree that it built is a reference of its own,
        // which the destructor gives back.
        const std::unique_ptr<json_tokener, decltype(&json_tokener_free)> reader(json_tokener_new(),
                                                                                 json_tokener_free);
        value = json_tokener_parse_ex(reader.get(), text.data(), static_cast<int>(text.size()));
    }
    // A real that was read keeps its text, and would only copy it.
    void forget_texts() const {
        // Looks at the direct elements alone, which suffices for the flat array of numbers; in the
        // other documents no element is a real, so nothing changes.
        for (size_t i = 0; i < json_object_array_length(value); i++)
            if (json_object *element = json_object_array_get_idx(value, i);
                json_object_is_type(element, json_type_double))
                json_object_set_double(element, json_object_get_double(element));
    }
    // A copy would share the pointer, and both destructors would give back the one reference.
    JsonC(const JsonC &) = delete;
    ~JsonC() { json_object_put(value); }
    size_t write() const {
        size_t length;
        // The returned string belongs to the object, so there is nothing to free here.
        json_object_to_json_string_length(value, JSON_C_TO_STRING_PLAIN, &length);
        return length;
    }
    json_object *value;
};

struct RapidJson {
    static constexpr const char *name = "rapidjson";
    explicit RapidJson(const std::string &text) { value.Parse(text.data(), text.size()); }
    size_t write() const {
        rapidjson::StringBuffer buffer;
        rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
        // Walks the tree and hands each value to the writer, which appends its text to the buffer.
        value.Accept(writer);
        return buffer.GetSize();
    }
    rapidjson::Document value;
};

// The benchmarks run long after this returns and hold the text by reference, so the caller has to
// keep it alive until they are done.
template <typename Library> void add(const char *kind, const std::string &text) {
    const std::string suffix = std::string(kind) + "/" + Library::name;
    benchmark::RegisterBenchmark(("read/" + suffix).c_str(), [&text](benchmark::State &state) {
        // The temporary dies in each round, so reading includes freeing the tree.
        for (auto _ : state)
            benchmark::DoNotOptimize(Library(text));
    });
    benchmark::RegisterBenchmark(("write/" + suffix).c_str(), [&text](benchmark::State &state) {
        const Library document(text);
        // Holds for JsonC alone. It runs before the loop, so that the loop measures formatting of
        // reals and not the dropping of their texts.
        if constexpr (requires { document.forget_texts(); })
            document.forget_texts();
        for (auto _ : state)
            benchmark::DoNotOptimize(document.write());
    });
}

} // namespace

int main(int argc, char **argv) {
    // A named array and not a temporary, because the registered benchmarks refer to its strings
    // until the end of main().
    const std::pair<const char *, std::string> documents[] = {
        {"records", array_of(record)}, {"numbers", array_of(number)}, {"long texts", array_of(long_text)}};
    for (const auto &[kind, text] : documents) {
        add<Ours>(kind, text);
        add<JsonC>(kind, text);
        add<RapidJson>(kind, text);
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}

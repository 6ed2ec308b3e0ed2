#include "profiler/module.h"

// The element types that other profiler objects share with this one.
template class Vector<ComC *>;
template class Vector<SourceFile *>;
template class Vector<Function *>;
template class Vector<target_info_t *>;
template class Vector<memop_info_t *>;
template class Vector<Histable *>;
template class Vector<unsigned long>;
template class Vector<int_pair_t>;
template void qsort(Function **, size_t, CompareItems<Function *>, void *);

Module::Module()
    : functions(new Vector<Function *>), sources(new Vector<SourceFile *>),
      main_source(dbeSession->get_Unknown_Source()) {
    sources->append(main_source);
}

Module::~Module() {
    removeStabsTmp();
    delete sources;
    if (commentary)
        for (ComC *entry : *commentary) {
            free(entry->text);
            delete entry;
        }
    delete commentary;
    delete functions;
    if (counterpart)
        counterpart->counterpart = nullptr;
    delete own_load_object;
    if (language != JAVA)
        delete object_file;
    free(name);
}

void Module::set_name(char *new_name) {
    free(name);
    name = new_name;
}

bool Module::is_fortran() { return language == FORTRAN_77 || language == FORTRAN_90; }

int64_t Module::get_size() {
    int64_t size = 0;
    for (Function *function : *functions)
        size += function->size;
    return size;
}

Vector<Histable *> *Module::get_comparable_objs() {
    update_comparable_objs();
    if (comparable_objs || dbeSession->experiment_groups < 2 || !load_object)
        return comparable_objs;
    const Vector<Histable *> *load_objects = load_object->get_comparable_objs();
    if (!load_objects)
        return nullptr;
    comparable_objs = new Vector<Histable *>;
    for (int64_t i = 0; i < load_objects->size(); i++) {
        auto *other = static_cast<LoadObject *>(load_objects->fetch(i));
        Module *module = other ? other->get_comparable_Module(this) : nullptr;
        comparable_objs->store(i, module);
        if (module)
            module->comparable_objs = comparable_objs;
    }
    dump_comparable_objs();
    return comparable_objs;
}

Function *Module::find_jmethod(const char *method, const char *signature) {
    for (Function *function : *functions)
        if (function->signature && strcmp(function->get_name(SHORT_NAME), method) == 0 &&
            strcmp(function->signature, signature) == 0)
            return function;
    return nullptr;
}

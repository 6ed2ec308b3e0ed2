// Where a module's object file, its debug information and its sources are.
#include "profiler/module.h"

#include <algorithm>
#include <string_view>

#include <fcntl.h>
#include <unistd.h>

// Both copies are made before the old strings are released, so the arguments may point into this
// very object.
void Module::FoundFile::set(const char *new_path, const char *new_name, time_t new_modified) {
    OwnedString path_copy(new_path ? strdup(new_path) : nullptr),
        name_copy(new_name ? strdup(new_name) : nullptr);
    path = static_cast<OwnedString &&>(path_copy);
    name = static_cast<OwnedString &&>(name_copy);
    modified = new_modified;
}

void Module::FoundFile::set_if_missing(const FoundFile &other) {
    if (!path)
        set(other.path.get(), other.name.get(), other.modified);
}

// Settles line_object_, where line information is read, and disassembly_object_, where the code
// is. It is called before each opening of a file and returns early once there is nothing left to
// find out. false means that no file is known.
bool Module::setFile() {
    if (load_object->flags & LoadObject::GENERATED_CODE)
        return true;
    if (load_object->dbeFile && load_object->dbeFile->flags & DbeFile::NOT_A_FILE)
        return false;
    if (needs_no_object_file || extracted_)
        return true;
    if (language == JAVA) {
        const char *location = object_file ? object_file->get_location() : nullptr;
        if (!location)
            return false;
        line_object_.set(location, location, line_object_.modified);
        disassembly_object_.set(location, location, object_file->modified());
        return true;
    }

    // "library.a(member.o)" names a member of an archive.
    const std::string_view full_name(name ? name : "");
    // In "library.a(member.o)" the bracket is at 9 and the length is 19, so the archive gets 9
    // characters and the member 19 - 9 - 2 = 8. rfind takes the last bracket, so the archive's
    // path may contain others. A name that begins with its last bracket isn't taken for an
    // archive.
    const size_t open = full_name.rfind('(');
    const bool in_archive = full_name.ends_with(')') && open != 0 && open != full_name.npos;
    OwnedString archive(in_archive ? strndup(name, open) : nullptr);
    OwnedString member(in_archive ? strndup(name + open + 1, full_name.size() - open - 2) : nullptr);
    if (!object_file) {
        object_file = new DbeFile(in_archive ? member.get() : full_name.data());
        object_file->flags |= DbeFile::OBJECT_FILE;
    }
    const char *location = object_file->get_location();
    // When the object file can't be found, a path from an earlier call stays in use.
    if (!in_archive && !location)
        return static_cast<bool>(disassembly_object_.path);

    // Both are cleared so that set_if_missing further down can tell which of them was found this
    // time.
    line_object_.set(nullptr, nullptr, 0);
    disassembly_object_.set(nullptr, nullptr, 0);
    if (const char *image = load_object->dbeFile ? load_object->dbeFile->get_location() : nullptr)
        line_object_.set(image, image, load_object->dbeFile->modified());
    if (!in_archive)
        disassembly_object_.set(location, location, ignores_object_debug_info ? 0 : object_file->modified());
    else if (extract_member(archive.get(), member.get()))
        disassembly_object_.set(extracted_.get(), name, 0);
    // Each file stands in for the other: with only the load object's image found, the code is read
    // from there too; with only the object file found, the lines come from it.
    disassembly_object_.set_if_missing(line_object_);
    line_object_.set_if_missing(disassembly_object_);
    return static_cast<bool>(disassembly_object_.path);
}

// The temporary file is made anew: what somebody else may have put in its place is never opened.
bool Module::extract_member(const char *archive_name, const char *member) {
    DbeFile *archive = dbeSession->getDbeFile(archive_name, DbeFile::LIBRARY | DbeFile::ARCHIVE);
    const char *location = archive ? archive->get_location() : nullptr;
    const int input = location ? open(location, O_RDONLY | O_CLOEXEC) : -1;
    if (input < 0)
        return false;
    OwnedString path(dbeSession->get_tmp_file_name(member, false));
    // O_EXCL makes open fail if the name exists already, even as a link.
    const int output = open(path.get(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    bool done = false;
    if (output >= 0) {
        done = read_ar(input, output, const_cast<char *>(member));
        // close can report a write error that came late, so its result counts, and it is called
        // even after a failed copy. An incomplete file is deleted.
        done = close(output) == 0 && done;
        if (!done)
            unlink(path.get());
    }
    close(input);
    if (!done)
        return false;
    // The session's list gets a copy of its own, because extracted_ takes over path. Once
    // extracted_ is set, setFile returns early and the member isn't extracted again.
    dbeSession->temporary_files.append(strdup(path.get()));
    object_file->set_location(path.get());
    extracted_ = static_cast<OwnedString &&>(path);
    return true;
}

// With extracted_ empty again, a later setFile can extract the member anew.
void Module::removeStabsTmp() {
    if (extracted_)
        unlink(extracted_.get());
    extracted_.reset();
}

LoadObject *Module::createLoadObject(const char *path) {
    auto *created = new LoadObject(path);
    created->dbeFile->flags |= DbeFile::OBJECT_FILE;
    return created;
}

// The source comes from the load object's experiment if it has one, otherwise from the session.
// create decides only whether a source that is new to this module joins its list; without it the
// answer is nullptr.
SourceFile *Module::findSource(const char *path, bool create) {
    SourceFile *source = load_object && load_object->experiment ? load_object->experiment->get_source(path)
                                                                : dbeSession->createSourceFile(path);
    if (std::count(sources->begin(), sources->end(), source))
        return source;
    if (!create)
        return nullptr;
    sources->append(source);
    return source;
}

// nullptr ends the current include file; openStabs does this before it reads a Java class.
SourceFile *Module::setIncludeFile(char *path) {
    include_file_ = path ? findSource(path, true) : nullptr;
    return include_file_;
}

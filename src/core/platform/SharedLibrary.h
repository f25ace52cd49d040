#pragma once

class StringBuffer;

// A library that is loaded at run time, and whose functions are found by name. All such binding goes through here.
// It takes no lock: the owner keeps load() and unload() apart from every other use.
class SharedLibrary {
  public:
    SharedLibrary() = default;
    ~SharedLibrary() { unload(); }

    SharedLibrary(const SharedLibrary&) = delete;
    SharedLibrary& operator=(const SharedLibrary&) = delete;

    // Unloads what was loaded, then loads the library with all that it needs. The path is UTF-8; a name without a
    // directory is looked for where the system looks for libraries. On failure reason has the system's own words.
    bool load(const char* path, StringBuffer& reason);
    // The same for a library of the system, by its bare name. On Windows only the system's directory is searched, so
    // that a file of that name beside the program or in the current directory can't take its place.
    bool loadFromSystem(const char* name, StringBuffer& reason);
    // What was found in the library must not be called afterwards.
    void unload();
    // Lets go of the library but leaves it in the process for good: for one that may have started threads.
    void abandon() { m_handle = nullptr; }
    bool isLoaded() const { return m_handle != nullptr; }

    // Null when nothing is loaded or the library lacks the name.
    void* find(const char* name) const;
    // The same into a pointer to a function; false when it becomes null.
    template <typename Function>
    bool bind(const char* name, Function*& function) const {
        function = reinterpret_cast<Function*>(find(name));
        return function != nullptr;
    }

  private:
    void* m_handle = nullptr;
};

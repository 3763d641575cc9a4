#pragma once
// What the window module offers to the program. One window at a time; all but close() on one thread.

namespace zorv {

struct WindowModule {
    /// Null on success, else what went wrong.
    const char* (*open)(const char* url, const char* storage);
    void (*run)();
    void (*close)();
};

constexpr const char* window_module_file = "quillomere-window.so";
constexpr const char* window_module_entry = "quillomere_window";

} // namespace zorv

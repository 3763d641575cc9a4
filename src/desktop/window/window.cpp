#include "desktop/window/window.hpp"

#include "base/log.hpp"
#include "base/platform.hpp"

#include <dlfcn.h>

namespace zorv {

namespace {

std::optional<Window> refuse(std::string_view reason) {
    log::error("quillomere", "failed to create desktop window: {}", reason);
    return {};
}

} // namespace

std::optional<Window> Window::open(const std::string& url, const Path& storage) {
    const Path file = platform::executable().replace_filename(window_module_file);
    // Never unloaded: its libraries keep threads that would lose the ground under them.
    void* library = ::dlopen(file.c_str(), RTLD_NOW | RTLD_NODELETE);
    void* entry = library ? ::dlsym(library, window_module_entry) : nullptr;
    if (!entry) return refuse(::dlerror());
    const auto& module = *static_cast<const WindowModule*>(entry);
    if (const char* fault = module.open(url.c_str(), storage.c_str())) return refuse(fault);
    return Window(module);
}

} // namespace zorv

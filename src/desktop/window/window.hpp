#pragma once
// The program's window: one web page. What draws it lives in a module of its own, loaded only when a window
// is wanted, because its libraries cost half a second and a hundred megabytes.

#include "base/files.hpp"
#include "desktop/window/module.hpp"

#include <optional>
#include <string>

namespace zorv {

class Window {
public:
    /// Opens the page at `url`. None when there is no module, no display or no web view: the reason is
    /// logged.
    static std::optional<Window> open(const std::string& url, const Path& storage);

    /// Returns when the user has closed the window, or close() was called.
    void run() const { module_->run(); }
    /// Callable from any thread, also before run().
    void close() const { module_->close(); }

private:
    explicit Window(const WindowModule& module) : module_(&module) {}
    const WindowModule* module_;
};

} // namespace zorv

#pragma once
// A fresh store in a folder of its own, and the one way to look behind it.

#include "base/random.hpp"
#include "db/database.hpp"
#include "db/repository.hpp"
#include "printed.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace zorv {

/// The value of a result that must be there.
template <class T> T value_of(DbResult<T> result) {
    if (!result) throw std::runtime_error(result.error().message());
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

template <class T> std::string error_of(const DbResult<T>& result) {
    return result ? "no error" : result.error().message();
}

class StoreTest : public testing::Test {
protected:
    StoreTest() { reopen(); }
    ~StoreTest() override { std::filesystem::remove_all(folder); }

    void reopen() {
        store.reset();
        store = value_of(Repository::open(file));
    }
    /// A second connection to the same file.
    auto sql(auto work) {
        Connection connection(file);
        return work(connection);
    }
    std::string new_account(std::string_view name = "Ada") {
        return value_of(store->create_account(name, "")).id;
    }

    const std::filesystem::path folder = std::filesystem::temp_directory_path() / ("store-" + new_uuid());
    const std::filesystem::path file = folder / "data" / "quillomere.db";
    std::unique_ptr<Repository> store;
};

} // namespace zorv

/*
 * Writes bytes to a file with a fresh name and removes it on destruction, so keep the object alive
 * while its path is in use.
 */
#pragma once

#include "base/files.hpp"
#include "base/random.hpp"

#include <gtest/gtest.h>

namespace zorv::test {

/// Goes with this object.
struct TemporaryFile {
    explicit TemporaryFile(std::string_view bytes, std::string_view extension = ".sf2")
        : path(testing::TempDir() + new_uuid() + std::string(extension)) {
        EXPECT_TRUE(write_file(path, bytes, Flush::later));
    }
    ~TemporaryFile() { std::filesystem::remove(path); }
    const Path path;
};

} // namespace zorv::test

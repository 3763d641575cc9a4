#pragma once
// Where the program keeps its things. Chosen once at the start from the command line, the environment, an
// ops/config.env near by, or defaults that avoid the disk's root and folders copied to a cloud.

#include "progress/data_paths.hpp"

#include <map>
#include <optional>
#include <string>

namespace zorv {

using Settings = std::map<std::string, std::string, std::less<>>;

/// What the choice depends on. An empty path is an unknown folder.
struct Surroundings {
    Path current_folder;
    Path program_folder;
    Settings environment;
};
Surroundings look_around();

DataPaths choose_paths(const Surroundings& here, const std::optional<std::string>& data_dir);
Result<void, std::error_code> create_folders(const DataPaths& paths);

/// The interface's files: the first folder that exists of those where an installation or a clone has them.
std::optional<Path> find_interface(const Surroundings& here, const DataPaths& paths);

/// The lines KEY=value of a settings file.
Settings parse_settings(std::string_view text);

} // namespace zorv

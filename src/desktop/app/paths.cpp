/*
 * Decides where data, scratch files and the interface live. `look_around` takes down the folders
 * and environment once, and `choose_paths` weighs that snapshot against the command line and the
 * nearest ops/config.env. For the data folder the command line goes before the environment, the
 * environment before the file, and defaults come last. `create_folders` then makes what was
 * chosen.
 */
#include "desktop/app/paths.hpp"

#include "base/platform.hpp"
#include "base/random.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace zorv {

namespace {

namespace fs = std::filesystem;
using MaybePath = std::optional<Path>;

// A variable has to be listed here to be seen: lookups go to the snapshot, not to the system.
constexpr std::array environment_names = {"PROJECT_ROOT", "DATA_ROOT",     "SCRATCH_ROOT", "LOCALAPPDATA",
                                          "USERPROFILE",  "XDG_DATA_HOME", "HOME"};

std::optional<std::string> find(const Settings& settings, std::string_view name) {
    const auto entry = settings.find(name);
    return entry == settings.end() ? std::nullopt : std::optional(entry->second);
}

/// A blank value counts as none.
std::optional<std::string> trimmed(const std::optional<std::string>& value) {
    if (!value || is_blank(*value)) return {};
    return std::string(trim(*value));
}

struct NearbySettings {
    MaybePath root; // the folder that holds ops/config.env
    Settings values;
};

// Tries each start folder and up to four above it, the current folder's line before the program's.
// From /a/b/c/d/e/f that is f, e, d, c and b, but not a. A file that fails a check doesn't end the
// search; the first that passes does, even if it holds no settings.
NearbySettings read_nearby_settings(const Surroundings& here) {
    constexpr int folders_upwards = 5;
    for (Path folder : {here.current_folder, here.program_folder}) {
        for (int i = 0; i < folders_upwards && !folder.empty(); ++i) {
            const Path file = folder / "ops" / "config.env";
            std::error_code error;
            // Whoever can write this file chooses where a learner's data go.
            if (fs::is_regular_file(file, error) && platform::is_trusted_file(file))
                if (const auto text = read_file(file); text && is_utf8(*text))
                    return {folder, parse_settings(*text)};
            // The root is its own parent, so going on would only read the same place again.
            if (folder == folder.parent_path()) break;
            folder = folder.parent_path();
        }
    }
    return {};
}

// An unknown folder counts as a root too, which keeps data from being put there.
bool is_root(const Path& folder) { return folder.empty() || !folder.has_relative_path(); }

// Compares every part of the path in lower case. Short names must match whole, so "boxes" is no
// hit for "box", while "OneDrive - School" is caught by its beginning.
bool is_cloud_folder(const Path& folder) {
    constexpr std::array names = {"box",          "box-box",          "box sync",
                                  "cloudstorage", "mobile documents", "com~apple~clouddocs"};
    constexpr std::array beginnings = {"onedrive", "dropbox", "google drive"};
    return std::any_of(folder.begin(), folder.end(), [&](const Path& part) {
        const std::string name = lower_ascii(part.string());
        return std::find(names.begin(), names.end(), name) != names.end() ||
               std::any_of(beginnings.begin(), beginnings.end(),
                           [&](const char* beginning) { return name.starts_with(beginning); });
    });
}

// Finds out by creating a file, as permission bits alone don't tell. The random name keeps the
// probe from meeting an existing file.
bool is_writable(const Path& folder) {
    std::error_code error;
    if (!fs::is_directory(folder, error)) return false;
    const Path probe = folder / (".quillomere-write-probe-" + new_uuid());
    if (platform::write_new_file(probe, "", false)) return false;
    fs::remove(probe, error);
    return true;
}

/// Where a user's programs keep their data, by the customs of the system.
MaybePath user_data_folder(const Settings& environment) {
    constexpr std::array<std::pair<const char*, const char*>, 4> places = {{
        {"LOCALAPPDATA", ""},
        {"USERPROFILE", "AppData/Local"},
        {"XDG_DATA_HOME", ""},
        {"HOME", ".local/share"},
    }};
    // The first variable that isn't blank wins, whether or not its folder exists. HOME=/home/me
    // gives /home/me/.local/share/Quillomere/data.
    for (const auto& [variable, below] : places)
        if (const auto folder = trimmed(find(environment, variable)))
            return Path(*folder) / below / "Quillomere" / "data";
    return {};
}

// An existing data folder is kept even inside a cloud folder, so earlier data are found again. A
// cloud folder gets a new one only if the environment names no user folder.
Path default_data_root(const Surroundings& here, const Path& project_root) {
    const Path& current = here.current_folder;
    const bool usable = !is_root(current);
    std::error_code error;
    if (usable && fs::exists(current / "data", error)) return current / "data";
    if (usable && !is_cloud_folder(current) && is_writable(current)) return current / "data";
    if (const auto folder = user_data_folder(here.environment)) return *folder;
    if (usable && is_writable(current)) return current / "data";
    return project_root / "data";
}

} // namespace

Surroundings look_around() {
    Surroundings here;
    std::error_code error;
    // On failure this is an empty path, which the rest reads as unknown.
    here.current_folder = fs::current_path(error);
    here.program_folder = platform::executable().parent_path();
    for (const char* name : environment_names)
        if (const char* value = std::getenv(name); value && is_utf8(value)) here.environment[name] = value;
    return here;
}

// The last line with a value wins for a key; lines without "=" are passed over.
Settings parse_settings(std::string_view text) {
    Settings settings;
    for (std::string_view line : split_trimmed(text, '\n')) {
        if (line.starts_with('#')) continue;
        if (line.starts_with("export ")) line = trim(line.substr(7));
        const auto entry = split_once(line, '=');
        if (!entry) continue;
        const std::string_view key = trim(entry->before);
        std::string_view value = trim(entry->after);
        // The length check keeps a lone quote mark from being taken for a pair. One pair goes, and
        // spaces inside it stay: export DATA_ROOT="/my data" gives /my data.
        const bool quoted = value.size() >= 2 && value.front() == value.back() &&
                            (value.front() == '"' || value.front() == '\'');
        if (quoted) value = value.substr(1, value.size() - 2);
        // An empty value makes no entry, so it doesn't blank out an earlier one.
        if (!key.empty() && !value.empty()) settings.insert_or_assign(std::string(key), std::string(value));
    }
    return settings;
}

DataPaths choose_paths(const Surroundings& here, const std::optional<std::string>& data_dir) {
    const NearbySettings nearby = read_nearby_settings(here);
    const auto project_input = trimmed(find(here.environment, "PROJECT_ROOT"));
    // A blank --data-dir still hides the environment's.
    const auto data_input = trimmed(data_dir ? data_dir : find(here.environment, "DATA_ROOT"));
    const auto nearby_project = find(nearby.values, "PROJECT_ROOT");
    const auto nearby_data = find(nearby.values, "DATA_ROOT");

    // The project root comes first because the file's data folder hangs on it. With the file's
    // root at /srv/app, PROJECT_ROOT=piano and DATA_ROOT=store give /srv/app/piano and
    // /srv/app/piano/store.
    DataPaths paths;
    // Joining with an absolute path gives that path.
    if (project_input)
        paths.project_root = *project_input;
    else if (nearby.root)
        paths.project_root = nearby_project ? *nearby.root / *nearby_project : *nearby.root;
    else
        paths.project_root = here.current_folder.empty() ? Path(".") : here.current_folder;

    // A relative folder from the command line or the environment starts at the current folder
    // instead, not at the project root.
    if (data_input)
        paths.data_root = here.current_folder / *data_input;
    else if (nearby_data)
        paths.data_root = paths.project_root / *nearby_data;
    else if (nearby.root || project_input)
        paths.data_root = paths.project_root / "data";
    else
        paths.data_root = default_data_root(here, paths.project_root);

    // Stays unset if neither source names one, and is not joined to any other folder.
    paths.scratch_root = trimmed(find(here.environment, "SCRATCH_ROOT"));
    if (!paths.scratch_root) paths.scratch_root = find(nearby.values, "SCRATCH_ROOT");
    return paths;
}

// Stops at the first folder that can't be made; those made before it remain. Folders that already
// exist are no error, so this can run at every start.
Result<void, std::error_code> create_folders(const DataPaths& paths) {
    for (const Path& folder :
         {paths.data_root, paths.soundfonts_dir(), paths.curriculum_dir(), paths.library_dir(),
          paths.recordings_dir(), paths.scratch_root.value_or(paths.data_root)}) {
        std::error_code error;
        fs::create_directories(folder, error);
        if (error) return fail(error);
    }
    return {};
}

std::optional<Path> find_interface(const Surroundings& here, const DataPaths& paths) {
    const Path dist = Path("ui") / "dist";
    // The bare `dist` is resolved against the process's current folder, after both places beside
    // the program and before the project root.
    for (const Path& folder : {here.program_folder.parent_path() / "Resources" / dist,
                               here.program_folder / dist, dist, paths.project_root / dist}) {
        std::error_code error;
        if (fs::is_directory(folder, error)) return folder;
    }
    return {};
}

} // namespace zorv

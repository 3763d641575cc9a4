#pragma once
// What the program works with: the accounts, the courses and the song library, all from its data folder.

#include "curriculum/song_shelf.hpp"
#include "db/repository.hpp"
#include "progress/courses.hpp"
#include "progress/data_paths.hpp"

namespace zorv {

struct Contents {
    std::unique_ptr<Repository> store;
    Courses courses;
    SongShelf shelf;
};

/// Gives the songs of the shelf their rows, and accounts the successors of songs that are gone.
Result<void, DbError> seed_library(Repository& store, const SongShelf& shelf);

/// Creates or renews whatever is missing or outdated. The error is for the log.
Result<Contents, std::string> open_contents(const DataPaths& paths);

} // namespace zorv

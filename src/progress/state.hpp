#pragma once
// The learner's record, as all handlers share it: the accounts with everything that they have done, and the
// courses and songs that it is about. The parts are only named here: a file includes those that it uses.

#include "progress/data_paths.hpp"

#include <memory>

namespace zorv {

class ActiveAccount;
class Courses;
class Repository;
class SongShelf;
class Takes;
struct Contents;

class ProgressState {
    struct Parts;
    const std::unique_ptr<Parts> parts_;

public:
    ProgressState(DataPaths paths, Contents contents);
    ~ProgressState();

    const DataPaths paths;
    Repository& store;
    const Courses& courses;
    const SongShelf& shelf;
    ActiveAccount& active_account;
    Takes& takes;
};

} // namespace zorv

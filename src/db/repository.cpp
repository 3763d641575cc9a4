#include "db/repository.hpp"

#include "base/platform.hpp"
#include "db/rows.hpp"

namespace zorv {

Repository::Repository(std::unique_ptr<Database> database) : database_(std::move(database)) {}
Repository::~Repository() = default;

DbResult<std::unique_ptr<Repository>> Repository::open(const std::filesystem::path& file) {
    std::error_code error;
    // An absolute path is a file's name and nothing else; "file:…?mode=memory" would be read as a URI.
    const auto path = std::filesystem::absolute(file, error);
    if (!error) std::filesystem::create_directories(path.parent_path(), error);
    if (error) return fail(DbError{.kind = DbError::Kind::Io, .text = error.message()});
    // Programs that start at the same time take turns: one of them sets up a new file, the others find it.
    const auto turn = platform::lock_file(path.native() + ".lock");
    try {
        return std::unique_ptr<Repository>(new Repository(std::make_unique<Database>(path)));
    } catch (DbError& failed) {
        return fail(std::move(failed));
    }
}

DbResult<void> Repository::run_step(const std::function<bool()>& work) {
    return database_->in_one_step(work);
}

} // namespace zorv

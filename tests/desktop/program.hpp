/*
 * Starts the program as a child process with its own data folder and reads its standard output
 * through a pipe. The constructor forks and execs, `port` consumes the log until the address
 * appears, and `wait` reaps the child. `log` holds just what `port` has read so far, so call
 * `port` first. The destructor kills a child that was not waited for, then removes the folder.
 */
#pragma once
// The program as a process of its own, with a data folder that goes when it ends.

#include "base/files.hpp"
#include "base/numbers.hpp"
#include "base/random.hpp"
#include "live/soundfonts.hpp"
#include "places.hpp"

#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace zorv {

class Program {
public:
    /// `through` is a command that runs the program, as in {"xvfb-run"}.
    explicit Program(std::vector<std::string> arguments, std::vector<std::string> through = {}) {
        std::vector<std::string> words = std::move(through);
        words.insert(words.end(), {test::program, "--data-dir", folder_});
        words.insert(words.end(), arguments.begin(), arguments.end());
        // execvp wants a null-ended array of mutable strings; the pointers reach into `words`,
        // which must stay unchanged until the call.
        std::vector<char*> command;
        for (std::string& word : words) command.push_back(word.data());
        command.push_back(nullptr);

        int output[2];
        // Close-on-exec keeps both pipe ends out of the new program, while the copy that dup2
        // makes as standard output survives.
        if (::pipe2(output, O_CLOEXEC) != 0) return;
        process_ = ::fork();
        if (process_ == 0) {
            ::dup2(output[1], STDOUT_FILENO);
            ::setenv("NO_COLOR", "1", 1);
            ::execvp(command[0], command.data());
            ::_exit(127);
        }
        ::close(output[1]);
        output_ = ::fdopen(output[0], "r");
    }
    ~Program() {
        if (process_ > 0) ::kill(process_, SIGKILL), wait();
        std::fclose(output_);
        std::filesystem::remove_all(folder_);
    }

    /// Reads the log up to the line that tells it.
    u16 port() {
        constexpr std::string_view before = "listening at http://127.0.0.1:";
        char line[1000];
        // A later call goes on after the last line read; with no further address it runs to the
        // end and returns 0.
        while (std::fgets(line, sizeof line, output_)) {
            log_ += line;
            const std::string_view text = line;
            const std::size_t at = text.find(before);
            if (at == text.npos) continue;
            const std::string_view rest = text.substr(at + before.size());
            return parse_number<u16>(rest.substr(0, rest.find(' '))).value_or(0);
        }
        return 0;
    }
    const std::string& log() const { return log_; }
    const Path& folder() const { return folder_; }
    pid_t process() const { return process_; }
    void signal(int number) const { ::kill(process_, number); }
    int wait() {
        int status = 0;
        ::waitpid(std::exchange(process_, 0), &status, 0);
        // Death by a signal comes back negative, so SIGKILL gives -9 and cannot pass for an exit
        // code.
        return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    }

private:
    const Path folder_ =
        test::data_folder(std::filesystem::temp_directory_path() / ("program-" + new_uuid()));
    pid_t process_ = 0;
    std::FILE* output_ = nullptr;
    std::string log_;
};

} // namespace zorv

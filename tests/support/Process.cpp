/*
 * Starts outside programs and collects their output, errors and exit status. Input and error text
 * pass through files in a temporary folder and only standard output through a pipe, so the program
 * can't block on an error pipe that nobody empties. `_id` is nonzero from the start until `wait`
 * has collected the program, and the destructor and `signal` go by it.
 */
#include "tests/support/Process.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <system_error>
#include <utility>

#include "tests/support/Files.h"

namespace quarnel::test {

Process::Process(const Arguments& arguments, std::string_view input) {
    const std::string inputPath = _folder / "input";
    const std::string errorPath = _folder / "errors";
    writeText(inputPath, input);
    int ends[2];
    // Close-on-exec keeps these ends out of other programs started meanwhile; a stray write end
    // would keep the output from ever ending. The duplicate on standard output doesn't inherit the
    // flag.
    if (pipe2(ends, O_CLOEXEC) != 0) throw std::system_error(errno, std::generic_category());

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, STDIN_FILENO, inputPath.c_str(), O_RDONLY, 0);
    posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, errorPath.c_str(), O_WRONLY | O_CREAT,
                                     0600);

    std::vector<char*> argv;
    for (const std::string& argument : arguments) {
        argv.push_back(const_cast<char*>(argument.c_str()));
    }
    argv.push_back(nullptr);
    const int error = posix_spawnp(&_id, argv[0], &actions, nullptr, argv.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    // The parent's own write end must go too, or `readMore` would never see the end of the output.
    close(ends[1]);
    if (error != 0) {
        // A constructor that throws gets no destructor call, so the read end is closed by hand.
        close(ends[0]);
        throw std::system_error(error, std::generic_category(), "cannot run " + arguments[0]);
    }
    _output = ends[0];
}

Process::~Process() {
    if (_id != 0) {
        kill(_id, SIGKILL);
        // Collecting the killed program keeps it from staying behind as a zombie.
        waitpid(_id, nullptr, 0);
    }
    close(_output);
}

bool Process::readMore() {
    char chunk[65536];
    const ssize_t count = TEMP_FAILURE_RETRY(read(_output, chunk, sizeof chunk));
    if (count > 0) _unread.append(chunk, static_cast<std::size_t>(count));
    // False stands for the end of the output as well as for a read error.
    return count > 0;
}

std::string Process::readLine() {
    std::size_t end = 0;
    while ((end = _unread.find('\n')) == std::string::npos) {
        // A last line without a newline also ends up here. `wait` supplies the error text for the
        // message.
        if (!readMore()) throw std::runtime_error("the program ended early:\n" + wait().errors);
    }
    std::string line = _unread.substr(0, end);
    _unread.erase(0, end + 1);
    return line;
}

void Process::signal(int number) {
    // Once the program is collected, the system may give its number to another process.
    if (_id != 0) kill(_id, number);
}

ProcessResult Process::wait() {
    if (_id == 0) throw std::logic_error("the program has been awaited already");
    // The pipe is emptied before the wait, since a program with more output than the pipe holds
    // would block and never exit.
    while (readMore()) {
    }
    int status = 0;
    TEMP_FAILURE_RETRY(waitpid(_id, &status, 0));
    _id = 0;
    return {WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status),
            std::exchange(_unread, {}), readText(_folder / "errors")};
}

std::string run(const Arguments& arguments, std::string_view input) {
    ProcessResult result = Process(arguments, input).wait();
    if (result.status != 0) {
        std::string message;
        for (const std::string& argument : arguments) message += argument + ' ';
        throw std::runtime_error(message + "exited with " + std::to_string(result.status) + ":\n" +
                                 result.errors);
    }
    // A member isn't moved on return by itself, so the move is spelled out.
    return std::move(result.output);
}

std::string python() {
    return QUARNEL_PYTHON;
}

std::string runPython(std::string_view script, const Arguments& arguments, std::string_view input) {
    // -B stops Python from writing bytecode files into the checkout.
    Arguments command = {python(), "-B", sourcePath(script)};
    command.insert(command.end(), arguments.begin(), arguments.end());
    return run(command, input);
}

Arguments words(std::string_view text) {
    std::istringstream stream{std::string(text)};
    // Quotes have no meaning here: "a 'b c'" gives three words.
    return {std::istream_iterator<std::string>(stream), {}};
}

}  // namespace quarnel::test

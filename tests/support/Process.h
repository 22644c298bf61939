#pragma once

#include <csignal>
#include <string>
#include <string_view>
#include <vector>

#include "tests/support/TemporaryDirectory.h"

namespace quarnel::test {

/// A program, found on PATH, and its arguments. No shell reads them.
using Arguments = std::vector<std::string>;

struct ProcessResult {
    int status = 0;  ///< The exit status, or 128 plus the signal that ended the program.
    std::string output;
    std::string errors;
};

/// An outside program that runs beside the test, and is killed if it outlives this object.
class Process {
public:
    /// Throws when the program is missing: a missing tool fails a test.
    explicit Process(const Arguments& arguments, std::string_view input = {});
    ~Process();

    /// Waits for the next line of standard output. Throws when the program ends without one.
    std::string readLine();
    void signal(int number = SIGTERM);
    /// Waits for the program's end. The output is what `readLine` has not taken.
    ProcessResult wait();

private:
    bool readMore();

    TemporaryDirectory _folder;
    std::string _unread;
    int _output = -1;
    int _id = 0;
};

/// Runs a program to its end and returns its standard output. Throws, with the program's error
/// text, unless it exits with 0.
std::string run(const Arguments& arguments, std::string_view input = {});

/// The Python interpreter that has NumPy and the other reference libraries.
std::string python();

/// `run` for a Python script, given relative to the checkout's root.
std::string runPython(std::string_view script, const Arguments& arguments = {},
                      std::string_view input = {});

/// Splits `text` at white space, so that a command line can be written as one string.
Arguments words(std::string_view text);

}  // namespace quarnel::test

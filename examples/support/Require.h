#pragma once

#include <string>

/// Throws "subject: complaint" unless the condition holds.
void require(bool condition, const std::string& subject, const char* complaint);

/// Prints "program: warning" on the error stream, unless there is no warning.
void warn(const std::string& program, const std::string& warning);

/// Throws unless the path names a regular file that is not empty.
void checkInput(const std::string& path);

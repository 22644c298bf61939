/*
 * Writes and flushes the message before throwing, because the exception itself carries no
 * location.
 */
#include "libs/numerics/tnl_exception.h"

#include "libs/checks/tnl_diagnostic_stream.h"

void tnl_report_error(int line, const char* file, const char* message) {
    tnl_diagnostic_stream() << file << ':' << line << ": " << message << std::endl;
    throw tnl_exception();
}

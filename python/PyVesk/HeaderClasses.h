#pragma once

/// Defines, in the module that is being initialised, the read-only classes that mirror a capture
/// file's records, and the function `logger_id`.
void DefineHeaderClasses();

#pragma once

/// A command is a free function that works on a project and returns whether it succeeded. Its
/// changes to the tables are one undo step, and a failure leaves the project as it was. It logs in
/// the category "Fenra", as "Title | Message".

#include <memory>
#include <string>

class tmv_progress_gui;

namespace Fenra {

class VDataManager;

}  // namespace Fenra

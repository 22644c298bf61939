#pragma once

#include <string>

#include "libs/multiview/progress/tmv_progress.h"

/// Shows the progress of one operation on the standard output.
class PyProgressGUI : public tmv_progress_gui {
public:
    /// Any other value is silent too.
    enum EMode : int {
        ESilent = 0,
        EPercentage = 1,  ///< rewritten on one line, and erased at the end
        ELines = 2,       ///< a line for each update, with its text
        EBar = 3,         ///< up to 50 dashes, at most one for each update
    };

    explicit PyProgressGUI(EMode mode);
    PyProgressGUI(const PyProgressGUI&) = delete;
    ~PyProgressGUI() override;

    void set_text(const char* text) override { m_Text = text; }
    void set_fraction(double fraction) override;

private:
    EMode m_Mode;
    std::string m_Text;
    int m_Dashes = 0;
};

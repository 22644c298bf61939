/*
 * Writes progress to standard output as the mode asks: the constructor prints what goes before,
 * each update adds to it or rewrites it, and the destructor finishes it off.
 */
#include "python/PyFenraBase/PyProgressGUI.h"

#include <iostream>
#include <utility>

namespace {

constexpr int kPercentPerDash = 2;

void Print(const std::string& text) {
    std::cout << text << std::flush;
}

}  // namespace

PyProgressGUI::PyProgressGUI(EMode mode) : m_Mode(mode) {
    if (m_Mode == EPercentage || m_Mode == ELines) Print("\n\n");
    // The carriage return and second bracket leave the cursor on the first of 50 blanks, so that
    // the dashes fill the bar in place.
    if (m_Mode == EBar) Print("\n[" + std::string(100 / kPercentPerDash, ' ') + "]\r[");
}

PyProgressGUI::~PyProgressGUI() {
    if (m_Mode == EPercentage) Print("\r    \r");
    if (m_Mode == ELines) Print("\n\n");
    if (m_Mode == EBar) Print("]\n");
}

void PyProgressGUI::set_fraction(double fraction) {
    const int percent = static_cast<int>(fraction * 100);
    const int dashesBefore = std::exchange(m_Dashes, percent / kPercentPerDash);
    if (m_Mode == EPercentage) Print("\r" + std::to_string(percent) + "%");
    if (m_Mode == ELines) Print(std::to_string(percent) + "% : " + m_Text + "\n");
    if (m_Mode == EBar && m_Dashes > dashesBefore) Print("-");
}

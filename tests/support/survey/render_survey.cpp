// Renders a drone survey into a folder, for trying the still-image mosaics: a dozen views of an
// aerial photograph, or any number of a collage.

#include <iostream>

#include "tests/support/photos/Photographs.h"
#include "tests/support/survey/Survey.h"

int main(int argc, char** argv) try {
    if ((argc != 2 && argc != 4) || argv[1][0] == '-') {
        std::cerr << "usage: render_survey FOLDER [COLUMNS ROWS]\n";
        return 2;
    }
    quarnel::test::SurveyOptions options{.radialCoefficient = -0.05, .gainRange = 1.15};
    if (argc == 4) {
        options.columns = std::stoi(argv[2]);
        options.rows = std::stoi(argv[3]);
    } else {
        options.photograph = quarnel::test::colourPhotograph("aero1.jpg");
    }
    std::cout << quarnel::test::renderSurvey(argv[1], options).views.size() << " views in "
              << argv[1] << '\n';
} catch (const std::exception& problem) {
    std::cerr << "render_survey: " << problem.what() << '\n';
    return 1;
}

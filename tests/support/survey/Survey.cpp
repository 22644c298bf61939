/*
 * Makes a survey whose truth is known, and scores mosaics against it. `renderSurvey` fills the
 * ground, places a camera for each view, renders the views by looking their pixels up in the
 * ground, and writes the GPS tags last. Ground pixels, metres from the middle, and latitude and
 * longitude are linked by `positionOf` and `placeOf`, with `groundPixelAt` leading back. One
 * generator, seeded once, supplies the random values, so the order of the draws decides what a
 * seed produces.
 */
#include "tests/support/survey/Survey.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <filesystem>
#include <iomanip>
#include <numbers>
#include <opencv2/imgproc.hpp>
#include <sstream>

#include "core/src/vision/mosaic/still/files/FreeImageLibrary.h"
#include "libs/imagecore/primitives/Views.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/photos/Photographs.h"

namespace quarnel::test {
namespace {

using tic_ipp::mat;

constexpr double kDegree = std::numbers::pi / 180;
constexpr int kEquivalentFocalLength = 30;  // millimetres, on film that is 36 long

/// Of latitude and of longitude, from the WGS 84 radii of curvature.
tnl_vector_2 metresPerDegree() {
    constexpr double kAxis = 6378137, kEccentricity2 = 6.69437999014e-3;
    const double latitude = Survey::kLatitude * kDegree;
    const double w2 = 1 - kEccentricity2 * std::pow(std::sin(latitude), 2);
    // `normal` is the radius of curvature across the meridian, `meridian` the one along it. The
    // altitude is added to both because the ground lies above the ellipsoid. At 46.5 degrees, a
    // degree comes to about 111.2 km northwards and 76.8 km eastwards.
    const double normal = kAxis / std::sqrt(w2), meridian = normal * (1 - kEccentricity2) / w2;
    return kDegree * tnl_vector_2(meridian + Survey::kAltitude,
                                  (normal + Survey::kAltitude) * std::cos(latitude));
}

/// Covers `layer` with squares cut at random places and angles from the photographs.
void pasteSquares(const cv::Mat& layer, int side, const std::vector<tic_colour_image>& photographs,
                  cv::RNG& random) {
    for (int y = 0; y < layer.rows; y += side) {
        for (int x = 0; x < layer.cols; x += side) {
            const cv::Mat photograph = mat(photographs[random.next() % photographs.size()]);
            const cv::Point2d centre{random.uniform(0.25, 0.75) * photograph.cols,
                                     random.uniform(0.25, 0.75) * photograph.rows};
            const double angle = random.uniform(0.0, 360.0);
            // The rotation leaves `centre` where it is, so the shift added to the last column
            // brings that point to the middle of the square.
            cv::Mat map = cv::getRotationMatrix2D(centre, angle, random.uniform(0.9, 1.4));
            map.col(2) += cv::Mat(cv::Point2d(side / 2.0, side / 2.0) - centre);
            // Clipped at the right and bottom edges. It shares the layer's pixels, so the warp
            // writes straight into the layer.
            const cv::Mat square = layer(cv::Rect(x, y, side, side) & cv::Rect({}, layer.size()));
            cv::warpAffine(photograph, square, map, square.size(), cv::INTER_LINEAR,
                           cv::BORDER_REFLECT);
        }
    }
}

/// Mixes three layers, so that no two places look alike although the photographs recur.
void paintCollage(const cv::Mat& ground, cv::RNG& random) {
    std::vector<tic_colour_image> photographs;
    for (const char* name : {"aero1.jpg", "aero3.jpg", "building.jpg", "graf1.png", "home.jpg",
                             "leuvenA.jpg", "board.jpg", "starry_night.jpg"}) {
        photographs.push_back(colourPhotograph(name));
    }
    cv::Mat layer(ground.size(), CV_8UC3), sum = cv::Mat::zeros(ground.size(), CV_16UC3);
    for (const int side : {233, 307, 389}) {
        pasteSquares(layer, side, photographs, random);
        cv::add(sum, layer, sum, cv::noArray(), CV_16U);
    }
    // Three bytes can add up to 765, hence the 16-bit sum. Three values of 128 give 384 and come
    // out as 111; results outside 0 to 255 are clamped.
    sum.convertTo(ground, CV_8U, 0.42, -50);  // leaves room for gains above 1
}

SurveyView placeView(int index, const SurveyOptions& options, double focalLength, cv::RNG& random) {
    const int row = index / options.columns, along = index % options.columns;
    const bool returning = row % 2 == 1;
    const double metresPerPixel = Survey::kFlyingHeight / focalLength;
    const double east = (along - (options.columns - 1) / 2.0) * options.width *
                        (1 - options.forwardOverlap) * metresPerPixel;
    const double south = (row - (options.rows - 1) / 2.0) * options.height *
                         (1 - options.sideOverlap) * metresPerPixel;
    SurveyView view;
    view.position = {returning ? -east : east, -south, Survey::kFlyingHeight};
    if (2 * index >= options.columns * options.rows) view.position.z() *= options.laterHeight;
    for (double& coordinate : view.position) coordinate += random.uniform(-1.0, 1.0);
    // Draws are made even where their range is nil, so changing the tilt or the gain range leaves
    // a seed's other random values as they were.
    view.gain = std::pow(options.gainRange, random.uniform(-1.0, 1.0));

    const double heading = returning ? -1 : 1;
    // Image x points east, image y south and the optical axis down. On the way back the first two
    // are reversed, a half turn that keeps the determinant 1.
    tnl_matrix_3x3 rotation = tnl_vector_3(heading, -heading, -1).asDiagonal();
    for (int axis = 0; axis < 3; ++axis) {
        const double angle = random.uniform(-1.0, 1.0) * options.tilt * kDegree;
        rotation = Eigen::AngleAxisd(angle, tnl_vector_3::Unit(axis)) * rotation;
    }
    const tnl_matrix_3x3 intrinsics{
        {focalLength, 0, options.width / 2.0}, {0, focalLength, options.height / 2.0}, {0, 0, 1}};
    view.camera << intrinsics * rotation, -intrinsics * rotation * view.position;
    view.width = options.width;
    view.height = options.height;
    return view;
}

void turnUpright(SurveyView& view, double scale) {
    // A quarter turn clockwise with scaling, which needs the height from before the swap. At a
    // scale of 1.5, the top left corner of an 800 by 600 view goes to (900, 0), the top right one
    // of the 900 by 1200 result.
    const tnl_matrix_3x3 turn{{0, -scale, scale * view.height}, {scale, 0, 0}, {0, 0, 1}};
    view.camera = turn * view.camera;
    std::swap(view.width, view.height);
    view.width = static_cast<int>(view.width * scale);
    view.height = static_cast<int>(view.height * scale);
}

/// From undistorted pixels of a view to those of the ground.
tnl_matrix_3x3 getMapToGround(const Survey& survey, const SurveyView& view) {
    const tnl_vector_3 corner = survey.positionOf({0, 0});
    const double step = survey.metresPerGroundPixel;
    const tnl_matrix_fixed<4, 3> groundToPosition{
        {step, 0, corner.x()}, {0, -step, corner.y()}, {0, 0, 0}, {0, 0, 1}};
    // On the plane at height 0 the camera reduces to a 3x3 matrix, invertible as long as the
    // camera is off that plane.
    return (view.camera * groundToPosition).inverse();
}

cv::Mat photograph(const Survey& survey, const SurveyView& view, const SurveyOptions& options) {
    const tnl_matrix_3x3 H = getMapToGround(survey, view);
    const int centreX = view.width / 2, centreY = view.height / 2;
    const double k = options.radialCoefficient / view.width / view.width;
    cv::Mat_<cv::Point2f> map(view.height, view.width);
    for (auto point = map.begin(); point != map.end(); ++point) {
        const double dx = point.pos().x - centreX, dy = point.pos().y - centreY;
        // A pixel at distance d from the centre shows what an undistorted view has at distance u,
        // where d = u / (1 + k * u * u); this is u / d. With a coefficient of -0.05, the corner of
        // an 800 by 600 view, 500 pixels out, gets 0.981 and so shows the point at 490.6. A
        // positive coefficient must be small enough to keep the root real in the corners.
        const double stretch = 2 / (1 + std::sqrt(1 - 4 * k * (dx * dx + dy * dy)));
        const tnl_vector_3 p = H * tnl_vector_3(centreX + dx * stretch, centreY + dy * stretch, 1);
        *point = cv::Point2d(p.x() / p.z(), p.y() / p.z());
    }
    cv::Mat image;
    cv::remap(mat(survey.ground), image, map, cv::noArray(), cv::INTER_LINEAR, cv::BORDER_REFLECT);
    return image * view.gain;
}

void save(const cv::Mat& rgb, FREE_IMAGE_FORMAT format, const std::string& path, int flags) {
    cv::Mat bgr;
    cv::cvtColor(rgb, bgr, cv::COLOR_RGB2BGR);
    const vision::sim::FreeImageBitmap bitmap(FreeImage_ConvertFromRawBits(
        bgr.data, bgr.cols, bgr.rows, static_cast<int>(bgr.step), 24, 0, 0, 0, TRUE));
    if (!FreeImage_Save(format, bitmap.get(), path.c_str(), flags)) {
        throw std::runtime_error("cannot write " + path);
    }
}

void tagViews(const Survey& survey, double gpsError, cv::RNG& random) {
    std::ostringstream table;
    table << std::setprecision(14)
          << "SourceFile,GPSLatitude,GPSLatitudeRef,GPSLongitude,GPSLongitudeRef,GPSAltitude,"
             "FocalLengthIn35mmFormat\n";
    const TemporaryDirectory folder;
    Arguments command{"exiftool", "-q", "-overwrite_original", "-csv=" + folder / "tags.csv"};
    for (const SurveyView& view : survey.views) {
        tnl_vector_3 position = view.position;
        for (double& coordinate : position) coordinate += random.uniform(-1.0, 1.0) * gpsError;
        const tnl_vector_3 place = placeOf(position);
        // The hemisphere is a letter of its own, so the negative longitude is written as positive
        // degrees west. With the default six digits instead of 14, latitudes would be rounded to
        // 0.0001 degrees, some 11 m.
        table << std::quoted(view.path, '"', '"') << ',' << place[0] << ",N," << -place[1] << ",W,"
              << place[2] << ',' << kEquivalentFocalLength << '\n';
        command.push_back(view.path);
    }
    writeText(folder / "tags.csv", table.str());
    run(command);
}

}  // namespace

std::vector<std::string> Survey::paths() const {
    std::vector<std::string> paths;
    for (const SurveyView& view : views) paths.push_back(view.path);
    return paths;
}

tnl_vector_3 Survey::positionOf(const tnl_vector_2& pixel) const {
    // Pixel centres have whole coordinates, so the middle is at (width - 1) / 2. Rows count
    // southwards, whereas y grows northwards.
    return metresPerGroundPixel * tnl_vector_3(pixel.x() - (ground.width() - 1) / 2.0,
                                               (ground.height() - 1) / 2.0 - pixel.y(), 0);
}

tnl_vector_2 Survey::groundPixelAt(double latitude, double longitude) const {
    const tnl_vector_3 corner = placeOf(positionOf({0, 0}));
    const tnl_vector_2 scale = metresPerDegree() / metresPerGroundPixel;
    return {(longitude - corner[1]) * scale[1], (corner[0] - latitude) * scale[0]};
}

tnl_vector_3 placeOf(const tnl_vector_3& position) {
    return {Survey::kLatitude + position.y() / metresPerDegree()[0],
            Survey::kLongitude + position.x() / metresPerDegree()[1],
            Survey::kAltitude + position.z()};
}

Survey renderSurvey(const std::string& folder, const SurveyOptions& options) {
    constexpr int kQuality = 92;
    std::filesystem::create_directories(folder);
    FreeImage_Initialise();
    cv::RNG random(options.seed);
    Survey survey;
    survey.focalLength = std::max(options.width, options.height) * kEquivalentFocalLength / 36.0;
    survey.metresPerGroundPixel =
        Survey::kFlyingHeight / survey.focalLength * options.magnification;

    // Tilt and a greater later height widen what a view takes in, so the margin grows with both.
    // By default it is 291.8 pixels, and the ground is 800 * 1.9 + 291.8, cut to 1811, pixels
    // wide.
    const double margin =
        options.width * (options.laterHeight * (1 + 3.5 * std::tan(options.tilt * kDegree)) - 0.88);
    const auto span = [&](int pixels, int views, double overlap) {
        return static_cast<int>((pixels * (1 + (views - 1) * (1 - overlap)) + margin) /
                                options.magnification);
    };
    survey.ground = tic_colour_image(span(options.width, options.columns, options.forwardOverlap),
                                     span(options.height, options.rows, options.sideOverlap));
    const cv::Mat ground = mat(survey.ground);
    if (options.photograph.empty()) {
        paintCollage(ground, random);
    } else {
        cv::resize(mat(options.photograph), ground, ground.size(), 0, 0, cv::INTER_CUBIC);
    }

    for (int index = 0; index < options.columns * options.rows; ++index) {
        survey.views.push_back(placeView(index, options, survey.focalLength, random));
        survey.views.back().path = folder + cv::format("/view_%03d.jpg", index);
        if (options.uprightScale > 0 && index % 3 == 1) {
            turnUpright(survey.views.back(), options.uprightScale);
        }
    }
    for (const SurveyView& view : survey.views) {
        save(photograph(survey, view, options), FIF_JPEG, view.path, kQuality);
    }
    tagViews(survey, options.gpsError, random);
    return survey;
}

MosaicScore scoreMosaic(const Survey& survey, const std::vector<std::string>& tiles) {
    const TemporaryDirectory folder;
    save(mat(survey.ground), FIF_BMP, folder / "ground.bmp", 0);
    const tnl_vector_3 first = placeOf(survey.positionOf({0, 0}));
    const tnl_vector_3 next = placeOf(survey.positionOf({1, 1}));
    Arguments arguments{folder / "ground.bmp"};
    for (const double degrees : {first[0], first[1], next[0], next[1]}) {
        // Neighbouring ground pixels are only about a millionth of a degree apart by default, so
        // the 17 digits that preserve a double are passed on.
        arguments.push_back(cv::format("%.17g", degrees));
    }
    arguments.insert(arguments.end(), tiles.begin(), tiles.end());

    MosaicScore score;
    std::istringstream(runPython("tests/support/survey/score_mosaic.py", arguments)) >>
        score.correlation >> score.worstShift >> score.coverage >> score.holes;
    return score;
}

}  // namespace quarnel::test

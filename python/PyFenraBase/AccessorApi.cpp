/*
 * Fills a Python class with the methods that read a project, and with those that open, save and
 * export it. `DefineAccessors` hands one `VMethods` to five helpers, each of which binds member
 * functions of `PyFenraBase` to Python names with their argument names and help texts. Timecodes
 * that come from a script first pass through the `VParameter` specialization, which turns a Python
 * sequence into a `TTimecodeTuple` or throws, so the bound methods get five complete fields.
 */
#include "python/PyFenraBase/AccessorApi.h"

#include <stdexcept>

namespace Fenra {

// Thrown for a wrong length and for an item of the wrong type alike, so a script sees the same
// text, with both accepted forms, in either case.
struct ValidTimecodeException : std::runtime_error {
    ValidTimecodeException()
        : std::runtime_error(
              "Unable to convert input to a valid timecode. Please supply a tuple or list of the "
              "form\n (hours,minutes,seconds,frames) or (hours,minutes,seconds,frames,fraction)") {}
};

}  // namespace Fenra

/// Any sequence of four integers, and perhaps a fraction.
template <>
struct Binding::VParameter<Fenra::TTimecodeTuple> {
    using TPython = bp::object;

    // The length is checked before any item is read. (1, 2, 3, 4) gives a fraction of 0, (1, 2, 3,
    // 4, 0.5) keeps 0.5, and three or six items throw. An object without a length, such as a
    // generator, fails in `bp::len` with Python's own error instead. The specialization has to
    // stand before the `Define` calls for the timecode methods, since a template may not be
    // specialized after it has been instantiated.
    static Fenra::TTimecodeTuple Convert(const bp::object& items) {
        const bp::ssize_t length = bp::len(items);
        if (length != 4 && length != 5) throw Fenra::ValidTimecodeException();
        return {Item<int>(items, 0), Item<int>(items, 1), Item<int>(items, 2), Item<int>(items, 3),
                length == 5 ? Item<double>(items, 4) : 0};
    }

    template <class T>
    static T Item(const bp::object& items, int index) {
        // The test asks whether the conversion gave a result, not whether the number is nonzero,
        // so an item of 0 is accepted.
        if (const auto item = FromPython<T>(items[index])) return *item;
        throw Fenra::ValidTimecodeException();
    }
};

namespace Fenra {
namespace {

using Binding::VMethods;
using boost::python::args;
using enum Binding::ECall;
using Project = PyFenraBase;

// Shared by `timecode` and `timecode_from_index`, which are two names for one method, so that
// their help stays the same.
constexpr char kTimecodeDoc[] =
    "Return the timecode for a given frame index as a tuple\n"
    " (hours,minutes,seeconds,frames,fraction)";

// Binds what is known for each camera. Apart from `n_cameras`, each method takes a camera index,
// which counts from 0, and an index without a camera gives an empty result rather than an
// exception.
void DefineCameraAccessors(const VMethods& methods) {
    // The argument names contain spaces, so a script cannot write them as keywords in a call and
    // passes the values by position.
    const auto camera = args("self", "camera index");
    methods.Define<&Project::n_cameras>("n_cameras", args("self"), "Return the number of cameras.");
    methods.Define<&Project::camera_name>(
        "camera_name", camera,
        "Return the name of the given camera\nor None if the camera does not exist.");
    methods.Define<&Project::vesk_filename>(
        "vesk_filename", camera,
        "Return the filename for the .vesk file associated with the given camera,\n"
        "or None if the camera does not exist.");
    methods.Define<&Project::image_size>(
        "image_size", camera,
        "Return the image width and height (in pixels) for the given camera.\n"
        "Returns None if the camera does not exist.");
    methods.Define<&Project::aspect_ratio>(
        "aspect_ratio", camera,
        "Return the aspect ratio of the sensor for the given camera.\n"
        "Returns None if the camera does not exist.");
    // From here on the values depend on the solved lens, which is kept in another table than the
    // name and the image size. A camera can therefore have an image size and still give None for
    // its focal length.
    methods.Define<&Project::focal_length>(
        "focal_length", camera,
        "Return the focal length (in pixels) for the given camera.\n"
        "Returns None if the camera does not exist or has not been solved. ");
    methods.Define<&Project::principal_point>(
        "principal_point", camera,
        "Return the principal point for the given camera.\n"
        "The principal point is in the coordinate system of the radially corrected image.\n"
        "Returns None if the camera does not exist or has not been solved. ");
    methods.Define<&Project::radial_distortion>(
        "radial_distortion", camera,
        "Return a 4-tuple containing the radial distortion parameters for the given camera.\n"
        "The format of the tuple is (k0, k1, center x coordinate, center y coordinate).\n"
        "Returns None if the camera does not exist or has not been solved. ");
    methods.Define<&Project::camera_pose>(
        "camera_pose", args("self", "camera index", "frame index"),
        "Return a 2-tuple containing the pose of the given camera on the given frame.\n"
        "The format of the tuple is (rotation, translation).\n"
        "The rotation is given as quaternion q = (a,b,c,d) where a,b,c are the\n"
        " imaginary parts and d is the real part.\n"
        "Returns a tuple of (None, None) if the camera does not exist or has not been solved on "
        "this frame.");
    // Bound without argument names or help. It takes a third argument after the camera and frame
    // indices: 1 asks for the rotation as a matrix, any other number for the quaternion that
    // `camera_pose` gives.
    methods.Define<&Project::camera_pose_format>("camera_pose_format");
}

// Binds the frame count, the frame rate and the timecode of a frame. Methods that take a frame
// expect its index in the project, not the number burnt into the picture; `DefineClockConversions`
// has the methods that turn one into the other.
void DefineFrameAccessors(const VMethods& methods) {
    const auto self = args("self");
    const auto frame = args("self", "frame index");
    methods.Define<&Project::n_frames>("n_frames", self, "Return the number of frames.");
    // `Long` is given here and for `open`, `save` and `export_c3d`; the other methods in this file
    // are bound without it.
    methods.Define<&Project::frame_rate, Long>(
        "frame_rate", self,
        "Return frame rate of the capture files. If the capture files cannot be read, return None");
    methods.Define<&Project::timecode_standard>(
        "timecode_standard", self,
        "Return an integer value indicating the timecode standard in use");
    methods.Define<&Project::is_jam_synced>(
        "is_jam_synced", self,
        "Return True if the system was synced using an external timecode generator");
    // The same member function as `timecode_from_index` below, so a change to that method shows
    // under both names.
    methods.Define<&Project::timecode_from_index>("timecode", frame, kTimecodeDoc);
    methods.Define<&Project::timecode_string>(
        "timecode_string", frame, "Return the timecode for a given frame index in string form.");
}

// Binds the methods for points, tracks and detections. Points go by their id and cameras and
// frames by their index, so a value from `points` can be passed to `point_position` as it is, but
// not as a frame.
void DefinePointAccessors(const VMethods& methods) {
    const auto self = args("self");
    const auto point = args("self", "point id");
    const auto frame = args("self", "frame index");
    const auto image = args("self", "camera index", "frame index");
    methods.Define<&Project::points>("points", self, "Return all points (face and brim).");
    methods.Define<&Project::brim_points>("brim_points", self,
                                          "Return the calibration brim points.");
    methods.Define<&Project::face_points>("face_points", self, "Return the face points.");
    methods.Define<&Project::point_name>(
        "point_name", point,
        "Return the name of the given point\nor None if the point does not have a name.");
    methods.Define<&Project::point_position>(
        "point_position", args("self", "point id", "frame index"),
        "Return the 3D coordinate for the point on the given frame\n"
        "or None if the point has not been solved on the given frame.");
    methods.Define<&Project::points_and_3d_for_frame>(
        "points_and_3d_for_frame", frame,
        "For a given frame, return a dictionary mapping point ids to 3D position.");
    methods.Define<&Project::frames_and_3d_for_point>(
        "frames_and_3d_for_point", point,
        "For a given point, return a dictionary mapping the frames to 3D position");
    // The values here are the keys of the dictionary that `detections` gives for the same camera
    // and frame. To find where a point was seen, a script looks up the id here and then the result
    // there; indices from different images must not be mixed.
    methods.Define<&Project::track_data>(
        "track_data", image,
        "Return a dictionary of track data for the given frame and camera.\n"
        "The dictionary is keyed on point id, and the values are local 2d point indices into the\n"
        "dictionary produced by the equivalent call to detections.");
    methods.Define<&Project::detections>(
        "detections", image,
        "Return a dictionary of detections for the given frame and camera.\n"
        "The dictionary is keyed on local 2d point index, and the values are of the form\n"
        "  (x,y,width,height,angle)");
    methods.Define<&Project::stabilization_transform>(
        "stabilization_transform", frame,
        "Return a 2-tuple containing the stabilization transform on the given frame.\n"
        "The format of the tuple is (rotation, translation).\n"
        "The rotation is given as quaternion q = (a,b,c,d) where a,b,c are the\n"
        " imaginary parts and d is the real part.\n"
        "Returns a tuple of (None, None) if the stabilization is invalid.");
}

// Binds the conversions between the three ways to name a frame: index, burn-in number and
// timecode. The index is the link: a burn-in number becomes a timecode, or the reverse, by way of
// the index, so that both steps need a result.
void DefineClockConversions(const VMethods& methods) {
    const auto frame = args("self", "frame index");
    const auto burnIn = args("self", "frame burn-in number");
    const auto timecode = args("self", "timecode tuple");
    methods.Define<&Project::timecode_from_index>("timecode_from_index", frame, kTimecodeDoc);
    methods.Define<&Project::timecode_from_burn_in>(
        "timecode_from_burn_in", burnIn,
        "Return the timecode for a given frame burn-in number as a tuple\n"
        " (hours,minutes,seeconds,frames,fraction)");
    methods.Define<&Project::burn_in_from_index>(
        "burn_in_from_index", frame, "Return the frame burn-in number for a given frame index");
    methods.Define<&Project::index_from_burn_in>(
        "index_from_burn_in", burnIn, "Return the frame index for a given frame burn-in number");
    // The argument goes through `VParameter` above. A malformed tuple therefore raises an
    // exception before the method runs, while a well-formed timecode without a frame gives None.
    methods.Define<&Project::index_from_timecode>(
        "index_from_timecode", timecode,
        "Return the frame index for a given timecode. The timecode is specified as a tuple\n"
        " (hours,minutes,seconds,frames) or (hours,minutes,seconds,frames,fraction)");
    methods.Define<&Project::burn_in_from_timecode>(
        "burn_in_from_timecode", timecode,
        "Return the frame burn-in number for a given timecode. The timecode is specified as a "
        "tuple\n (hours,minutes,seconds,frames) or (hours,minutes,seconds,frames,fraction)");
}

// Binds the methods that work on whole files. `open` replaces the project behind the Python
// object, so indices and ids read earlier belong to the former project.
void DefineFileMethods(const VMethods& methods) {
    const auto file = args("self", "filename");
    methods.Define<&Project::open, Long>("open", file,
                                         "Open the given Fenra data file for reading.");
    methods.Define<&Project::save, Long>("save", file,
                                         "Save the project to a new Fenra data file.");
    methods.Define<&Project::export_c3d, Long>(
        "export_c3d", args("self", "filename", "include brim points", "include timecode"),
        "Export the project to c3d file.");
}

}  // namespace

// The order of the groups does not matter, because each Python name is defined once among them. A
// name that is defined twice would not replace the first in Boost.Python but become an overload of
// it.
void DefineAccessors(const VMethods& methods) {
    DefineCameraAccessors(methods);
    DefineFrameAccessors(methods);
    DefinePointAccessors(methods);
    DefineClockConversions(methods);
    DefineFileMethods(methods);
}

}  // namespace Fenra

#pragma once

#include <string>

class tor_circle_fitter_abstract;
class tor_ellipse_fitter_bilinear;

/// Where the aids for developers read and write: by default, under the temporary directory.
struct tor_debug_paths {
    tor_debug_paths();

    std::string statistics_prefix;  ///< "tmp"
    std::string dump_directory;     ///< "blobs"
    std::string patch_file;         ///< "subimage.txt"
    std::string ring_directory;     ///< "ellipses"
};

/// Fits the patch file (its numbers of rows and columns, then its values) and prints the result.
void tor_self_test(tor_circle_fitter_abstract& fitter, const tor_debug_paths& paths = {});

/// The same, after writing the fitter's rings to "ellipse<number>.txt" in the ring directory.
void tor_self_test(tor_ellipse_fitter_bilinear& fitter, int number,
                   const tor_debug_paths& paths = {});

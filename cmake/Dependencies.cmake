# Outside libraries, each as a target that a module names under LINKS.

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)                  # Threads::Threads
find_package(Boost 1.74 REQUIRED regex)         # Boost::headers, Boost::regex
find_package(Eigen3 3.4 REQUIRED NO_MODULE)     # Eigen3::Eigen
find_package(JPEG REQUIRED)                     # JPEG::JPEG
find_package(PNG REQUIRED)                      # PNG::PNG
find_package(TIFF REQUIRED)                     # TIFF::TIFF
find_package(ZLIB REQUIRED)                     # ZLIB::ZLIB
find_package(XercesC 3.2 REQUIRED)              # XercesC::XercesC
find_package(ALSA REQUIRED)                     # ALSA::ALSA
find_package(ODBC REQUIRED)                     # ODBC::ODBC
find_package(OpenGL REQUIRED OpenGL EGL)        # OpenGL::OpenGL, OpenGL::EGL

# Debian's interpreter is the one with NumPy; another may come first on PATH.
set(Python3_EXECUTABLE /usr/bin/python3 CACHE FILEPATH "Python for the modules and the tests")

pkg_check_modules(avcodec REQUIRED IMPORTED_TARGET libavcodec libavutil)  # PkgConfig::avcodec
pkg_check_modules(swscale REQUIRED IMPORTED_TARGET libswscale)
pkg_check_modules(swresample REQUIRED IMPORTED_TARGET libswresample)
pkg_check_modules(openjpeg REQUIRED IMPORTED_TARGET libopenjp2)
pkg_check_modules(hdf5 REQUIRED IMPORTED_TARGET hdf5)
pkg_check_modules(qhull REQUIRED IMPORTED_TARGET qhull_r)
pkg_check_modules(lapacke REQUIRED IMPORTED_TARGET lapacke openblas)
pkg_check_modules(xcb REQUIRED IMPORTED_TARGET xcb)
pkg_check_modules(freetype REQUIRED IMPORTED_TARGET freetype2)
pkg_check_modules(fontconfig REQUIRED IMPORTED_TARGET fontconfig)

# Declares `target` for a library whose package brings no usable CMake or pkg-config file.
function(quarnel_import target library header)
    find_library(${library}_LIBRARY ${library} REQUIRED)
    find_path(${library}_INCLUDE_DIR ${header} PATH_SUFFIXES opencv4 geotranz REQUIRED)
    add_library(${target} UNKNOWN IMPORTED)
    set_target_properties(${target} PROPERTIES
        IMPORTED_LOCATION ${${library}_LIBRARY}
        INTERFACE_INCLUDE_DIRECTORIES ${${library}_INCLUDE_DIR}
        INTERFACE_LINK_LIBRARIES "${ARGN}")
endfunction()

quarnel_import(hwy::hwy hwy hwy/highway.h)
quarnel_import(FreeImage::FreeImage freeimage FreeImage.h)
quarnel_import(opencv_core opencv_core opencv2/core.hpp)
quarnel_import(opencv_imgproc opencv_imgproc opencv2/imgproc.hpp opencv_core)
quarnel_import(opencv_photo opencv_photo opencv2/photo.hpp opencv_imgproc)
# Ceres' own CMake file would search for, and link, a second BLAS.
quarnel_import(glog::glog glog glog/logging.h)
quarnel_import(Ceres::ceres ceres ceres/ceres.h glog::glog Eigen3::Eigen)
if(QUARNEL_BUILD_BENCHMARKS)  # their peers
    quarnel_import(opencv_features2d opencv_features2d opencv2/features2d.hpp opencv_imgproc)
    quarnel_import(opencv_calib3d opencv_calib3d opencv2/calib3d.hpp opencv_features2d)
    quarnel_import(opencv_video opencv_video opencv2/video.hpp opencv_imgproc)
    quarnel_import(opencv_stitching opencv_stitching opencv2/stitching.hpp opencv_calib3d)
endif()

# The packaged shared GEOTRANS has undefined symbols, and its headers include each other by bare
# name across folders.
quarnel_import(GEOTRANS::GEOTRANS libgeotranz.a dtcc/Enumerations Threads::Threads)
file(GLOB_RECURSE geotrans_folders ${libgeotranz.a_INCLUDE_DIR}/*.h)
list(TRANSFORM geotrans_folders REPLACE "/[^/]*$" "")
list(REMOVE_DUPLICATES geotrans_folders)
target_include_directories(GEOTRANS::GEOTRANS INTERFACE ${geotrans_folders})

# The JavaScript engine, for the one module that compiles it.
find_path(duktape_SOURCE_DIR duktape.c PATH_SUFFIXES share/duktape REQUIRED)
add_library(Duktape::source INTERFACE IMPORTED)
target_include_directories(Duktape::source INTERFACE ${duktape_SOURCE_DIR})

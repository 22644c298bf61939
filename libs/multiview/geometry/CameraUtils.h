#pragma once

#include <span>

#include "libs/multiview/camera_matrix.h"

/// The factors of P ~ K R [I | -C].
struct DecomposedP {
    tnl_matrix_3x3 K;  ///< Upper triangular, with a positive diagonal and K(2, 2) = 1.
    tnl_matrix_3x3 R;  ///< From world to camera axes; its determinant is +1.
    tnl_vector_3 C;    ///< The centre, in world coordinates.
};

/// Cameras and their calibration. Fields of view are in degrees, and sizes in pixels.
namespace CameraUtils {

/// [I | 0].
tmv_camera CanonicalCamera();
/// The same for any multiple of P. A camera with no such factors is reported as failed assertions.
DecomposedP DecomposeP(const tmv_camera& P);
tmv_camera ComposeP(const tnl_matrix_3x3& K, const tnl_matrix_3x3& R, const tnl_vector_3& C);
tnl_vector_3 CameraCentre(const tmv_camera& P);
/// K [I | 0].
tmv_camera IntrinsicCamera(const tmv_camera& P);
/// T with P T = [I | 0].
tnl_matrix_4x4 CompletionTransform(const tmv_camera& P);

/// The camera of the shifted, or scaled, image.
tmv_camera TranslateCamera(const tmv_camera& P, double dx, double dy);
tmv_camera ScaleCamera(const tmv_camera& P, double s);

/// The world direction of the image's upward axis.
tnl_vector_3 UpVector(const tmv_camera& P);
/// The unit viewing direction.
tnl_vector_3 PrincipalAxis(const tmv_camera& P);
/// The plane through the centre whose product with (X, 1) is the depth of X.
tnl_vector_4 PrincipalPlane(const tmv_camera& P);
/// A last coordinate of zero counts as negative.
bool IsInFront(const tmv_camera& P, const tnl_vector_4& X);
bool IsInFrontOfAll(std::span<const tmv_camera> cameras, const tnl_vector_4& X);

/// The principal point is the image's centre.
tnl_matrix_3x3 KFromFOV(double hfov, double vfov, double width, double height);
/// `aspect` is fy / fx.
tnl_matrix_3x3 KFromHorizontalFOV(double hfov, double aspect, double width, double height);
void FOVFromK(const tnl_matrix_3x3& K, double width, double height, double& hfov, double& vfov);
/// With the pixel aspect ratio of the frame size.
double VerticalFOVFromHorizontal(double hfov, int width, int height);

/// Frames of 480, 486 and 576 lines are shown at 4:3, those of 720 and 1080 lines at 16:9, and all
/// others with square pixels.
double PixelAspectRatio(int width, int height);
double DisplayAspectRatio(int width, int height);
/// fy / fx.
double AspectRatio(const DecomposedP& camera);
double AspectRatio(const tmv_camera& P);

/// x becomes K^-1 x, for an upper triangular K.
void ApplyInverseK(const tnl_matrix_3x3& K, tnl_vector_3& x);

}  // namespace CameraUtils

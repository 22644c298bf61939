/*
 * Tests the subject checker, the conversion between plain and parametrised subjects, and the
 * editing of rigid bodies inside a subject. Small builders make the inputs: created gives one
 * rigid body target, extracted splits it into marker targets, and personWithBar attaches the
 * result to a small skeleton. The tests then spoil, convert, move, add or remove parts and compare
 * the outcome with numbers worked out by hand or with the subject from before. LogCapture collects
 * the messages where the reason for a refusal matters.
 */
#include <gmock/gmock.h>

#include <Eigen/Geometry>
#include <numbers>

#include "capture/subject/RigidBodyUtils.h"
#include "capture/subject/SubjectCheck.h"
#include "capture/subject/SubjectParametrisedConverter.h"
#include "tests/support/log/LogCapture.h"

namespace CorePandrelTypesUtils::RigidBodyUtils {
namespace {

using namespace testing;
using quarnel::test::LogCapture;
using VTarget = VSubject::VTarget;

// The six distances between these markers all differ, so a moved copy can be matched in only one
// way, and the last marker lies outside the plane of the others.
const std::vector<TVector3> kPositions = {{0, 0, 0}, {40, 0, 0}, {0, 25.1, 0}, {5, 5, 10}};

// The builders use EXPECT because ASSERT needs a function that returns void. The name is set
// afterwards, and extraction derives "Bar_0" from it.
VSubject created(const std::vector<TVector3>& positions = kPositions) {
    VSubject body;
    EXPECT_TRUE(CreateRigidBody(body, positions));
    body.m_Name = "Bar";
    return body;
}

/// "Bar_0", with single-marker targets and a root that has a range.
VSubject extracted(const std::vector<TVector3>& positions = kPositions) {
    VSubject body;
    EXPECT_TRUE(ExtractRigidBody(created(positions), 0, 7, body));
    return body;
}

/// Root > Neck > Head, with one marker on the head.
VSubject person() {
    return {.m_Name = "Person",
            .m_Segments = {{.m_Name = "Root"},
                           {.m_Name = "Neck", .m_Index = 1, .m_ParentIndex = 0, .m_TreeDepth = 1},
                           {.m_Name = "Head", .m_Index = 2, .m_ParentIndex = 1, .m_TreeDepth = 2}},
            .m_Markers = {{.m_Name = "Nose", .m_Id = 5, .m_Value = 3, .m_Flag = true}},
            .m_Targets = {{.m_MarkerIndices = {0},
                           .m_ParentSegments = {2},
                           .m_State = {0.1, 2, -3},
                           .m_ViewNormals = {{0, 0, 1}}}}};
}

// The bar's segment goes in directly behind Root, so the segments are Root, Bar_0, Neck and Head.
// Marker 0 is the nose and markers 1 to 4 belong to the bar; target 0 is the nose and target 1 the
// whole rigid body. The tests below rely on these indices.
VSubject personWithBar() {
    VSubject subject = person();
    EXPECT_TRUE(AddRigidBody(extracted(), "Root", 2, subject));
    return subject;
}

TEST(SubjectCheck, NamesTheBrokenRule) {
    // Each entry breaks one rule of a valid subject. The lambdas capture nothing, so they convert
    // to plain function pointers.
    const std::pair<void (*)(VSubject&), const char*> cases[] = {
        {[](VSubject& s) { s.m_Markers[1].m_Id = 5; }, "Marker duplicate id: 5"},
        {[](VSubject& s) { s.m_Markers[1].m_Name = "Nose"; }, "Marker duplicate name: Nose"},
        {[](VSubject& s) { s.m_Targets[0].m_Type = VTarget::ETargetType8; }, "Unknown target type"},
        {[](VSubject& s) { s.m_Targets[0].m_Type = VTarget::EPCA; },
         "Incorrect number of markers, EPCA type expects at least 3 markers"},
        {[](VSubject& s) { s.m_Targets[1].m_State.pop_back(); },
         "Incorrect state size, ERigidBody type expects size 3*(MarkerCount+2)"},
        {[](VSubject& s) {
             s.m_Targets[1].m_Type = VTarget::EPCA;
             // In 32-bit arithmetic this count plus one wraps to 0, and the expected size 3 * (0 *
             // 4 + 1) would be 3, just what the state gets below. The covariance is given its
             // proper size, so only a calculation that does not wrap reports the state.
             s.m_Targets[1].m_DynamicParameterCount = 0xFFFFFFFF;
             s.m_Targets[1].m_State.resize(3);
             s.m_Targets[1].m_Covariance.resize(9 * s.m_Targets[1].m_MarkerIndices.size());
         },
         "Incorrect state size, EPCA type expects size 3*( (DynamicParameters+1)*MarkerCount+1)"},
        {[](VSubject& s) { s.m_Targets[0].m_Type = VTarget::ELocalPointToWorldPointGaussian; },
         "Incorrect covariance size, ELocalPointToWorldPointGaussian type expects size 9"},
        {[](VSubject& s) { s.m_Targets[1].m_Covariance.back() = -1; },
         "Invalid target covariance matrix"},
        {[](VSubject& s) { s.m_Targets[0].m_MarkerIndices = {5}; }, "Out of range marker index 5"},
        {[](VSubject& s) { s.m_Targets[0].m_ParentSegments = {4}; },
         "Out of range segment index 4"},
        {[](VSubject& s) {
             // Only slightly longer than 1, to show that normals must have unit length within a
             // tight tolerance.
             s.m_Targets[0].m_ViewNormals = {{0, 0, 1.00001}};
         },
         "Invalid target view normals"},
        {[](VSubject& s) { s.m_Segments[1].m_Joint.m_Covariance[1] = 100; },
         "Invalid joint covariance matrix"},
        {[](VSubject& s) { s.m_Segments[1].m_Joint.m_RangeMatrix.assign(36, 0); },
         "Invalid joint range matrix"},
        {[](VSubject& s) { s.m_Segments[1].m_Joint.m_RangeMatrix.clear(); },
         "Inconsistent range information."},
        {[](VSubject& s) { s.m_Segments[2].m_ParentIndex = 2; },
         "The segments are not in depth-first order."},
        {[](VSubject& s) { s.m_Segments[3].m_TreeDepth = 1; },
         "The tree depth of a child must be equal to the parent depth + 1"},
    };
    // Without this, a case could fail for a reason that was there before it was spoiled.
    ASSERT_TRUE(CheckSubject(personWithBar()));
    for (const auto& [spoil, message] : cases) {
        VSubject subject = personWithBar();
        spoil(subject);
        // Capturing starts after the subject is built and spoiled, so the list holds the checker's
        // messages alone, and there must be exactly one.
        const LogCapture log;
        EXPECT_FALSE(CheckSubject(subject));
        EXPECT_THAT(log.texts(), ElementsAre(message));
    }
}

TEST(SubjectCheck, AJointsCovarianceMayBeWideAndTurned) {
    // Rounding leaves two in three of these asymmetric by more than 1e-12.
    const Eigen::Vector3d variances(1e5, 2e5, 4e5);
    for (int i = 1; i <= 100; ++i) {
        const Eigen::Matrix3d turn =
            Eigen::AngleAxisd(i, Eigen::Vector3d(1, 2, i).normalized()).toRotationMatrix();
        const Eigen::Matrix3d covariance = turn * variances.asDiagonal() * turn.transpose();
        // Neighbouring doubles near 4e5 are about 6e-11 apart, so one rounding step already
        // exceeds 1e-12. The tolerance therefore has to be taken relative to the size of the
        // entries.
        EXPECT_TRUE(IsSymmetricPositiveDefinite({covariance.data(), 9}, 3, 1e-12)) << i;
    }
}

TEST(SubjectCheck, ATargetsCovarianceMayBeSingular) {
    // Rounding makes the zero eigenvalues of about half of these slightly negative.
    for (int i = 1; i <= 100; ++i) {
        const Eigen::Vector3d spread(0.1 * i, std::sqrt(i), -1.0 / i);
        // The product of a vector with itself has rank one, so two of its three eigenvalues are
        // zero in exact arithmetic.
        const Eigen::Matrix3d covariance = spread * spread.transpose();
        EXPECT_TRUE(IsValidCovariance3x3(covariance.data(), 1e-12)) << i;
    }
    // Accepting rounded zeros must not go too far: with entries of size 1, an eigenvalue of -1e-12
    // is still refused, although the tolerance has the same size.
    const double indefinite[] = {1, 0, 0, 0, 1, 0, 0, 0, -1e-12};
    EXPECT_FALSE(IsValidCovariance3x3(indefinite, 1e-12));
}

TEST(SubjectConversion, ASubjectSurvivesParametrisingAndBack) {
    VSubject subject = personWithBar();
    // Parametrised values are texts, so the round trip needs numbers that show lost digits or
    // range: 1/3, infinities, 1e-300 and 1e300. The comparison at the end is exact.
    subject.m_Segments[2].m_PreRotation = {0.1, 0.2, 1.0 / 3};
    subject.m_Segments[2].m_Bounds = {-HUGE_VAL, HUGE_VAL, 1e-300, 0, 0, 1e300};
    VSubjectParametrised parametrised;
    ConvertSubjectToParametrised(subject, parametrised);
    VSubject back;
    ASSERT_TRUE(ConvertSubject(parametrised, back));
    EXPECT_EQ(back, subject);
}

TEST(SubjectConversion, EvaluatesParametersAndReportsWhatItCannot) {
    VSubjectParametrised subject{.m_StaticParameters = {{.m_Name = "turn", .m_Expression = "2^2"}},
                                 .m_Segments = {{.m_PreRotation = {"", "0", "turn"}}},
                                 .m_Markers = {{.m_Name = "Nose"}},
                                 .m_Targets = {{.m_StateExpressions = {"turn/8", "unknown"}}}};
    const LogCapture log;
    VSubject plain;
    EXPECT_FALSE(ConvertSubject(subject, plain));
    // The failing target is reported once by its index, and the conversion goes on with the rest.
    EXPECT_THAT(log.texts(), ElementsAre("Could not evaluate state expressions in target 0"));
    // The expression gives 4 radians, more than half a turn, so the vector is wrapped to the
    // equivalent 4 - 2 * pi. The empty text beside it counts as 0.
    EXPECT_NEAR(plain.m_Segments[0].m_PreRotation[2], 4 - 2 * std::numbers::pi, 1e-12);

    subject.m_Targets[0].m_StateExpressions.pop_back();
    // The state is valid again, so the joint's mean, which has a size that does not fit the joint,
    // is the only thing left to fail.
    subject.m_Segments[0].m_Joint.m_Mean = {1};
    // Starting from an empty subject keeps values of the previous conversion from passing as new
    // ones.
    plain = {};
    EXPECT_FALSE(ConvertSubject(subject, plain));
    // A malformed joint ends the conversion early: the targets are already evaluated, 4 / 8 = 0.5,
    // but the markers have not been copied.
    EXPECT_EQ(plain.m_Markers[0].m_Name, "");
    EXPECT_THAT(plain.m_Targets[0].m_State, ElementsAre(0.5));

    subject.m_Segments[0].m_Joint.m_Mean.clear();
    EXPECT_TRUE(ConvertSubject(subject, plain));
    // An expression that cannot be evaluated is milder than a malformed joint: the call returns
    // false, yet the markers are still copied.
    subject.m_Segments[0].m_PreTranslation[1] = "unknown";
    plain = {};
    EXPECT_FALSE(ConvertSubject(subject, plain));
    EXPECT_EQ(plain.m_Markers[0].m_Name, "Nose") << "the rest is still of use";
}

TEST(RigidBody, ConvertsBetweenItsTwoLayouts) {
    VSubject body = created();
    ASSERT_TRUE(CheckSubject(body));
    // The state starts with three rotation and three translation values, so index 3 shifts the
    // body along x and the marker at 40 moves to 140.
    body.m_Targets[0].m_State[3] = 100;
    ASSERT_TRUE(ConvertToMarkerTargets(body));
    EXPECT_THAT(body.m_Targets[1].m_State, ElementsAre(140, 0, 0));

    VSubject malformed = body;
    // A marker target needs three state values, so merging must refuse this one.
    malformed.m_Targets[2].m_State.pop_back();
    EXPECT_FALSE(ConvertToRigidBodyTarget(3, malformed));

    body.m_Targets[0].m_Covariance[0] = 16;
    ASSERT_TRUE(ConvertToRigidBodyTarget(3, body));
    TVector3 translation;
    std::vector<TVector3> positions;
    std::vector<TMatrix3> covariances;
    ASSERT_TRUE(ReadRigidBodyMarkers(body.m_Targets[0], translation, positions, covariances));
    EXPECT_THAT(positions[2], ElementsAre(100, 25.1, 0));
    // The 16 set by hand comes through, while the other diagonal entries read 9, the square of the
    // 3 passed in.
    EXPECT_THAT(covariances[0], ElementsAre(16, 0, 0, 0, 9, 0, 0, 0, 9));
}

TEST(RigidBody, MarkersStayInPlaceWhenATurnedTargetIsSplit) {
    VSubject body = created();
    // The variance lies along the body's x axis only, and so do the view normals passed below,
    // which makes a missed rotation visible.
    const TMatrix3 alongX = {2, 0, 0, 0, 0, 0, 0, 0, 0};
    ASSERT_TRUE(WriteRigidBodyInformation(body.m_Targets[0], {1, 2, 3},
                                          {0, 0, std::numbers::pi / 2}, kPositions,
                                          std::vector(4, alongX), std::vector(4, TVector3{1})));
    VSubject extracted;
    ASSERT_TRUE(ExtractRigidBody(body, 0, 0, extracted));
    ASSERT_TRUE(ConvertToMarkerTargets(body));
    for (const VSubject& subject : {body, extracted}) {
        const VTarget& target = subject.m_Targets.at(1);
        // The quarter turn about z takes the marker at (40, 0, 0) to (0, 40, 0), and the shift by
        // (1, 2, 3) gives (1, 42, 3). The variance of 2 turns from x to y, which is entry 4 of the
        // 3x3 matrix, and the normal turns the same way.
        EXPECT_THAT(target.m_State, Pointwise(DoubleNear(1e-12), {1, 42, 3}));
        EXPECT_NEAR(target.m_Covariance.at(4), 2, 1e-12);
        EXPECT_THAT(target.m_ViewNormals.at(0), Pointwise(DoubleNear(1e-12), {0, 1, 0}));
        EXPECT_TRUE(CheckSubject(subject));
    }
}

TEST(RigidBody, WorldCovarianceCouplesMarkersThroughThePose) {
    VTarget target = created().m_Targets[0];
    const TMatrix3 alongX = {2, 0, 0, 0, 0, 0, 0, 0, 0};
    ASSERT_TRUE(WriteRigidBodyInformation(target, {1, 2, 3}, {0, 0, std::numbers::pi / 2},
                                          kPositions, std::vector(4, alongX), {}));
    // The pose covariance is a 6x6 matrix, rotation first, so its diagonal entries are 7 apart.
    target.m_Covariance[2 * 7] = 0.01;  // turning about z
    target.m_Covariance[5 * 7] = 3;     // shifting along z

    TVector3 translation, rotation;
    std::vector<TVector3> world;
    std::vector<double> covariance;
    ASSERT_TRUE(GetWorldMarkers(target, translation, rotation, world, covariance));
    EXPECT_THAT(world[1], Pointwise(DoubleNear(1e-12), TVector3{1, 42, 3}));
    // Four markers with three coordinates give a 12x12 matrix, and marker m has its x, y and z in
    // rows 3m to 3m + 2.
    const auto at = [&](int row, int column) { return covariance.at(12 * row + column); };
    // Turned into place, marker 1 lies 40 along y, so a small turn about z moves it along x by 40
    // times the angle. The variance is 0.01 * 1600 = 16.
    EXPECT_NEAR(at(3, 3), 0.01 * 40 * 40, 1e-9);
    EXPECT_NEAR(at(4, 4), 2, 1e-9);
    // Marker 2 lies at -25.1 along x, so the same turn moves it along y. Both movements are
    // negative for a positive angle, hence the positive product.
    EXPECT_NEAR(at(3, 7), 0.01 * 40 * 25.1, 1e-9);
    // A shift of the whole body moves markers 0 and 3 together, so their z values share its full
    // variance of 3.
    EXPECT_NEAR(at(2, 11), 3, 1e-9);
}

TEST(RigidBody, ShapesMatchUpToMotionAndMirroring) {
    std::vector<TVector3> moved;
    for (const auto& [x, y, z] : kPositions) {
        // A rotation about z with cosine 0.6 and sine 0.8, a shift, and a reversed z axis. The
        // reversal makes this a mirror image, which still counts as the same geometry.
        moved.push_back({0.6 * x - 0.8 * y + 7, 0.8 * x + 0.6 * y, 9 - z});
    }
    EXPECT_TRUE(HaveSameGeometry(extracted(), created(moved), 1e-9));
    EXPECT_TRUE(HaveSameGeometry(extracted(), created(moved).m_Targets[0], 1e-9));
    moved[3][0] += 1;
    EXPECT_FALSE(HaveSameGeometry(extracted(), created(moved), 1e-4));

    // Several assignments of corners fit a square equally well, so this covers a shape without a
    // unique match. The turned copy keeps the distance sqrt(2) from the centre, as 1.4^2 + 0.2^2 =
    // 2.
    std::vector<TVector3> square = {{1, 1, 0}, {-1, 1, 0}, {-1, -1, 0}, {1, -1, 0}};
    std::vector<TVector3> turned = {{0, 1.4, 0.2}, {0, -0.2, 1.4}, {0, -1.4, -0.2}, {0, 0.2, -1.4}};
    EXPECT_TRUE(HaveSameShape(square, turned, 1e-9));

    std::vector<TVector3> positions;
    VSubject broken = created();
    broken.m_Targets[0].m_MarkerIndices[0] = 9;
    EXPECT_FALSE(CalculateGeometry(broken, positions));
    broken = created();
    broken.m_Targets[0].m_State.clear();
    EXPECT_FALSE(CalculateGeometry(broken, positions));
    // A created body has a single target, so index 1 is out of range.
    EXPECT_FALSE(ExtractRigidBody(created(), 1, 0, broken));
}

TEST(RigidBody, APolylineBendsOnlyBetweenPieces) {
    std::vector<TVector3> zigzag;
    // The second coordinate runs 2, 1, 0, 1, 2 and so on, which gives nine straight pieces of
    // three markers, with neighbouring pieces sharing an end marker.
    for (int i = 0; i < 19; ++i) zigzag.push_back({1.0 * i, std::abs(i % 4 - 2.0), 0});
    VSubject body = extracted(zigzag);
    EXPECT_FALSE(IsPolylineRigidBody(body));
    // The positions stay the same, so the view normals alone decide between the refusal above and
    // the acceptance below.
    for (VTarget& target : body.m_Targets) target.m_ViewNormals = {{0, 0, 1}};
    EXPECT_TRUE(IsPolylineRigidBody(body));
    // Marker 17 is the middle of the last piece, 16 to 18, so lifting it bends the line inside a
    // piece.
    body.m_Targets[17].m_State[2] = 1;
    EXPECT_FALSE(IsPolylineRigidBody(body));
}

TEST(RigidBody, ASubjectSurvivesAddingAndRemovingOne) {
    VSubject subject = personWithBar();
    EXPECT_EQ(subject.m_Segments[1].m_Name, "Bar_0");
    // The nose still belongs to Head, whose index moved from 2 to 3 when the bar's segment was
    // inserted.
    EXPECT_THAT(subject.m_Targets[0].m_ParentSegments, ElementsAre(3));
    EXPECT_EQ(subject.m_Markers[1].m_Name, "Bar_0_Marker0");
    // New markers continue after the highest id in use, which is the nose's 5.
    EXPECT_EQ(subject.m_Markers[1].m_Id, 6u);

    VSubject second = extracted();
    // Under its old name the body would bring marker names that the subject already has, and
    // adding it would fail.
    second.m_Name = "Hat";
    ASSERT_TRUE(AddRigidBody(second, "Head", 0, subject));
    ASSERT_TRUE(RemoveRigidBodies(subject));
    // Equality with a fresh person shows that removal also restores the shifted segment indices,
    // not only the number of parts.
    EXPECT_EQ(subject, person());
}

TEST(RigidBody, RemovalKeepsARootOrSharedSegment) {
    VSubject alone = created();
    ASSERT_TRUE(RemoveRigidBody(0, alone));
    // The body's segment is the root here, and a subject keeps its root even when the last target
    // is gone.
    EXPECT_EQ(alone.m_Segments.size(), 1u);

    VSubject shared = personWithBar();
    // The nose now hangs on the bar's segment, so removing the bar may delete its target and
    // markers but not the segment.
    shared.m_Targets[0].m_ParentSegments = {1};
    ASSERT_TRUE(RemoveRigidBody(1, shared));
    EXPECT_EQ(shared.m_Segments.size(), 4u);
    EXPECT_TRUE(CheckSubject(shared));
}

TEST(RigidBody, AFailedEditChangesNothing) {
    VSubject subject = personWithBar();
    EXPECT_FALSE(AddRigidBody(extracted(), "Neck", 0, subject));  // the marker names are taken
    EXPECT_EQ(subject, personWithBar());

    VSubject sharedMarker = subject;
    // Marker 2 belongs to the bar, so removing the bar would leave the nose target without its
    // marker.
    sharedMarker.m_Targets[0].m_MarkerIndices = {2};
    VSubject withChild = subject;
    // Head has depth 2 and segment 1 has depth 1, so the new parent keeps the subject valid while
    // giving the bar's segment a child.
    withChild.m_Segments[3].m_ParentIndex = 1;
    for (const VSubject& before : {sharedMarker, withChild}) {
        subject = before;
        // The refusal below must come from the dependency and not from a subject that was already
        // broken.
        ASSERT_TRUE(CheckSubject(subject));
        EXPECT_FALSE(RemoveRigidBody(1, subject));
        EXPECT_EQ(subject, before);
    }
}

TEST(RigidBody, ACreatedOneIsAddedParametrised) {
    VSubjectParametrised subject, body;
    ASSERT_TRUE(CreateRigidBody(subject, kPositions));
    ASSERT_TRUE(CreateRigidBody(body, kPositions));
    body.m_Name = "Bar";
    body.m_StaticParameters = {{.m_Name = "width", .m_Value = 8}};
    // The last state value is the z of the last marker. Replacing it with width/2 gives 8 / 2 = 4
    // after conversion instead of 10, which proves that the static parameter came along with the
    // body.
    body.m_Targets[0].m_StateExpressions.back() = "width/2";
    ASSERT_TRUE(AddRigidBody(body, "Root", 0, subject));
    // The values for both segments are marked unset instead of being filled with zeros.
    EXPECT_EQ(subject.m_DofValues, std::vector(12, VSubjectParametrised::kUnset));

    VSubject plain;
    ASSERT_TRUE(ConvertSubject(subject, plain));
    EXPECT_TRUE(CheckSubject(plain));
    EXPECT_EQ(plain.m_Targets[1].m_State.back(), 4);

    const VSubjectParametrised before = subject;
    // With a new body name, the static parameter is the only thing left that can clash.
    body.m_Name = "Other";
    const LogCapture log;
    EXPECT_FALSE(AddRigidBody(body, "Root", 0, subject));
    EXPECT_THAT(log.texts(),
                ElementsAre("Cannot add the rigid body, static parameter name clash: width"));
    EXPECT_EQ(subject, before);
}

TEST(RigidBody, AMalformedTargetIsNeitherAddedNorSplit) {
    VSubject body = extracted();
    // Merging the four marker targets gives one target whose state size and marker indices can be
    // spoiled separately below.
    ASSERT_TRUE(ConvertToRigidBodyTarget(0, body));

    VSubject shortState = body;
    shortState.m_Targets[0].m_State.pop_back();
    VSubject strayMarker = body;
    // The body has markers 0 to 3, so 4 is the first index out of range.
    strayMarker.m_Targets[0].m_MarkerIndices[3] = 4;

    for (const VSubject& malformed : {shortState, strayMarker}) {
        VSubject subject = person();
        EXPECT_FALSE(AddRigidBody(malformed, "Root", 0, subject));
        EXPECT_EQ(subject, person());

        VSubjectParametrised parametrised, parametrisedBody;
        ConvertSubjectToParametrised(person(), parametrised);
        // Conversion to the parametrised form carries the damage along, so the other overload has
        // to detect it by itself.
        ConvertSubjectToParametrised(malformed, parametrisedBody);
        EXPECT_FALSE(AddRigidBody(parametrisedBody, "Root", 0, parametrised));

        subject = malformed;
        EXPECT_FALSE(ConvertToMarkerTargets(subject));
        // Comparing the whole subject shows that the refused split did not stop halfway.
        EXPECT_EQ(subject, malformed);
    }
}

TEST(RigidBody, OneCreatedOverAnotherSubjectIsValid) {
    // The old joint has one degree of freedom and a matching 1x1 range. Creating the body must not
    // leave a range that contradicts its new joint, or the check at the end would fail.
    VSubjectParametrised body{.m_Segments = {{.m_Joint = {.m_JointType = VSubject::VJoint::EOneDofA,
                                                          .m_RangeCenteringState = {0},
                                                          .m_RangeMatrix = {1}}}}};
    ASSERT_TRUE(CreateRigidBody(body, kPositions));
    VSubject plain;
    EXPECT_TRUE(ConvertSubject(body, plain));
    EXPECT_TRUE(CheckSubject(plain));
}

}  // namespace
}  // namespace CorePandrelTypesUtils::RigidBodyUtils

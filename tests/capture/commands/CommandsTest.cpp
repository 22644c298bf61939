// What scripts cannot reach; tests/python runs the commands on a rendered take.

#include <gmock/gmock.h>

#include "capture/commands/ExportC3DCommand.h"
#include "capture/commands/HeadbarPointsFromSVG.h"
#include "capture/commands/ImportCalibrationBrimSVGCommand.h"
#include "capture/commands/ImportXCPCommand.h"
#include "capture/commands/InitializeDefaultHeadbarCommand.h"
#include "capture/commands/InitializeFromROMCommand.h"
#include "capture/commands/LoadROMCommand.h"
#include "capture/data/DataManager.h"
#include "capture/detection/BlobDetectorParameters.h"
#include "capture/import/DataManagerImport.h"
#include "capture/store/ProjectFile.h"
#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/capture/CaptureFile.h"
#include "tests/support/log/LogCapture.h"

namespace Fenra {
namespace {

using namespace quarnel::test;
using testing::Contains;
using testing::DoubleNear;
using testing::HasSubstr;
using testing::Pointwise;

// Each call makes a database of its own, so a test can hold a ROM beside the project.
std::shared_ptr<VDataManager> NewProject() {
    return std::make_shared<VDataManager>(std::make_shared<VDatabase>());
}

std::string Layer(const std::string& label, const std::string& attributes,
                  const std::string& content) {
    return "<g inkscape:label='" + label + "' " + attributes + ">" + content + "</g>";
}

// A circle as Inkscape stores it in a path. `x` is a text so that a test can pass a malformed
// number.
std::string Dot(const std::string& transform, const std::string& x = "100") {
    return "<path sodipodi:cx='" + x + "' sodipodi:cy='200' transform='" + transform + "'/>";
}

std::string Drawing(const std::string& dots) {
    return "<svg>" + Layer("(EDIT) DOTS", "", dots) + "</svg>";
}

class Commands : public testing::Test {
protected:
    void ExpectLogged(const std::string& text) {
        EXPECT_THAT(log.texts(), Contains(HasSubstr(text)));
    }

    // All texts go to one name, so a test can import the last of them again through `folder /
    // "input"`.
    std::string Write(const std::string& text) {
        writeText(folder / "input", text);
        return folder / "input";
    }

    TemporaryDirectory folder;
    LogCapture log;
    std::shared_ptr<VDataManager> project = NewProject();
    // Refers into the object that `project` holds, so it must be declared after `project`.
    VDatabase& database = *project->GetDatabase();
};

TEST_F(Commands, DrawingsGiveDotsThenHolesThroughBothTransforms) {
    // The holes come first in the drawing but last in the result, and the dots label occurs twice
    // to show which layer counts. The stray text and the `<text/>` element must not disturb the
    // dot beside them.
    const std::string svg =
        "<svg>" + Layer("(KEEP) ALIGNMENT HOLES", "", Dot("scale(2)") + Dot("translate(1 2)")) +
        Layer("(EDIT) DOTS", "", Dot("translate(9,9)")) +
        Layer("(EDIT) DOTS", "transform='matrix(0,1,-1,0,5,6)'",
              "note<text/>" + Dot("translate(+10,2e1)")) +
        "</svg>";
    TDrawingPoints points;
    ASSERT_TRUE(HeadbarPointsFromSVGFile(Write(svg), points));
    // The dot's own transform moves (100, 200) to (110, 220). The layer's matrix then gives x =
    // -220 + 5 = -215 and y = 110 + 6 = 116. The dot of the earlier layer, which would lie at
    // (109, 209), is absent. Both holes keep their bare centres.
    EXPECT_EQ(points, (TDrawingPoints{{-215, 116}, {100, 200}, {100, 200}}));
    ExpectLogged("unsupported transform 'scale(2)'");

    Mutator mutator(1);
    for (int round = 0; round < 500; ++round) {
        const Bytes damaged = mutator.mutate(Bytes(svg.begin(), svg.end()));
        try {
            // Damaged input may give points or std::invalid_argument. Any other exception escapes
            // the loop and fails the test; the points themselves are not compared.
            HeadbarPointsFromSVG({damaged.begin(), damaged.end()}, points);
        } catch (const std::invalid_argument&) {
        }
    }
}

TEST_F(Commands, ABadDrawingChangesNothing) {
    // Through a file, a bad drawing is reported by a false result and a logged message. The three
    // cases fail at successive stages: parsing, finding the root, finding points.
    for (const auto& [text, message] : {std::pair("<svg", "Unable to read svg file"),
                                        {"", "does not contain 'svg' tag"},
                                        {"<svg/>", "does not appear to contain any points"}}) {
        EXPECT_FALSE(ImportCalibrationBrimSVG(project, Write(text)));
        ExpectLogged(message);
    }
    // Given as text, a drawing with a malformed value throws instead. Here these are a second
    // transform behind a valid one, and a number with a trailing blank.
    for (const auto& dot : {Dot("translate(10,20) scale(2)"), Dot("translate(1,2)", "100 ")}) {
        EXPECT_THROW(ImportCalibrationBrimSVGText(project, Drawing(dot)), std::invalid_argument);
    }
    EXPECT_TRUE(database.IsEqualExact(VDatabase()));

    ASSERT_TRUE(ImportCalibrationBrimSVG(project, Write(Drawing(Dot("translate(0,0)")))));
    // The centre (100, 200) is scaled by about 0.2822 mm per unit, which is close to 25.4 / 90,
    // and y changes its sign because a drawing's y axis points down.
    EXPECT_THAT(project->GetHeadBarPointPosition(PointId(0)),
                Pointwise(DoubleNear(1e-4), TVector3{28.2204, -56.4409, 0}));
    // The same file is refused the second time, since the project now has a brim.
    EXPECT_FALSE(ImportCalibrationBrimSVG(project, folder / "input"));
}

TEST_F(Commands, ABrimHasTheSizeThatItsDrawingStates) {
    const std::string circles = Layer("(EDIT) DOTS", "", "<circle cx='60' cy='30' r='2'/><rect/>");
    // The scale is the stated width in millimetres over the width of the viewBox: 210 / 210 = 1,
    // then 210 / 420 = 0.5. A width without a unit counts 96 to the inch. Without a viewBox, or
    // with a width in percent, no size can be derived, and 90 units to the inch are assumed.
    for (const auto& [size, scale] : {std::pair("width='210mm' viewBox='0 0 210 297'", 1.0),
                                      {"width='21.0cm' viewBox='0,0,420,594'", 0.5},
                                      {"width='960' viewBox='0 0 960 720'", 25.4 / 96},
                                      {"width='210mm'", 25.4 / 90},
                                      {"width='100%' viewBox='0 0 9 9'", 25.4 / 90}}) {
        // A project that has a brim refuses another, so each case needs a new one.
        const auto fresh = NewProject();
        const std::string svg = std::string("<svg ") + size + ">" + circles + "</svg>";
        ASSERT_TRUE(ImportCalibrationBrimSVG(fresh, Write(svg)));
        // The tolerance is wider than in the test above because the factor used for 90 units to
        // the inch is only nearly 25.4 / 90. It makes 28.2204 of 100 units instead of 28.2222,
        // which is about 0.001 mm for these 60.
        EXPECT_THAT(fresh->GetHeadBarPointPosition(PointId(0)),
                    Pointwise(DoubleNear(2e-3), TVector3{60 * scale, -30 * scale, 0}));
    }
    ExpectLogged("has a 'rect' that is no circle");
}

TEST_F(Commands, EachBrimTemplateIsOneUndoStep) {
    struct VCase {
        bool (*initialize)(const std::shared_ptr<VDataManager>&);
        std::size_t points;
        int contourPoints;
        TVector4 bounds;  // least and greatest x, then y
    };
    for (const auto& [initialize, count, contourPoints, bounds] :
         {VCase{InitializeDefaultHeadbar, 24, 15, {88, 207.8, -120.5, -82}},
          VCase{InitializeDefaultHeadbarV1_1, 39, 21, {87.0201, 215.5372, 84.3877, 130.2203}},
          VCase{InitializeDefaultHeadbarV1_0, 39, 15, {47.7549, 163.3804, 42.2646, 81.6824}}}) {
        ASSERT_TRUE(initialize(project));
        // A template is refused while the project has a brim, so the points counted below come
        // from one call.
        EXPECT_FALSE(initialize(project));
        // The sets are sorted, so their first and last items are the bounds.
        std::set<double> x, y;
        for (const TVector3& position : database.GetHeadBarPoints().values()) {
            x.insert(position[0]);
            y.insert(position[1]);
        }
        EXPECT_THAT((TVector4{*x.begin(), *x.rbegin(), *y.begin(), *y.rbegin()}),
                    Pointwise(DoubleNear(1e-3), bounds));
        EXPECT_EQ(project->GetPointsOfMotionGroup(BrimMotionGroupId).size(), count);
        int property = 0;
        project->GetPropertyManager()->GetValue("HeadBar.NumPointsContourBrim", property);
        EXPECT_EQ(property, contourPoints);
        if (initialize == InitializeDefaultHeadbar) {
            EXPECT_THAT(database.m_HeadBarSVG, HasSubstr("(EDIT) DOTS"));
        }

        // A single undo must remove the points and the drawing together. It also empties the
        // project, without which the next template would be refused.
        database.Undo();
        EXPECT_EQ(project->GetPointCount(), 0u);
        EXPECT_EQ(database.m_HeadBarSVG, "");
    }
}

// One camera with one key frame. The orientation has its real part last and is not of unit length:
// (0, 0, 1, 1) must be normalized before it means a quarter turn about z.
std::string Camera(int focalLength) {
    return "<Camera DEVICEID='1' SENSOR_SIZE='1280 720'><KeyFrames><KeyFrame FOCAL_LENGTH='" +
           std::to_string(focalLength) +
           "' PRINCIPAL_POINT='6 4' POSITION='1 2 3' ORIENTATION='0 0 1 1' PANDREL_RADIAL='7 8' "
           "IMAGE_ERROR='0'/></KeyFrames></Camera>";
}

TEST_F(Commands, CalibrationsGoToSensorsByPosition) {
    const auto calibration = [&](const std::string& cameras) {
        return Write("<Cameras>" + cameras + "</Cameras>");
    };
    // The file is valid, so the refusal is due to the project alone, which has no sensors yet.
    EXPECT_FALSE(ImportXCP(project, calibration(Camera(900))));
    ExpectLogged("Import XCP | Please import .vesk files first.");
    // The ids run against the order of insertion, which shows that calibrations are dealt out by
    // ascending id: the first goes to sensor 3, the second to sensor 7.
    database.GetSensors().add(SensorId(7), {"half", 1, 640, 360});
    database.GetSensors().add(SensorId(3), {"full", 1, 1280, 720});
    EXPECT_FALSE(ImportXCP(project, folder / "missing"));
    ExpectLogged("There is no file");
    // In turn: fewer cameras than sensors, broken XML, and the right number of cameras of which
    // the second lacks its key frame.
    for (const auto& [cameras, message] :
         {std::pair(Camera(900), "contains 1 sensors, but there are 2 vesk files."),
          {"<", "Couldn't read XCP file."},
          {Camera(900) + "<Camera DEVICEID='2'/>", "has no key frame"}}) {
        EXPECT_FALSE(ImportXCP(project, calibration(cameras)));
        ExpectLogged(message);
    }

    ASSERT_TRUE(ImportXCP(project, calibration(Camera(900) + Camera(800))));
    // Another picture size is only a warning. It appears once, because sensor 3 has the size that
    // the calibration states.
    EXPECT_THAT(log.texts(), Contains(HasSubstr("pictures of 1280 x 720")).Times(1));
    ExpectLogged("but those of [half] have 640 x 360");
    // PRINCIPAL_POINT fills both pairs of coordinates.
    EXPECT_EQ(project->GetCameraIntrinsics(SensorId(3)),
              (VCameraIntrinsics{900, {6, 4}, {6, 4}, {7, 8}}));
    const VCameraPose quarterTurn{{{{0, -1, 0}, {1, 0, 0}, {0, 0, 1}}}, {1, 2, 3}};
    EXPECT_TRUE(IsNearlyEqual(database.GetCameraExtrinsics().values().at(1), quarterTurn));
    EXPECT_EQ(project->GetCaddyStructure(SensorId(7)), GlobalStructureId);

    // The plain import refuses to replace intrinsics. The refused file is still in place for the
    // overwriting import on the next line.
    EXPECT_FALSE(ImportXCP(project, calibration(Camera(500) + Camera(400))));
    ASSERT_TRUE(ImportXCPOverwriteIntrinsics(project, folder / "input"));
    EXPECT_EQ(project->GetCameraIntrinsics(SensorId(7)).FocalLength, 400);
    // One undo for each import that succeeded. Had the refused one left a step of its own, the
    // first calibration would survive these two.
    database.Undo();
    database.Undo();
    EXPECT_TRUE(database.GetCameraIntrinsics().empty());
    EXPECT_TRUE(database.GetFrames().empty());
}

/// A ROM whose frame 1 has two brim points, a face point, labels and sticks. Two cameras, 10 mm
/// apart, look at them from 90 mm away.
class RangeOfMotion : public Commands {
protected:
    void SetUp() override {
        // The markers are where the cameras see the points: at a focal length of 900 and a depth
        // of 90 mm, 1 mm covers 10 pixels. So 9 mm moves a marker from 640 to 730, and the second
        // camera, 10 mm to the right, sees everything 100 pixels further left.
        makeCaptureFiles({{left, R"("frames": 2, "markers": [[640, 360], [730, 360], [640, 450]])"},
                          {right, R"("frames": 2, "markers": [[540, 360], [630, 360], [540, 450]],
                                     "channel": 1)"}});
        UseEmbeddedBlobModels(*project->GetPropertyManager());
        const auto rom = NewProject();
        rom->GetDatabase()->GetSensors().next_key = 7;  // Sensors are matched by name.
        // Both projects get the same two files, but the sensors have ids 7 and 8 in the ROM and 0
        // and 1 in the project. A copy that took ids over unchanged would fail.
        for (const auto& each : {rom, project}) Import(*each, {left, right});
        ASSERT_TRUE(ImportXCP(rom, Write("<Cameras>" + CameraAt(0) + CameraAt(10) + "</Cameras>")));
        const PointId face = rom->AddPoint();
        const PointId brimLeft = rom->AddHeadBarPoint({0, 0, 90}, {});
        const PointId brimRight = rom->AddHeadBarPoint({9, 0, 90}, {});
        // Index 0 stays without solved points, which a test below relies on.
        const FrameId solved = rom->FrameIdFromIndex(1);
        rom->AddPoint3D(GlobalStructureId, solved, face, {.Point = {0, 9, 90}});
        for (const auto& [sensor, x] : {std::pair(SensorId(7), 640.f), {SensorId(8), 540.f}}) {
            const auto link = [&](PointId point, VBlob_V3 blob) {
                blob.width = blob.height = 7;
                rom->SetTrackData(point, solved, sensor, rom->AddDetection(solved, sensor, blob));
            };
            link(face, {.x = x, .y = 450});
            link(brimLeft, {.x = x, .y = 360});
            link(brimRight, {.x = x + 90, .y = 360});
        }
        rom->SetPointName(brimRight, "Right");
        rom->SetPointName(face, "Nose");
        // One stick joins the two brim points and the other reaches the face, so a copy of the
        // brim alone can keep only the first.
        rom->GetDatabase()->GetSticks().add_next({brimLeft, brimRight});
        rom->GetDatabase()->GetSticks().add_next({brimLeft, face});
        ASSERT_TRUE(save_project_file(rom->GetDatabase(), rom->GetPropertyManager(), folder / "rom",
                                      "a test", {}));
    }

    static void Import(VDataManager& into, const std::vector<std::string>& files) {
        bool flag = false;
        TVeskPropertyMap recorded;
        ASSERT_TRUE(DataManagerImport(into.GetDatabase(), into.GetAppData())
                        .ImportVeskFiles(files, {}, flag, flag, recorded));
    }

    static std::string CameraAt(int x) {
        return "<Camera DEVICEID='1'><KeyFrames><KeyFrame FOCAL_LENGTH='900' PRINCIPAL_POINT='640 "
               "360' POSITION='" +
               std::to_string(x) +
               " 0 0' ORIENTATION='0 0 0 1' PANDREL_RADIAL='0 0' "
               "IMAGE_ERROR='0'/></KeyFrames></Camera>";
    }

    const std::string left = folder / "left.vesk", right = folder / "right.vesk";
    tmv_progress_gui silent;
};

TEST_F(RangeOfMotion, IsCopiedInOneUndoStepOrNotAtAll) {
    EXPECT_FALSE(InitializeFromROM(project, &silent, false));
    ExpectLogged("No ROM loaded.");
    ASSERT_TRUE(LoadROM(project, folder / "rom", &silent));

    const std::size_t history = database.undo_stack().size();
    // The id that the next new frame will receive. It is noted here to check later that a refused
    // command leaves no picture behind under it.
    const FrameId temporary(database.GetFrames().next_key);
    // The first index is a frame of the ROM, where only frame 1 is solved. The second is a frame
    // of the project, which has two, so 99 below does not exist.
    EXPECT_FALSE(InitializeFromROM(project, &silent, 0, 0, false));
    ExpectLogged("no solved points in frame [0]");
    EXPECT_FALSE(InitializeFromROM(project, &silent, 1, 99, false));
    EXPECT_EQ(project->GetPointCount(), 0u);
    EXPECT_EQ(database.undo_stack().size(), history);
    // A command that merely undid its changes would leave them here, ready to be redone.
    EXPECT_TRUE(database.redo_stack().empty());
    EXPECT_TRUE(project->GetImage(temporary, SensorId(0)).empty());

    std::size_t linked = 0;
    // The links to the copied source frame exist only while the command runs, so they have to be
    // counted from within, at each change. The maximum is kept because they are removed again
    // before it returns.
    database.GetTrackData().post_change.Add([&](auto&&...) {
        const FrameId source = project->GetAllFrameIds().back();
        linked = std::max(linked, project->GetTrackDataListForImage(source, SensorId(0)).size());
    });
    for (const bool brimOnly : {false, true}) {
        linked = 0;
        ASSERT_TRUE(InitializeFromROM(project, &silent, brimOnly));  // from the proposed frame
        EXPECT_EQ(linked, brimOnly ? 2u : 3u);
        EXPECT_EQ(project->GetPointCount(), brimOnly ? 2u : 3u);
        EXPECT_EQ(database.GetPointLabels().size(), brimOnly ? 1u : 2u);
        EXPECT_EQ(database.GetSticks().size(), brimOnly ? 1u : 2u);
        // Following the stick to a named point proves that its ends were translated to the new
        // ids.
        const PointId right = database.GetSticks().values().at(0).PointB;
        EXPECT_EQ(project->GetPointName(right, false), "Right");
        // No helper frame remains beside the ordinary ones.
        EXPECT_EQ(project->GetAllFrameIds(), project->GetFrameIds());
        database.Undo();
        EXPECT_EQ(database.undo_stack().size(), history);
    }

    // Row 410 lies between the brim markers at y = 360 and the face marker at y = 450, so the
    // first case hides the face alone. The second paints over whole pictures. The order matters,
    // since the paint stays.
    for (const auto& [firstHiddenRow, brimOnly, message] :
         {std::tuple(410, false, "Only [0] of [1] face points"),
          {0, true, "Only [0] of [2] brim points"}}) {
        for (const SensorId sensor : project->GetSensorIds()) {
            const TImageId image{project->FrameIdFromIndex(0), sensor};
            // Cloned so that painting cannot alter pixels that are shared with the project.
            ByteImage picture = project->GetImage(image.Frame, sensor).clone();
            for (int y = firstHiddenRow; y < picture.height(); ++y) {
                std::fill_n(picture.row(y), picture.width(), 128);
            }
            project->SetImage(image, picture);
        }
        EXPECT_FALSE(InitializeFromROM(project, &silent, brimOnly));
        ExpectLogged(message);
        EXPECT_EQ(project->GetPointCount(), 0u);
    }

    EXPECT_FALSE(LoadROM(project, folder / "missing", &silent));
    // The failed load has also dropped the ROM that was loaded before, or this call would get as
    // far as the search for markers.
    EXPECT_FALSE(InitializeFromROM(project, &silent, false));
    ExpectLogged("The ROM contains no sensors.");
}

TEST_F(RangeOfMotion, ItsExportTellsOfMarkersWithOneLabel) {
    for (int i = 0; i < 2; ++i) {
        const PointId point = project->AddPoint();
        database.GetPointLabels().push_back(point, "Chin");
        project->AddPoint3D(GlobalStructureId, project->FrameIdFromIndex(0), point, VPoint3DData());
    }
    ASSERT_TRUE(ExportC3D(project, folder / "take.c3d", {}));
    // Of two points with the same label only one repeats another, hence [1].
    ExpectLogged("[1] markers have the label of another, the first of them [Face:Chin]");
}

}  // namespace
}  // namespace Fenra

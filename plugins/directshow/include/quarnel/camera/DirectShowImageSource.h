#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Size.h"
#include "quarnel/camera/ImageSource.h"

namespace quarnel {

class V4L2Calls;

/// Captures uncompressed frames from a camera, through V4L2.
///
/// One thread drives a source. The listener runs on another, and may call `stop` and `isRunning`
/// there, but nothing else. Its image gets the colour space that the camera sends: `YUV420`,
/// `YUV422`, `BGR24` or `BGR32`. Often it only wraps the camera's buffer, so copy what you keep.
class QUARNEL_API DirectShowImageSource : public ImageSource {
public:
    static constexpr unsigned int NUMBER_OF_PIXEL_FORMATS = 9;
    /// The V4L2 codes of what can be captured. The first that a camera offers is used.
    static const std::uint32_t PIXEL_FORMATS[NUMBER_OF_PIXEL_FORMATS];

    DirectShowImageSource();
    /// See `setDevice`.
    DirectShowImageSource(const std::string& deviceName, unsigned int deviceIndex);
    ~DirectShowImageSource() override;

    /// Lists the cameras by name, and those that may not be opened as "Unknown". False if there is
    /// none.
    static bool getDevices(std::vector<std::string>& names);

    /// Chooses a camera by its name, and by how many of the same name come before it. False while
    /// open.
    bool setDevice(const std::string& name, unsigned int index);
    std::string getDeviceName() const;
    unsigned int getDeviceIndex() const;

    /// Takes the first size that the camera lists.
    bool open(ImageListener* listener) override;
    bool close() override;
    bool start() override;
    /// The listener is not called again, unless it is the caller, once this returns.
    bool stop() override;
    bool isOpen() override;
    /// Turns false by itself when the camera is unplugged.
    bool isRunning() override;

    bool getSize(Size& size) const override;
    /// False, as for the limits below, also where the camera does not tell.
    bool getFramePeriod(double& milliseconds) const override;
    /// To one of the supported sizes. Most cameras refuse this while running.
    bool setSize(const Size& size) override;
    /// Takes what the camera can do nearest to a period within the limits.
    bool setFramePeriod(double milliseconds) override;

    // For the present size.
    bool getMinimumFramePeriod(double& milliseconds) const;
    bool getMaximumFramePeriod(double& milliseconds) const;
    bool getSupportedSizes(std::list<Size>& sizes) const;

protected:
    /// These reach the cameras through other system calls, which are borrowed.
    explicit DirectShowImageSource(V4L2Calls& calls);
    static bool getDevices(std::vector<std::string>& names, V4L2Calls& calls);

private:
    struct Capture;

    V4L2Calls& _calls;
    std::string _deviceName;
    unsigned int _deviceIndex = 0;
    std::unique_ptr<Capture> _capture;  ///< Null while closed.
};

}  // namespace quarnel

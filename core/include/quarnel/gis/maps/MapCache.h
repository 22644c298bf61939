#pragma once

#include <mutex>
#include <string>

#include "quarnel/Export.h"

namespace quarnel::gis {

class MapRequest;

/// A directory with one file for each request that was answered. Nothing in it expires. Files
/// appear whole, so threads and processes may share it.
class QUARNEL_API MapCache {
public:
    virtual ~MapCache();

    /// Creates the directory if need be. An empty path changes nothing.
    bool initialize(const std::string& directory);
    virtual bool isInitialized() const;
    virtual void reset();
    /// Ends in a separator, once it is set.
    std::string getDirectory() const;

    /// `MapRequest::writeImage` and `tryReadImage`, without a lock held. False until initialised.
    virtual bool storeImage(MapRequest* request);
    virtual bool loadImage(MapRequest* request);

private:
    /// Empty until initialised.
    std::string getUsableDirectory() const;

    mutable std::mutex _mutex;
    std::string _directory;
    bool _initialized = false;
};

}  // namespace quarnel::gis

#pragma once

#include <string>
#include <vector>

#include "quarnel/Export.h"

namespace quarnel::strell {

class ClientConduit;
class ClientMediaHandler;
class Control;
class MediaListener;

/// What one `ClientConduit` works with. The handler, which may be null, the controls and the
/// listeners are borrowed until the conduit has been detached.
class QUARNEL_API ClientConfiguration {
public:
    ClientConfiguration(const std::string& serviceID, ClientMediaHandler* handler,
                        const std::vector<Control*>& controls,
                        const std::vector<MediaListener*>& listeners)
        : _serviceID(serviceID), _handler(handler), _controls(controls), _listeners(listeners) {}
    ClientConfiguration(const ClientConfiguration&) = default;
    ClientConfiguration& operator=(const ClientConfiguration&) = default;
    virtual ~ClientConfiguration() = default;

    std::string getServiceID() const { return _serviceID; }
    ClientMediaHandler* getMediaHandler() const { return _handler; }

    unsigned int getNumberOfControls() const { return static_cast<unsigned int>(_controls.size()); }
    unsigned int getNumberOfMediaListeners() const {
        return static_cast<unsigned int>(_listeners.size());
    }
    /// Each is null for an index beyond the last.
    Control* getControl(unsigned int index) const {
        return index < _controls.size() ? _controls[index] : nullptr;
    }
    MediaListener* getMediaListener(unsigned int index) const {
        return index < _listeners.size() ? _listeners[index] : nullptr;
    }

private:
    friend class ClientConduit;

    bool attach(ClientConduit* conduit);
    void detach();

    std::string _serviceID;
    ClientMediaHandler* _handler;
    std::vector<Control*> _controls;
    std::vector<MediaListener*> _listeners;
};

}  // namespace quarnel::strell

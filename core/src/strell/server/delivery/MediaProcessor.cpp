#include "quarnel/strell/server/MediaProcessor.h"

#include "core/src/strell/protocol/Routing.h"

namespace quarnel::strell {

MediaProcessor::MediaProcessor(AnnotationDeliverer* deliverer) {
    if (deliverer) _deliverers.push_back(deliverer);
}

MediaProcessor::MediaProcessor(const std::vector<AnnotationDeliverer*>& deliverers)
    : _deliverers(deliverers) {}

unsigned int MediaProcessor::getNumberOfAnnotationDeliverers() const {
    return static_cast<unsigned int>(_deliverers.size());
}

AnnotationDeliverer* MediaProcessor::getAnnotationDeliverer(unsigned int index) const {
    return index < _deliverers.size() ? _deliverers[index] : nullptr;
}

bool MediaProcessor::sendEvent(Event& event) {
    if (!_sendToClient) return false;
    Routing::setClassification(event, Event::EXTERNAL);
    Routing::setOrigin(event, Event::MEDIA_PROCESSOR);
    Routing::setOriginConduitNumber(event, _conduitNumber);
    _sendToClient(event);
    return true;
}

void MediaProcessor::setProperties(unsigned int conduitNumber,
                                   std::function<void(Event&)> sendToClient) {
    _conduitNumber = conduitNumber;
    _sendToClient = std::move(sendToClient);
}

}  // namespace quarnel::strell

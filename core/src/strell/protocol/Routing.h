#pragma once

#include <string>

#include "quarnel/strell/protocol/Command.h"
#include "quarnel/strell/protocol/Event.h"

namespace quarnel::strell {

/// Sets the fields of commands and events that belong to the code that routes and numbers them.
struct Routing {
    static void setClassification(Command& command, Command::ClassificationEnum classification) {
        command._header.classification = classification;
    }
    static void setClassification(Event& event, Event::ClassificationEnum classification) {
        event._header.classification = classification;
    }

    template <class Record>
    static void setOrigin(Record& record, unsigned int origin) {
        record._header.origin = origin;
    }
    template <class Record>
    static void setOriginConduitNumber(Record& record, unsigned int conduitNumber) {
        record._header.originConduit = conduitNumber;
    }
    template <class Record>
    static void setNumber(Record& record, unsigned int number) {
        record._header.number = number;
    }

    static void setAbandonment(Command& command, std::function<bool()> isAbandoned) {
        command._isAbandoned = std::move(isAbandoned);
    }

    static void setID(Event& event, unsigned int id) { event._header.id = id; }
    static void setType(Event& event, Event::TypeEnum type) { event._header.type = type; }
    static void setServiceID(Event& event, const std::string& serviceID) {
        event._header.serviceID = serviceID;
    }

    template <class Record>
    static void makeInternal(Record& record, unsigned int origin, unsigned int conduitNumber = 0) {
        setClassification(record, Record::INTERNAL);
        setOrigin(record, origin);
        setOriginConduitNumber(record, conduitNumber);
    }
};

}  // namespace quarnel::strell

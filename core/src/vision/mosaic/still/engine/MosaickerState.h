#pragma once

#include <memory>
#include <type_traits>

#include "core/src/vision/mosaic/still/engine/MosaicEngine.h"

namespace quarnel::vision {

struct StillImageMosaicker::State {
    /// Never null. A mask cannot be assigned.
    std::unique_ptr<Mask> mask = std::make_unique<Mask>();
    /// As the application has made them, which it may do before there is an engine.
    sim::MosaicSettings settings;
    /// Last, so that it stops before the rest goes.
    std::unique_ptr<sim::MosaicEngine> engine;

    /// With the folders that the engine has chosen.
    sim::MosaicSettings getEffectiveSettings() const {
        return engine ? engine->getSettings() : settings;
    }

    template <class T>
    void set(T sim::MosaicSettings::*setting, const std::type_identity_t<T>& value) {
        settings.*setting = value;
        if (!engine) return;
        sim::MosaicSettings changed = engine->getSettings();
        changed.*setting = value;
        engine->setSettings(changed);
    }

    bool runAlone(StageEnum stage) { return engine && engine->runAlone(stage); }

    sim::MosaicEngine::Report getReport() const {
        if (engine) return engine->getReport();
        return {.result = NOT_INITIALIZED, .stageCount = -1, .clusterCount = -1};
    }
};

}  // namespace quarnel::vision

#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"
#include "libs/parallel/ForEach.h"
#include "quarnel/base/Thread.h"
#include "quarnel/vision/StillImageMosaickerListener.h"

namespace quarnel::vision::sim {

/// Runs the stages of a `StillImageMosaicker`, whose operations these are, on a thread of its own.
class MosaicEngine final : private Thread, private StageContext {
public:
    using Stage = Facade::StageEnum;
    using Listener = StillImageMosaickerListener;

    /// What the application can see of the work.
    struct Report {
        Stage stage = Facade::NO_STAGE;
        Facade::StatusEnum status = Facade::NOT_STARTED;
        Result result = Facade::SUCCESS;
        double progress = 0;
        int stageCount = 0;
        int clusterCount = 0;
    };

    MosaicEngine();
    ~MosaicEngine() override;

    Result initialize(const gis::FourCorners* area);
    bool isInitialized() const { return _area != nullptr; }
    void reset();

    MosaicSettings getSettings() const;
    void setSettings(const MosaicSettings& settings);

    bool add(Listener* listener);
    bool remove(Listener* listener);

    Result runAll();
    bool runAlone(Stage stage);
    void abort();

    Report getReport() const;
    /// In the folder that the work under way uses, or else that the next will use.
    MosaicCache& getCache();
    const gis::Geodesy* getGeodesy() const { return _area ? _area->getGeodesy() : nullptr; }

private:
    bool launch(std::vector<Stage> stages, bool isWholeRun);
    /// False on the engine's own thread, which cannot wait for itself.
    bool stopAndWait();
    bool isOwnThread() const;

    // On the engine's thread.
    void run() override;
    void beginStage(Stage stage);
    Result runGuarded(Stage stage);
    Result runBody(Stage stage);
    bool checkLens(const MosaicSettings& settings) const;
    /// True when the run goes on.
    bool endStage(Stage stage, Result result);
    template <class... Arguments>
    void notify(void (Listener::*notice)(Arguments...), Arguments... arguments);

    bool isAborted() const override { return _isAborted; }
    void log(Severity severity, const std::string& className, const std::string& method,
             const std::string& message) const override;
    void setProgress(double progress) override;
    int getNumberOfThreads() const override { return _threads; }
    void forEach(std::size_t count, const LoopBody& body) override {
        parallel::forEach(count, _threads, body, {&_isAborted});
    }
    void runJobs(std::size_t count, const LoopBody& body, double start, double end) override;

    const gis::FourCorners* _area = nullptr;
    MosaicCache _cache;
    std::atomic<bool> _isAborted = false;
    /// The last stage of a run has ended; the thread may still be telling the listeners.
    std::atomic<bool> _isEnding = false;
    int _threads = 1;

    // The engine's thread owns these while it is active.
    std::vector<Stage> _stages;
    bool _isWholeRun = false;
    std::vector<ImagePair> _candidatePairs;
    MosaicResults _results;

    /// Guards the rest. It is never held while a listener is called.
    mutable std::mutex _mutex;
    MosaicSettings _settings;
    std::vector<Listener*> _listeners;
    Report _report;
};

}  // namespace quarnel::vision::sim

#include "libs/diagnostics/GlobalLog.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <map>
#include <mutex>
#include <utility>

namespace Zelm {
namespace {

int ClampLevel(int level) {
    return std::clamp<int>(level, ILogCategorised::Off, ILogCategorised::Debug);
}

bool IsAtOrBelow(std::string_view name, std::string_view ancestor) {
    return name.starts_with(ancestor) &&
           (name.size() == ancestor.size() || name[ancestor.size()] == '.');
}

void WriteToStandardError(const ILogCategorised::VMessage& message) {
    constexpr std::array kLevelNames{"off", "always", "error", "warning", "info", "debug"};
    std::string line = "[";
    line.append(kLevelNames[ClampLevel(message.m_Level)]).append("] ");
    line.append(message.m_Category).append(": ").append(message.m_Text);
    if (!line.ends_with('\n')) line += '\n';
    std::fwrite(line.data(), 1, line.size(), stderr);
}

class VCategory final : public ILogCategorised::ICategory {
public:
    VCategory(std::string name, int level) : m_Name(std::move(name)), m_Level(level) {}

    int GetLevel() const override { return m_Level.load(std::memory_order_relaxed); }
    const std::string& GetName() const override { return m_Name; }
    void SetLevel(int level) { m_Level.store(level, std::memory_order_relaxed); }

private:
    const std::string m_Name;
    std::atomic<int> m_Level;
};

class VLog final : public ILogCategorised {
public:
    const ICategory* GetCategory(const std::string& name) override {
        const std::lock_guard lock(m_CategoryMutex);
        return &FindOrAdd(name);
    }

    void Log(const char* text, const ICategory* category, ELogLevel level, const char* file,
             std::uint32_t line) override {
        const VMessage message{text ? text : "",
                               category ? std::string_view(category->GetName()) : "", level,
                               file ? file : "", line};
        const std::lock_guard lock(m_WriterMutex);
        if (m_Writer) {
            m_Writer->Write(message);
        } else {
            WriteToStandardError(message);
        }
    }

    int GetLevel() const override { return m_Level; }

    void SetLevel(int level) override {
        const std::lock_guard lock(m_CategoryMutex);
        m_Level = ClampLevel(level);
        for (auto& [name, category] : m_Categories) category.SetLevel(m_Level);
    }

    void SetCategoryLevel(const std::string& ancestor, int level) override {
        const std::lock_guard lock(m_CategoryMutex);
        FindOrAdd(ancestor);
        for (auto& [name, category] : m_Categories) {
            if (IsAtOrBelow(name, ancestor)) category.SetLevel(ClampLevel(level));
        }
    }

    std::shared_ptr<IWriter> SetWriter(std::shared_ptr<IWriter> writer) override {
        const std::lock_guard lock(m_WriterMutex);
        return std::exchange(m_Writer, std::move(writer));
    }

private:
    VCategory& FindOrAdd(const std::string& name) {
        return m_Categories.try_emplace(name, name, InheritedLevel(name)).first->second;
    }

    int InheritedLevel(std::string_view name) const {
        for (auto dot = name.rfind('.'); dot != name.npos; dot = name.rfind('.')) {
            name = name.substr(0, dot);
            const auto ancestor = m_Categories.find(name);
            if (ancestor != m_Categories.end()) return ancestor->second.GetLevel();
        }
        return m_Level;
    }

    std::mutex m_CategoryMutex;
    std::map<std::string, VCategory, std::less<>> m_Categories;
    std::atomic<int> m_Level = Default;

    std::recursive_mutex m_WriterMutex;  // a writer may call code that logs
    std::shared_ptr<IWriter> m_Writer;
};

}  // namespace

ILogCategorised& GlobalLog() {
    // Never destroyed: static destructors and late threads still log.
    static VLog* const log = new VLog;
    return *log;
}

}  // namespace Zelm

#include "core/src/misb/ocr/scripts/OCRScriptEngine.h"

#include <malloc.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <utility>

#include "core/src/base/text/TextScanner.h"
#include "core/src/misb/ocr/scripts/Duktape.h"
#include "libs/unicode/Unicode.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/Size.h"
#include "quarnel/gis/Geodesy.h"

namespace quarnel::misb {
namespace {

constexpr char kClass[] = "OCRScriptEngine";

// A conversion takes microseconds and a few kilobytes.
constexpr double kMaximumSeconds = 1;
constexpr std::size_t kMaximumHeap = 8 << 20;
constexpr std::size_t kMaximumStack = 512 << 10;
/// Lets the engine itself work on when a script has filled the heap for good.
constexpr std::size_t kReserve = 1 << 20;

/// The processor time of this thread, which a busy machine does not use up.
double secondsUsed() {
    std::timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return time.tv_sec + time.tv_nsec * 1e-9;
}

std::uintptr_t stackPosition() {
    return reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0));
}

/// What the script that runs on this thread may use, and whether it has used a text in doubt.
struct Limits {
    double end;
    std::uintptr_t stackFloor;
    std::size_t heap;
    duk_context* context;
    long tick = 0;
    bool isTimeUp = false;
    bool hasReadDoubt = false;
};
thread_local Limits limits;

/// For the built-in functions, whose loops run no script that the engine could interrupt. They ask
/// at each call, step of a match, allocation and comparison; so the processor time, which is slow
/// to get, is looked at only when a coarse clock has moved on.
bool isTimeUpAfterStep() {
    std::timespec now;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    if (std::exchange(limits.tick, now.tv_nsec) != now.tv_nsec) {
        limits.isTimeUp = isScriptOutOfTime();
    }
    return limits.isTimeUp;
}

void throwWhenTimeIsUp(duk_context* heap) {
    if (isTimeUpAfterStep()) duk_range_error(heap, "execution timeout");
}

/// Sets the limits of one script. A host's log writer may run another converter in the midst of it.
class LimitedRun {
public:
    explicit LimitedRun(duk_context* context, std::size_t heap = kMaximumHeap)
        : _outer(std::exchange(limits, {secondsUsed() + kMaximumSeconds,
                                        stackPosition() - kMaximumStack, heap, context})) {}
    LimitedRun(const LimitedRun&) = delete;
    LimitedRun& operator=(const LimitedRun&) = delete;
    ~LimitedRun() { limits = _outer; }

private:
    Limits _outer;
};

/// Calls `work`, which pushes one value. That value, or what was thrown, is left on the stack.
template <class Work>
bool attempt(duk_context* heap, Work work) {
    const auto call = [](duk_context*, void* data) -> duk_ret_t {
        (*static_cast<Work*>(data))();
        return 1;
    };
    return duk_safe_call(heap, call, &work, 0, 1) == DUK_EXEC_SUCCESS;
}

void push(duk_context* heap, const std::string& text) {
    // A string that starts with certain invalid bytes would be taken for a symbol.
    const std::string valid = unicode::toUtf8(unicode::toWide(text));
    duk_push_lstring(heap, valid.data(), valid.size());
}

/// Takes the string on top of the stack.
std::string pop(duk_context* heap) {
    std::wstring text;  // where scripts write beyond U+FFFF, surrogates
    const auto append = [](void* to, duk_codepoint_t unit) {
        static_cast<std::wstring*>(to)->push_back(static_cast<wchar_t>(unit));
    };
    duk_decode_string(heap, -1, append, &text);
    duk_pop(heap);
    return unicode::toUtf8(text);
}

std::string toText(duk_context* heap, duk_idx_t index) {
    const bool converted = attempt(heap, [=] {
        duk_dup(heap, index);
        duk_to_string(heap, -1);
    });
    if (converted) return pop(heap);
    duk_pop(heap);
    return "<string conversion failed>";
}

duk_ret_t log(duk_context* heap) {
    const duk_idx_t arguments = duk_get_top(heap);
    if (arguments == 0) return 0;
    unsigned int level;
    if (arguments == 1 || !TextScanner(toText(heap, 1)).read(level)) {
        level = Logger::getVerbosityLevel();
    }
    Logger::log(kClass, "log", toText(heap, 0), level);
    return 0;
}

void pushDegrees(duk_context* heap, double degrees) {
    std::array<char, 32> text;
    const auto [end, error] =
        std::to_chars(text.data(), text.data() + text.size(), degrees, std::chars_format::fixed, 6);
    duk_push_lstring(heap, text.data(), end - text.data());
}

duk_ret_t convertMGRS(duk_context* heap) {
    gis::MGRSCoordinate reference;
    if (duk_get_top(heap) == 0 || !reference.set(toText(heap, 0))) return 0;
    const auto position = gis::Geodesy::convertMGRStoGeodetic(reference);
    if (!position.isLatitudeSet() || !position.isLongitudeSet()) return 0;
    duk_push_array(heap);
    pushDegrees(heap, position.getLatitude());
    duk_put_prop_index(heap, -2, 0);
    pushDegrees(heap, position.getLongitude());
    duk_put_prop_index(heap, -2, 1);
    return 1;
}

/// The getter of a text in `ocr` that is in doubt.
duk_ret_t readDoubt(duk_context* heap) {
    limits.hasReadDoubt = true;
    duk_push_current_function(heap);
    duk_get_prop_string(heap, -1, "text");
    return 1;
}

}  // namespace

bool isScriptOutOfTime() {
    return secondsUsed() > limits.end;
}

bool isScriptOutOfStack(duk_context* heap) {
    throwWhenTimeIsUp(heap);
    return stackPosition() < limits.stackFloor;
}

int compareInTime(const void* first, const void* second, std::size_t length) {
    if (limits.context) throwWhenTimeIsUp(limits.context);
    return std::memcmp(first, second, length);
}

/// A heap of the engine's own, with the global object that all its scripts share.
class OCRScriptEngine::Context {
public:
    Context() {
        const LimitedRun run(nullptr);
        heap = duk_create_heap(allocate, reallocate, release, this, nullptr);
    }
    Context(const Context&) = delete;
    Context& operator=(const Context&) = delete;
    ~Context() {
        if (heap) duk_destroy_heap(heap);
    }

    /// Calls `work`, which leaves the stack as it was. False if it throws.
    template <class Work>
    bool set(Work work) {
        const LimitedRun run(heap, kMaximumHeap + kReserve);
        const bool done = attempt(heap, [&] {
            work();
            duk_push_undefined(heap);
        });
        duk_pop(heap);
        return done;
    }

    /// Puts the script's function on the stack. A script is compiled once.
    bool load(const char* method, const std::string& source) {
        const LimitedRun run(heap);
        if (attempt(heap, [&] { pushFunction(source); })) return true;
        Logger::log(kClass, method, "Compilation error in script:\n" + source);
        reportException();
        return false;
    }

    /// Replaces the function on the stack by its result, or by what was thrown. A `value` becomes
    /// the global of that name first.
    bool call(const std::string* value = nullptr) {
        const LimitedRun run(heap);
        const duk_idx_t function = duk_get_top_index(heap);
        const bool done = attempt(heap, [&] {
            if (value) {
                push(heap, *value);
                duk_put_global_string(heap, "value");
            }
            duk_dup(heap, function);
            duk_call(heap, 0);
        });
        duk_remove(heap, function);
        hasReadDoubt = limits.hasReadDoubt;
        return done;
    }

    /// Takes what was thrown from the stack, and logs it.
    void reportException() {
        const LimitedRun run(heap, kMaximumHeap + kReserve);
        const auto report = [](const std::string& message) {
            Logger::log(kClass, "reportException", message);
        };
        const duk_idx_t error = duk_get_top_index(heap);
        report(toText(heap, error));
        if (duk_is_error(heap, error)) {
            report(propertyText(error, "stack"));
            const std::string line = propertyText(error, "lineNumber");
            if (line != "undefined") report("Error at line: " + line);
        }
        duk_pop(heap);
    }

    /// Whether scripts hold on to more than half of the memory.
    bool isFull() {
        const LimitedRun run(heap);
        if (_used > kMaximumHeap / 2) duk_gc(heap, 0);
        return _used > kMaximumHeap / 2;
    }

    duk_context* heap = nullptr;
    bool hasReadDoubt = false;  ///< In the last call.

private:
    void pushFunction(const std::string& source) {
        duk_push_global_stash(heap);
        if (duk_get_prop_lstring(heap, -1, source.data(), source.size())) return;
        duk_pop(heap);
        duk_push_string(heap, "script");
        duk_compile_lstring_filename(heap, 0, source.data(), source.size());
        duk_dup_top(heap);
        duk_put_prop_lstring(heap, -3, source.data(), source.size());
    }

    std::string propertyText(duk_idx_t object, const char* name) {
        attempt(heap, [=, this] { duk_get_prop_string(heap, object, name); });
        const std::string text = toText(heap, duk_get_top_index(heap));
        duk_pop(heap);
        return text;
    }

    static void* allocate(void* context, duk_size_t size) {
        return reallocate(context, nullptr, size);
    }

    static void* reallocate(void* context, void* old, duk_size_t size) {
        std::size_t& used = static_cast<Context*>(context)->_used;
        const std::size_t oldSize = malloc_usable_size(old);
        if (size > oldSize && (isTimeUpAfterStep() || used - oldSize + size > limits.heap)) {
            return nullptr;
        }
        void* const memory = std::realloc(old, size);
        if (memory || size == 0) used = used - oldSize + malloc_usable_size(memory);
        return memory;
    }

    static void release(void* context, void* memory) {
        static_cast<Context*>(context)->_used -= malloc_usable_size(memory);
        std::free(memory);
    }

    std::size_t _used = 0;
};

OCRScriptEngine::OCRScriptEngine() = default;
OCRScriptEngine::~OCRScriptEngine() = default;

bool OCRScriptEngine::initialize() {
    if (isInitialized()) return true;
    auto context = std::make_unique<Context>();
    duk_context* const heap = context->heap;
    const bool ready = heap && context->set([=] {
        duk_push_c_function(heap, log, DUK_VARARGS);
        duk_put_global_string(heap, "log");
        duk_push_c_function(heap, convertMGRS, DUK_VARARGS);
        duk_put_global_string(heap, "convertMGRS");
        duk_push_global_object(heap);
        duk_del_prop_string(heap, -1, "Duktape");  // offers finalizers, which no limit would stop
        duk_pop(heap);
    });
    if (ready) _context = std::move(context);
    return ready;
}

/// A script that has filled the heap for good would make all later ones fail.
bool OCRScriptEngine::restartIfFull() {
    if (!_context->isFull()) return false;
    Logger::log(kClass, "restart",
                "Scripts keep too much memory, and lose what they have defined.");
    OCRScriptEngine fresh;
    if (!fresh.initialize()) return false;
    for (const std::string& script : _sharedScripts) fresh.runScript(script);
    fresh.beginFrame(_kind, _size);
    for (const auto& [item, text] : _results) fresh.setResult(item, text);
    _context.swap(fresh._context);
    _sharedScripts.swap(fresh._sharedScripts);
    return true;
}

bool OCRScriptEngine::beginFrame(const std::string& kind, const Size& size) {
    if (!_context) return false;
    _kind = kind;
    _size = size;
    _results.clear();
    duk_context* const heap = _context->heap;
    return _context->set([&] {
        duk_push_object(heap);
        duk_push_uint(heap, size.getWidth());
        duk_put_prop_string(heap, -2, "width");
        duk_push_uint(heap, size.getHeight());
        duk_put_prop_string(heap, -2, "height");
        duk_put_global_string(heap, "image");
        push(heap, kind);
        duk_put_global_string(heap, "associate");
        duk_push_object(heap);
        duk_put_global_string(heap, "ocr");
    });
}

bool OCRScriptEngine::setResult(const std::string& item, const std::string& text) {
    if (!_context) return false;
    _results.emplace_back(item, text);
    duk_context* const heap = _context->heap;
    constexpr duk_uint_t kPlain = DUK_DEFPROP_SET_ENUMERABLE | DUK_DEFPROP_SET_CONFIGURABLE;
    return _context->set([&] {
        duk_get_global_string(heap, "ocr");
        if (duk_is_object(heap, -1)) {
            push(heap, item);
            if (text.find('?') == std::string::npos) {
                push(heap, text);
                duk_def_prop(heap, -3, kPlain | DUK_DEFPROP_HAVE_VALUE | DUK_DEFPROP_SET_WRITABLE);
            } else {
                duk_push_c_function(heap, readDoubt, 0);
                push(heap, text);
                duk_put_prop_string(heap, -2, "text");
                duk_def_prop(heap, -3, kPlain | DUK_DEFPROP_HAVE_GETTER);
            }
        }
        duk_pop(heap);
    });
}

bool OCRScriptEngine::runScript(const std::string& source) {
    if (!_context) return false;
    if (!_context->load("runScript", source)) {
        restartIfFull();
        return false;
    }
    const bool done = _context->call();
    if (done) {
        duk_pop(_context->heap);
    } else {
        Logger::log(kClass, "runScript", "Runtime error in script:\n" + source);
        _context->reportException();
        if (restartIfFull()) return false;
    }
    if (std::ranges::find(_sharedScripts, source) == _sharedScripts.end()) {
        _sharedScripts.push_back(source);
    }
    return done;
}

bool OCRScriptEngine::convert(std::string& output, const std::string& value,
                              const std::string& source) {
    if (!_context) return false;
    if (!_context->load("convert", source)) {
        restartIfFull();
        return false;
    }
    if (!_context->call(&value)) {
        _context->reportException();
        Logger::log(kClass, "convert", "Runtime error in script:\n" + source);
        restartIfFull();
        return false;
    }
    duk_context* const heap = _context->heap;
    const bool isText = duk_is_string(heap, -1) && !duk_is_symbol(heap, -1);
    if (duk_is_number(heap, -1)) {
        Logger::log(kClass, "convert", "The result is a number, not a text, in script:\n" + source);
    }
    output = isText ? pop(heap) : "";
    if (!isText) duk_pop(heap);
    return true;
}

bool OCRScriptEngine::hasReadDoubt() const {
    return _context && _context->hasReadDoubt;
}

}  // namespace quarnel::misb

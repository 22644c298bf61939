# `quarnel_add_library` for a plug-in over libavcodec, whose public class may derive from the base
# classes in this folder's include/.
function(quarnel_add_libav_plugin name)
    quarnel_add_library(NAME ${name} ${ARGN} USES plugins/libav quarnelcore)
    target_include_directories(${name} PUBLIC
        $<BUILD_INTERFACE:${CMAKE_CURRENT_FUNCTION_LIST_DIR}/include>)
endfunction()

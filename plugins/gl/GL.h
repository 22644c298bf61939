#pragma once

// OpenGL with the functions that came after version 1.1.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

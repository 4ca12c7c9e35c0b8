// upcalls.h: the one door from this folder to the folders above it.
#pragma once

#include "shell/shell.h"

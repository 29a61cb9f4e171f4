// Everything that plug-ins and outside tests see of the system.
#pragma once

#include "zub/attr.h"
#include "zub/base.h"
#include "zub/commonsyms.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/symbol.h"

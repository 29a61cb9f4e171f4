// Everything that plug-ins and outside tests see of the system.
#pragma once

#include "zub/attr.h"
#include "zub/base.h"
#include "zub/bus.h"
#include "zub/classic.h"
#include "zub/commonsyms.h"
#include "zub/connection.h"
#include "zub/dictionary_files.h"
#include "zub/funcall.h"
#include "zub/inlet.h"
#include "zub/json.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include "platform/relaunch.h"

#include "platform/bundle.h"
#include "platform/launch.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <unistd.h>

long cocoa_utils_relaunchzub() {
    bundle* const program = bundle_main();
    if (launch_program({bundle_resources(program) + "/relaunch", bundle_folder(program),
                        std::to_string(getpid())}))
        return -1;
    if (void* const zub = gensym("zub")->thing)
        object_method_typed(zub, gensym("quit"), 0, nullptr, nullptr);
    return 0;
}

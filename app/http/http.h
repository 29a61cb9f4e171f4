// Classes for plug-ins that reach the network without the framework's help.
#pragma once

void ipcwrapper_initclass();

// Documents in XML.
#pragma once

extern "C" {
void xmltree_init();
}

// Boxes that show how tables and trees are used: "jdatatest", "fcb" and "jdatatreetest".
#pragma once

void fcb_initclass();
void jdatatreetest_initclass();

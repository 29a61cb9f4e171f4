#include "files/userfolders/productfolder.h"

t_pathid product_folder() {
    t_pathid folder = path_userzubfolder();
    const t_pathid documents = folder ? (t_pathid)0 : path_userdocfolder();
    if (documents && path_createfolder(documents, path_userzubfoldername(), &folder))
        folder = 0;
    return folder;
}

t_pathid product_subfolder(const char* name) {
    const t_pathid product = product_folder();
    t_pathid folder = 0;
    return product && !path_createfolder(product, name, &folder) ? folder : (t_pathid)0;
}

t_pathid product_findsubfolder(const char* name) {
    const t_pathid product = path_userzubfolder();
    t_pathid folder = 0;
    return product && !path_getpath(product, name, &folder) ? folder : (t_pathid)0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

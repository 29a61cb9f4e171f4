// While one of these lives, objects that this thread restores share the cleaning of their class's
// attributes (ATTR_FLAG_TOUCHED), which is done at the end: 10,000 boxes are of few classes.
#pragma once

class SharedCleaning {
public:
    SharedCleaning();
    ~SharedCleaning();
    SharedCleaning(const SharedCleaning&) = delete;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

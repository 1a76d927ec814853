#pragma once

#include "face/detect/shared/cascade_data.h"

// A stage's threshold is often the very sum of some faces' leaves, so these units have to be finer
// than the 1e-5 by which thresholds are lowered.
constexpr int YvleafUnits = 10000000;

// The cascade that is built in: made at build time of the published one in face/models/cascades.
// A tree has one node; a node has eight subset words and two leaves. Nodes, trees, leaves and
// subsets lie in stage order.
extern const int YvstageType;
extern const int YvfeatureTppe;
extern const int YvorigWinSize_w;
extern const int YvorigWinSize_h;
extern const int Yvncategories;
extern const unsigned char YvisStumpBased;

extern const int stages_count;
extern const int Yvfirst_stages[];
extern const int Yvntress_stages[];
extern const double Yvthreashold_stages[];

extern const int nodes_count;
extern const int YvfeatureIdx_node[];
extern const int Yvthreshold_node[]; // of measures: patterns have none
extern const int Yvleft_node[];      // always leaf 0
extern const int Yvright_node[];     // and 1
extern const int Yvnodecount_classsifier[];
extern const double Yvleaves[];
extern const int Yvleaves_int[]; // the same times YvleafUnits
extern const int Yvsubsets[];

extern const int features_count;
extern const int Yvfeatures_LBP[][4]; // x, y, width and height of the upper left block

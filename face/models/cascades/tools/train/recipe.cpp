#include "face/models/cascades/tools/train/recipe.h"

#include <stdexcept>

const Recipe &RecipeFor(const std::string &name)
{
    static const std::vector<Recipe> recipes = {
        {"frontal72",
         -25,
         25,
         {8, 16, 32, 64, 84, 102, 126, 141, 164, 180, 192},
         {-20953, -9307, 77638, 167908, 250244, -47679, -47435, -48131, -47146, -47835, -47318},
         {0, 6, 8, 3, -32667, -17476, 32120, 27271, 16165}},
        {"multiview0", -30, 30, {8, 16, 24, 60, 79, 101, 124, 146, 167}},
        {"multiview1", 20, 65, {8, 16, 24, 62, 81, 101, 123, 146}},
        {"multiview2", 30, 85, {8, 16, 24, 65, 83, 104, 121, 143}},
    };
    for (const Recipe &recipe : recipes)
        if (recipe.name == name)
            return recipe;
    throw std::runtime_error("no recipe for " + name);
}

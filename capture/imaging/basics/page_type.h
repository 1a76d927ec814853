#pragma once

// What kind of page a picture shows; it decides how margins and paper are cleaned.
enum EPageType
{
    ePageColor = 0,    // colour document: margins take the colour of the paper beside them
    ePageDocument = 1, // text document: paper becomes white
    ePageCard = 2,     // card with rounded corners
};

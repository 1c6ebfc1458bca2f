#pragma once

enum class ProductType {
    Tolvane = 0,
    Zask = 1,
};

// The product that this site has. Ends the process when the site settings name none: they come with
// the installation, which is of no use then.
ProductType getProductType();

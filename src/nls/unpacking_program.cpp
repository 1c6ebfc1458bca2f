// Shows a packed text as a process with the language pack of the first argument does.

#include <iostream>

#include "nls/text.h"
#include "nls/translator.h"

int main(int, char** arguments) {
    if (!currentTranslator().LoadRDF(std::string(arguments[1]), "xx", true, false))
        return 1;
    std::cout << unpack_ex_tr(arguments[2]);
}

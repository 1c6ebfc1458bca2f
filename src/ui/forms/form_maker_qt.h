#pragma once

#include <QWidget>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "forms/form_answer.h"

class QLabel;
class QScrollArea;

// A form that the support team has designed, to be filled in.
class CFormMaker_Qt : public QWidget {
public:
    // Fields that can't be used are left out, see forms/form_description.h.
    explicit CFormMaker_Qt(std::string_view description, QWidget* parent = nullptr);

    void focusFirstField();

    // Tells at each field what is wrong with it, and takes the user to one of them.
    bool validate();

    // The answers by the names of the fields.
    std::map<std::string, std::string> getValues() const;

private:
    struct Row {
        FormFieldDef field;
        std::function<FormInput()> read;
        QWidget* input;  // none when the user doesn't see the field
        QLabel* error;   // none when nothing can be wrong
    };

    void addRow(const FormFieldDef& field);
    QLayout* makeRow(const Row& row);
    void focus(const Row& row);

    QLabel* m_legend;  // explains the mark of required fields
    QScrollArea* m_area;
    std::vector<Row> m_rows;
};

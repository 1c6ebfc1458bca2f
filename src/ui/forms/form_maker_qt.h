#pragma once

#include <QWidget>
#include <functional>
#include <string_view>
#include <vector>

#include "forms/form_maker.h"

class QLabel;
class QScrollArea;

// A form as a widget.
class CFormMaker_Qt : public QWidget, public AFormMaker {
public:
    explicit CFormMaker_Qt(FormDesc form, QWidget* parent = nullptr);
    // Fields that can't be used are left out, see forms/form_description.h.
    explicit CFormMaker_Qt(std::string_view description, QWidget* parent = nullptr)
        : CFormMaker_Qt(parseFormDesc(description).value_or(FormDesc()), parent) {}

    void focusFirstField();

protected:
    FormInput read(size_t field) const override { return m_rows[field].read(); }
    SecureBuffer readPassword(size_t field) const override;
    void showError(size_t field, const std::string& text) override;
    void focus(size_t field) override;

private:
    struct Row {
        std::function<FormInput()> read;
        QWidget* input;  // none when the user doesn't see the field
        QLabel* error;   // none when nothing can be wrong
    };

    void addRow(const FormFieldDef& field);
    QLayout* makeRow(const FormFieldDef& field, const Row& row);

    QLabel* m_legend;  // explains the mark of required fields
    QScrollArea* m_area;
    std::vector<Row> m_rows;  // one for each field of the form
};

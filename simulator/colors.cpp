#include "simulator/colors.h"

#include "simulator/xml.h"

Reply ReportColors(std::string_view a_content)
{
    static constexpr struct {
        std::string_view name;
        std::string_view text;
        std::string_view algorithm;
    } colors[] = {
        {"red", "Red", "normal"},
        {"green", "Green", "normal"},
        {"blue", "Blue", "normal"},
        {"blueform", "Blue Form", "normalformdata"},
        {"redgreen", "Red And Green", "mmcdo"},
        {"violet stamp", "Violet Stamp", "learned"},
        {"delivery note", "Delivery Note", "learned"},
    };
    const bool isAll = Content(a_content, "ecdotype") == "all";
    std::string list;
    for (const auto& [name, text, algorithm] : colors) {
        if (isAll || algorithm != "learned") {
            list += Tag("ecdo", name) + Tag("text", text) + Tag("algorithm", algorithm);
        }
    }
    return {"success", Tag("reportecdo", list)};
}

#include "promotion/newsletter.h"

#include <fmt/format.h>

#include "base/text.h"

namespace promotion {

namespace {

// Mail programs support neither style sheets nor any layout newer than tables.
constexpr const char* page_template =
    "<!doctype html><html><head><meta charset=\"utf-8\"><meta name=\"viewport\" "
    "content=\"width=device-width\">"
    "<title>{subject}</title></head><body style=\"margin:0;background:#f3f3f3;font-family:Arial,Helvetica,"
    "sans-serif\"><table role=\"presentation\" width=\"100%\" cellspacing=\"0\" cellpadding=\"0\"><tr><td "
    "align=\"center\"><table role=\"presentation\" width=\"600\" cellspacing=\"0\" cellpadding=\"0\" "
    "style=\"max-width:600px;background:#fff\"><tr><td style=\"padding:28px 28px 0\"><h1 style=\"margin:0 0 "
    "10px;font-size:26px;color:#111\">{subject}</h1><p style=\"margin:0;font-size:16px;line-height:1.55;"
    "color:#444\">{intro}</p></td></tr>{sections}<tr><td style=\"padding:28px;font-size:12px;color:#888\">"
    "{footer}</td></tr></table></td></tr></table></body></html>";
constexpr const char* heading = "<h2 style=\"margin:0 0 8px;font-size:20px;color:#1a1a1a\">{}</h2>";
constexpr const char* picture =
    "<img src=\"{}\" alt=\"\" width=\"544\" style=\"display:block;width:100%;height:auto;border-radius:8px;"
    "margin:0 0 12px\">";
constexpr const char* paragraph =
    "<p style=\"margin:0 0 12px;font-size:16px;line-height:1.55;color:#333\">{}</p>";
constexpr const char* button =
    "<p style=\"margin:0 0 4px\"><a href=\"{}\" style=\"display:inline-block;background:{};color:#fff;"
    "text-decoration:none;padding:12px 22px;border-radius:6px;font-weight:bold\">{}</a></p>";

std::string escape(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        switch (c) {
            case '&':
                escaped += "&amp;";
                break;
            case '<':
                escaped += "&lt;";
                break;
            case '>':
                escaped += "&gt;";
                break;
            case '"':
                escaped += "&quot;";
                break;
            default:
                escaped += c;
        }
    }
    return escaped;
}

std::string escape_lines(std::string_view text) {
    return base::replace_all(escape(base::trim(text)), "\n", "<br>");
}

std::string format_paragraphs(std::string_view text) {
    constexpr std::string_view gap = "\n\n";
    std::string all;
    while (!text.empty()) {
        const std::size_t end = text.find(gap);
        const std::string piece = escape_lines(text.substr(0, end));
        if (!piece.empty()) all += fmt::format(paragraph, piece);
        text = end == std::string_view::npos ? "" : text.substr(end + gap.size());
    }
    return all;
}

std::string format_section(const NewsletterSection& section, const std::string& accent) {
    std::string cell;
    if (!section.heading.empty()) cell += fmt::format(heading, escape(section.heading));
    if (!section.picture.empty()) cell += fmt::format(picture, escape(section.picture));
    cell += format_paragraphs(section.text);
    if (!section.link_label.empty())
        cell += fmt::format(button, escape(section.link), accent, escape(section.link_label));
    return "<tr><td style=\"padding:24px 28px 0\">" + cell + "</td></tr>";
}

}  // namespace

std::string newsletter_html(const Newsletter& newsletter) {
    std::string sections;
    for (const NewsletterSection& section : newsletter.sections)
        sections += format_section(section, newsletter.accent);
    return fmt::format(page_template, fmt::arg("subject", escape(newsletter.subject)),
                       fmt::arg("intro", escape_lines(newsletter.intro)), fmt::arg("sections", sections),
                       fmt::arg("footer", escape_lines(newsletter.footer)));
}

std::string newsletter_text(const Newsletter& newsletter) {
    std::string text = newsletter.subject + "\n\n" + newsletter.intro + '\n';
    for (const NewsletterSection& section : newsletter.sections) {
        text += '\n' + section.heading + '\n' + section.text + '\n';
        if (!section.link_label.empty()) text += section.link_label + ": " + section.link + '\n';
    }
    return text + '\n' + newsletter.footer + '\n';
}

}  // namespace promotion

#pragma once

#include <string>
#include <vector>

namespace promotion {

struct NewsletterSection {
    std::string heading;
    std::string text;        // an empty line begins a paragraph
    std::string picture;     // name of a file next to the page
    std::string link;        // address of the button
    std::string link_label;  // empty: no button
};

struct Newsletter {
    std::string subject;
    std::string intro;
    std::vector<NewsletterSection> sections;
    std::string footer;
    std::string accent;  // color of the buttons: "#2a6be0"
};

// Returns the newsletter as HTML for mailing services. Everything but the pictures is in this one file.
std::string newsletter_html(const Newsletter& newsletter);

std::string newsletter_text(const Newsletter& newsletter);

}  // namespace promotion

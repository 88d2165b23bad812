#pragma once

#include <string>
#include <vector>

namespace promotion {

struct NewsletterSection {
    std::string heading;
    std::string text;        // an empty line begins a paragraph
    std::string picture;     // a file beside the page
    std::string link;        // of its button
    std::string link_label;  // empty: no button
};

struct Newsletter {
    std::string subject;
    std::string intro;
    std::vector<NewsletterSection> sections;
    std::string footer;
    std::string accent;  // the colour of its buttons, "#2a6be0"
};

// The page as mailing services take it, with all that it needs in it but the pictures.
std::string newsletter_page(const Newsletter& newsletter);

// The same for readers without HTML.
std::string newsletter_text(const Newsletter& newsletter);

}  // namespace promotion

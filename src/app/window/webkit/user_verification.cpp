#include "app/window/webkit/user_verification.h"

#include <cstdlib>
#include <cstring>
#include <future>
#include <pwd.h>
#include <security/pam_appl.h>
#include <thread>
#include <unistd.h>

#include "app/window/webkit/signals.h"
#include "base/localize.h"

namespace window {
namespace {

using Answer = std::optional<std::string>;  // nullopt: cancelled

void on_window_thread(std::function<void()> work) {
    g_main_context_invoke(
        nullptr,
        [](gpointer data) -> gboolean {
            const std::unique_ptr<std::function<void()>> task{static_cast<std::function<void()>*>(data)};
            (*task)();
            return G_SOURCE_REMOVE;
        },
        new std::function<void()>{std::move(work)});
}

std::string translate_pam_text(const char* question) {
    return g_dgettext("Linux-PAM", question);
}

void wipe(std::string& secret) {
    ::explicit_bzero(secret.data(), secret.size());
}

// The password dialog. Used on the window's thread only; ask_user() passes questions from PAM's thread.
struct PasswordPrompt {
    GtkDialog* dialog = nullptr;
    GtkLabel* label = nullptr;
    GtkEntry* entry = nullptr;
    std::promise<Answer>* pending = nullptr;  // set while PAM waits for a password
    Answer early_answer;                      // entered before PAM asked, as it waits for a fingerprint first
    bool is_cancelled = false;
    std::string language;  // of the window

    void answer(gint response) {
        is_cancelled = response != GTK_RESPONSE_OK;
        Answer reply;
        if (!is_cancelled) reply = gtk_entry_get_text(entry);
        gtk_widget_set_sensitive(GTK_WIDGET(entry), FALSE);
        if (pending) {
            std::exchange(pending, nullptr)->set_value(std::move(reply));
        } else {
            early_answer = std::move(reply);
        }
    }
    void show_question(const std::string& question, std::promise<Answer>& promise) {
        const bool is_password_question =
            question == "Password: " || question == translate_pam_text("Password: ");
        gtk_label_set_text(label, is_password_question
                                      ? base::localize_text(language, "proof-password").c_str()
                                      : question.c_str());
        if (is_cancelled || early_answer) return promise.set_value(std::exchange(early_answer, std::nullopt));
        gtk_widget_set_sensitive(GTK_WIDGET(entry), TRUE);
        gtk_widget_grab_focus(GTK_WIDGET(entry));
        pending = &promise;
    }
};

Answer ask_user(PasswordPrompt& prompt, const std::string& question) {
    std::promise<Answer> promise;
    std::future<Answer> answer = promise.get_future();
    on_window_thread([&] { prompt.show_question(question, promise); });
    return answer.get();
}

int answer_pam(int count, const pam_message** messages, pam_response** responses, void* data) {
    PasswordPrompt& prompt = *static_cast<PasswordPrompt*>(data);
    auto* const reply = static_cast<pam_response*>(
        std::calloc(static_cast<std::size_t>(count), sizeof(pam_response)));  // PAM frees it
    for (int i = 0; i < count; ++i) {
        const std::string text = messages[i]->msg;
        if (messages[i]->msg_style != PAM_PROMPT_ECHO_OFF) {  // "Place your finger on the reader"
            on_window_thread([&prompt, text] { gtk_label_set_text(prompt.label, text.c_str()); });
            continue;
        }
        Answer password = ask_user(prompt, text);
        if (!password) {
            std::free(reply);
            return PAM_CONV_ERR;  // ends at once, without the pause after a wrong password
        }
        reply[i].resp = ::strdup(password->c_str());  // PAM wipes and frees it
        wipe(*password);
    }
    *responses = reply;
    return PAM_SUCCESS;
}

// Returns whether the user was authenticated, nullopt if PAM could not start.
std::optional<bool> authenticate(PasswordPrompt& prompt) {
    const passwd* const user = ::getpwuid(::getuid());
    const pam_conv conversation{answer_pam, &prompt};
    pam_handle_t* handle = nullptr;
    if (!user || ::pam_start("common-auth", user->pw_name, &conversation, &handle) != PAM_SUCCESS)
        return std::nullopt;
    const int result = ::pam_authenticate(handle, PAM_DISALLOW_NULL_AUTHTOK);
    ::pam_end(handle, result);
    return result == PAM_SUCCESS;
}

void build_dialog(PasswordPrompt& prompt, GtkWindow* parent, const std::string& title) {
    constexpr int space = 12;
    constexpr int width = 360;
    auto* const dialog = gtk_dialog_new_with_buttons(title.c_str(), parent, GTK_DIALOG_MODAL,
                                                     base::localize_text(prompt.language, "cancel").c_str(),
                                                     GTK_RESPONSE_CANCEL, "OK", GTK_RESPONSE_OK, nullptr);
    prompt.dialog = GTK_DIALOG(dialog);
    prompt.label = GTK_LABEL(gtk_label_new(nullptr));
    prompt.entry = GTK_ENTRY(gtk_entry_new());
    gtk_label_set_mnemonic_widget(prompt.label, GTK_WIDGET(prompt.entry));  // its name for screen readers
    gtk_dialog_set_default_response(prompt.dialog, GTK_RESPONSE_OK);
    gtk_window_set_default_size(GTK_WINDOW(dialog), width, -1);
    gtk_entry_set_visibility(prompt.entry, FALSE);
    gtk_entry_set_input_purpose(prompt.entry, GTK_INPUT_PURPOSE_PASSWORD);
    gtk_entry_set_activates_default(prompt.entry, TRUE);
    auto* const content = gtk_dialog_get_content_area(prompt.dialog);
    gtk_container_set_border_width(GTK_CONTAINER(content), space);
    gtk_box_set_spacing(GTK_BOX(content), space);
    gtk_container_add(GTK_CONTAINER(content), GTK_WIDGET(prompt.label));
    gtk_container_add(GTK_CONTAINER(content), GTK_WIDGET(prompt.entry));
}

}  // namespace

void verify_user(GtkWindow* parent, const std::string& title, const std::string& language,
                 Shell::OnVerified on_verified) {
    const auto prompt = std::make_shared<PasswordPrompt>();
    prompt->language = language;
    build_dialog(*prompt, parent, title);
    on<void(gint)>(prompt->dialog, "response",
                   [prompt = prompt.get()](gint response) { prompt->answer(response); });
    // Escape and the close button also send a response. The dialog is destroyed below.
    on<gboolean(GdkEvent*)>(prompt->dialog, "delete-event", [](GdkEvent*) { return TRUE; });
    gtk_widget_show_all(GTK_WIDGET(prompt->dialog));
    // Detached, since PAM may take longer than the window exists.
    std::thread{[prompt, proved = std::move(on_verified)] {
        const std::optional<bool> outcome = authenticate(*prompt);
        on_window_thread([prompt, proved, outcome] {
            gtk_widget_destroy(GTK_WIDGET(prompt->dialog));
            proved(outcome);
        });
    }}.detach();
}

}  // namespace window

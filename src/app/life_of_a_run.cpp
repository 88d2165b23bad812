// The steps of a run, from its request to what follows its end. Each folder defines its own functions; only
// this file defines their order.
#include "app/life_of_a_run.h"

#include "agents/copied_project.h"
#include "agents/requests.h"
#include "agents/teams/advance.h"
#include "agents/tools_of_a_run.h"
#include "automation/proposals.h"
#include "automation/reports.h"
#include "automation/start.h"
#include "automation/workflow_run.h"
#include "browser/tool_of_a_run.h"
#include "business/context.h"
#include "connections/approved_data.h"
#include "mail/tools_of_a_run.h"
#include "promotion/kit/kit_of_a_run.h"
#include "promotion/media_files.h"
#include "promotion/publishing/answer_posts.h"
#include "promotion/publishing/told.h"
#include "promotion/tools/grants.h"
#include "promotion/tools/tools_of_a_run.h"
#include "providers/prompt_additions.h"
#include "providers/tool_servers.h"
#include "runs/after_run.h"
#include "runs/approval_check.h"
#include "runs/attachments.h"
#include "runs/preparation_steps.h"
#include "skills/learned_skills.h"
#include "skills/library.h"
#include "skills/preparation_steps.h"
#include "skills/run_workspace.h"
#include "skills/servers.h"
#include "tools/agents/request_log.h"
#include "vision/requests.h"
#include "vision/run_boards.h"

namespace app {

namespace {

// Steps that complete a request before it waits for approval. Their texts are added in the same order.
using Confirms = runs::Confirms;
constexpr runs::PreparationStep preparation[] = {
    {runs::add_project_instructions, Confirms::team},
    {runs::add_memory, Confirms::team},
    {business::add_business, Confirms::team},
    {runs::add_imported_history},
    {runs::add_effort},
    {runs::add_work_settings},
    {runs::add_history_scope},
    {runs::add_working_folder},
    {skills::add_reviewed_texts, Confirms::member},
    {connections::add_approved_data, Confirms::member},
    {skills::add_packages, Confirms::member},
    {skills::add_built_ins, Confirms::member},
    {media_tools::add_media},
    {marketing::add_kit},
    {publishing::add_channels},
    {runs::add_project_sources},
    {runs::add_earlier_summary},
    {runs::add_choices},
};

// Checks right before the run starts, since much may have changed after the approval.
constexpr runs::ApprovalCheck last_checks[] = {marketing::check_kit, connections::check_approved_data};

// Tool servers offered to the agent of a run.
constexpr providers::OfferToolServer tool_servers[] = {
    providers::offer_history,        media_tools::offer_media,
    marketing::offer_guides,         skills::offer_skills,
    providers::offer_work_programs,  providers::offer_work_folder,
    providers::offer_projects,       mail::offer_mailbox,
    providers::offer_attached_files, agents::offer_agent_tools,
    browser::offer_browser,          vision::offer_boards,
};

// Texts that the agent receives in addition to the request.
constexpr providers::Paragraph paragraphs[] = {
    agents::tell_colleagues,
    agents::tell_plans,
    automation::tell_regular_checks,
    agents::tell_todos,
    vision::tell_boards,
    providers::tell_asked_by_agent,
    agents::tell_answered_by_agent,
    marketing::tell_kit,
    skills::tell_built_ins,
    skills::tell_staged_packages,
    skills::tell_learned_skills,
    media_tools::tell_media,
    providers::tell_switched_on,
    providers::tell_drawn_pictures,
    providers::tell_missing_setup,
    browser::tell_browser,
    providers::tell_chat_formatting,
};

// Steps after the end of a run.
constexpr runs::AfterRunStep after_run[] = {
    {teams::advance, "Tým nemohl pokračovat dalším krokem: {0}", true},
    {automation::follow_workflow_step, "Postup nemohl pokračovat dalším krokem: {0}", true},
    {runs::give_title},
    {automation::note_report},
    {publishing::queue_posts_of_answer, "Příspěvky z této odpovědi se nepodařilo uložit do Propagace: {0}"},
    {agents::note_copied_project},
    {.take = agents::carry_out_requests, .also_after_kill = true},
    {vision::take_board_requests},
    {runs::tell_what_was_ended},
    {runs::tell_what_was_switched_off},
    {runs::ask_advisor, "Kontrola poradcem se nespustila: {0}"},
    {runs::bring_summary_up_to_date},
    {.take = automation::go_on_with_report, .also_after_kill = true},
    {.take = runs::do_what_the_answer_asks,
     .failure = "Nástroje pro tento úkol se nepodařilo zapnout: {0}. Napište prosím zprávu znovu.",
     .also_after_kill = true},
    {.take = agents::answer_asking_agent, .also_after_kill = true},
    {runs::tell_the_person},
};

// Requests that agents make through their tools, in the order in which they are carried out.
const std::vector<agents::RequestKind> requests = {
    {{"notify"}, agents::any_number, agents::take_need_of_person},
    {{"note"}, agents::any_number, agents::keep_notes},
    {{"todo"}, agent_tools::most_todo_changes, agents::update_todos},
    {{"plan"}, agents::any_number, agents::save_plans},
    {{"skill", "card"}, agent_tools::most_proposals, agents::keep_proposals},
    {{"schedule"}, agent_tools::most_schedules, automation::keep_schedule_proposals},
};

}  // namespace

void set_life_of_a_run() {
    runs::set_preparation_steps(preparation);
    runs::set_approval_checks(last_checks);
    runs::set_media_library(promotion::store_chat_media_attachment);
    providers::set_tool_servers(tool_servers);
    providers::set_skill_staging(skills::stage_packages);
    providers::set_paragraphs(paragraphs);
    runs::set_after_run_steps(after_run);
    agents::set_request_kinds(requests);
}

}  // namespace app

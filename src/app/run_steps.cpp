// The steps of a run, from its request to what follows its end. Each folder defines its own functions; only
// this file defines their order.
#include "app/run_steps.h"

#include "agents/copied_project.h"
#include "agents/requests.h"
#include "agents/run_tools.h"
#include "agents/teams/advance.h"
#include "automation/proposals.h"
#include "automation/reports.h"
#include "automation/start.h"
#include "automation/workflow_run.h"
#include "browser/run_tools.h"
#include "business/context.h"
#include "connections/approved_data.h"
#include "mail/run_tools.h"
#include "promotion/kit/run_kit.h"
#include "promotion/media_files.h"
#include "promotion/publishing/answer_posts.h"
#include "promotion/publishing/channels_note.h"
#include "promotion/tools/grants.h"
#include "promotion/tools/run_tools.h"
#include "providers/prompt_additions.h"
#include "providers/tool_servers.h"
#include "runs/after_run.h"
#include "runs/approval_check.h"
#include "runs/attachments.h"
#include "runs/preparation_steps.h"
#include "skills/learned_skills.h"
#include "skills/library.h"
#include "skills/preparation_steps.h"
#include "skills/servers.h"
#include "skills/staged_packages.h"
#include "tools/agents/request_log.h"
#include "vision/requests.h"
#include "vision/run_boards.h"

namespace app {

namespace {

// Steps that complete a request before it waits for approval. Their texts are added in the same order.
using TeamConfirmation = runs::TeamConfirmation;
constexpr runs::PreparationStep preparation_steps[] = {
    {runs::add_project_instructions, TeamConfirmation::team},
    {runs::add_memory, TeamConfirmation::team},
    {business::add_business_context, TeamConfirmation::team},
    {runs::add_imported_history},
    {runs::add_effort},
    {runs::add_work_settings},
    {runs::add_history_scope},
    {runs::add_working_folder},
    {skills::add_reviewed_texts, TeamConfirmation::member},
    {connections::add_approved_data, TeamConfirmation::member},
    {skills::add_packages, TeamConfirmation::member},
    {skills::add_built_ins, TeamConfirmation::member},
    {media_tools::grant_media},
    {marketing::add_kit},
    {publishing::add_channels_note},
    {runs::add_project_sources},
    {runs::add_earlier_summary},
    {runs::add_request_options},
};

// Checks right before the run starts, since much may have changed after the approval.
constexpr runs::ApprovalCheck approval_checks[] = {marketing::check_kit, connections::check_approved_data};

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
    agents::colleagues_note,
    agents::plans_note,
    automation::schedule_proposals_note,
    agents::todos_note,
    vision::boards_note,
    providers::asking_agent_note,
    agents::answering_agent_note,
    marketing::kit_note,
    skills::built_in_skills_note,
    skills::staged_packages_note,
    skills::learned_skills_note,
    media_tools::media_note,
    providers::temporary_tools_note,
    providers::generated_images_note,
    providers::missing_setup_note,
    browser::missing_browser_note,
    providers::chat_formatting_note,
};

// Steps after the end of a run.
constexpr runs::AfterRunStep after_run_steps[] = {
    {teams::advance, "Tým nemohl pokračovat dalším krokem: {0}", true},
    {automation::continue_workflow, "Postup nemohl pokračovat dalším krokem: {0}", true},
    {runs::set_chat_title},
    {automation::record_report},
    {publishing::queue_answer_posts, "Příspěvky z této odpovědi se nepodařilo uložit do Propagace: {0}"},
    {agents::record_copied_project},
    {.execute = agents::handle_requests, .also_after_kill = true},
    {vision::store_board_requests},
    {runs::report_ended_programs},
    {runs::report_disabled_files},
    {runs::ask_advisor, "Kontrola poradcem se nespustila: {0}"},
    {runs::refresh_summary},
    {.execute = automation::continue_report, .also_after_kill = true},
    {.execute = runs::start_continuation,
     .failure = "Nástroje pro tento úkol se nepodařilo zapnout: {0}. Napište prosím zprávu znovu.",
     .also_after_kill = true},
    {.execute = agents::answer_asking_agent, .also_after_kill = true},
    {runs::notify_user},
};

// Requests that agents make through their tools, in the order in which they are carried out.
const std::vector<agents::RequestHandler> request_handlers = {
    {{"notify"}, agents::unlimited, agents::report_user_needed},
    {{"note"}, agents::unlimited, agents::save_notes},
    {{"todo"}, agent_tools::max_todo_changes, agents::update_todos},
    {{"plan"}, agents::unlimited, agents::save_plans},
    {{"skill", "card"}, agent_tools::max_proposals, agents::save_proposals},
    {{"schedule"}, agent_tools::max_schedules, automation::save_schedule_proposals},
};

}  // namespace

void register_run_steps() {
    runs::set_preparation_steps(preparation_steps);
    runs::set_approval_checks(approval_checks);
    runs::set_media_library(promotion::store_chat_media_attachment);
    providers::set_tool_servers(tool_servers);
    providers::set_skill_staging(skills::stage_packages);
    providers::set_paragraphs(paragraphs);
    runs::set_after_run_steps(after_run_steps);
    agents::set_request_handlers(request_handlers);
}

}  // namespace app

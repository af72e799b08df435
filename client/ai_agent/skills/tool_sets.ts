/** There in every conversation. */
export const CORE_AGENT_TOOL_NAMES = [
  ...["load_skill", "search_docs", "see_text_around_zib", "read_docs", "read_img", "read_pdf", "get_user_info"],
  ...["set_user_name", "show_support", "report_ai_feedback", "see_context", "view_guide", "list_commands"],
  ...["show_command", "list_help", "read_help", "show_help", "show_media"],
] as const;

/** Tools for a situation. They work while what is on screen names their set. */
const AgentSkillToolSets = {
  "lesson.whiteboard": [
    ...["lesson_whiteboard_view", "lesson_whiteboard_camera", "lesson_whiteboard_mark", "lesson_whiteboard_write"],
    ...["lesson_whiteboard_draw", "lesson_whiteboard_add_picture", "lesson_whiteboard_resume"],
    ...["lesson_whiteboard_pause", "lesson_whiteboard_get_speed", "lesson_whiteboard_set_speed"],
  ],
  "lesson.quiz": ["lesson_add_quiz_question", "lesson_add_quiz_questions", "lesson_restart_quiz_with_style"],
  learning_session: [
    ...["learning_session_go_home", "learning_session_course_overview", "learning_session_note"],
    ...["learning_session_set_study_timing", "learning_session_update_plan", "learning_session_find_slides"],
    ...["learning_session_show_slide", "learning_session_list_lectures", "learning_session_read_lecture"],
    ...["learning_session_add_todo", "learning_session_open_homework", "learning_session_complete_homework"],
    "learning_session_use_screen",
  ],
} as const;

/**
 * Follows the keys of the table, so a new set there widens this type by itself.
 */
export type AgentToolSetName = keyof typeof AgentSkillToolSets;
/**
 * Object.keys is typed as plain strings, hence the cast.
 */
const AGENT_TOOL_SET_NAMES = Object.keys(AgentSkillToolSets) as AgentToolSetName[];

/**
 * The table turned round, from a tool to its set: "lesson_restart_quiz_with_style" gives
 * "lesson.quiz". Core tools are not in it, so looking one up gives undefined. A tool should stand
 * in one set only, as a Map keeps the last entry for a key and a second set would silently take
 * the place of the first.
 */
export const toolSetOfTool: ReadonlyMap<string, AgentToolSetName> = new Map(
  AGENT_TOOL_SET_NAMES.flatMap((name) => AgentSkillToolSets[name].map((tool) => [tool, name] as const)),
);

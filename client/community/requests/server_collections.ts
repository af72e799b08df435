/**
 * The names under which the backend keeps its data, as they are there: this is where they are written down. The page itself reads
 * nothing by them.
 */
export const serverCollections = {
  core: [
    "users",
    "server_only_user_data",
    "plugins",
    "admin_actions",
    "knowledgebase",
    "kpis",
    "json_kpis",
    "static_page_traffic",
    "weekly_usage_stats_3",
    "actions_clicked_analytics",
    "global_key_value",
    "internal_key_value",
    "notifications_log",
    "uploadedImages",
    "devices",
    "help_search_queries",
    "website_cache",
    "website_cache_raw",
    "server_logs",
    "sync_errors",
    "errors",
    "capacitor_updater_logs_1",
    "knowledgebase_metadata",
    "ai_request_logs",
    "ai_prompt_cache",
    "ai_prompt_cache_deleted",
    "ai_usage_stats_data",
    "ai_feature_usage_analytics",
    "ai_debug_info_store",
    "fix_tickets",
    "invalid_sync",
    "error_logs",
    "EmailLogs",
    "login_otp_audit",
    "sent_notifications",
    "support_notes",
    "pluginManifestVersions",
    "ai_chat_histories",
    "repeat_back_histories",
    "deleted_user_logs",
    "ai_stubs",
    "lesson_ai_calls",
    "transcribe_audio_file_cache",
    "prompt_token_count_cache",
    "gemini_system_prompt_cache",
    "voice_input_sessions",
    "remind_user_to_start_using_kessaro",
    "brevo_failed_actions",
    "onboarding_goal_responses",
    "onboarding_goal_responses_cache",
    "cached_2025_wrappeds",
    "long_polling_jobs",
    "prompt_pipeline_diagnostics",
    "screen_recording_sessions",
  ],
  content: [
    "content_zib",
    "article_imports",
    "content_articles",
    "content_articleVersions",
    "community_notifications",
    "followers",
    "followed",
    "institutions",
    "institutions_new",
    "courses",
    "course_lectures",
    "shared_learning_outline",
    "class_pdf_lessons",
    "class_pdf_access",
    "class_schedules",
    "groups",
    "group_members",
    "group_articles",
    "content_user_profiles",
    "invites",
    "platform_analytics_and_logs",
    "comments",
    "transcript_cache",
    "google_vision_cache",
    "wikimedia_cache",
    "youtube_title_cache",
    "static_page_views",
    "shared_cards_stats",
    "mcat_admin_card_approvals",
    "mcat_pipeline_cache",
    "mcat_moderator_notes",
    "community_v2_concepts",
    "community_v2_study_decks",
    "community_v2_study_guides",
    "community_v2_source_contents",
  ],
  ai_cache: ["ai_agent_sessions", "ai_prompt_cache_2", "text_to_speech_cache"],
} as const;

/**
 * Views stand apart from the table, since they follow another rule: they are checked for their
 * prefix, and not against the names of the collections.
 */
const safeViews = ["view_safe_users"];
const platformViews = [
  "view_user_profile",
  "view_articles",
  "view_articles_versions",
  "view_group_articles",
  "view_invites",
  "view_group_members",
  "view_community_notifications",
];

/** What people meet in the community, by the kind that invitations and messages name. */
export const CommunityEntityKind = {
  Group: "group",
  Article: "article",
  User: "user",
  Invite: "invite",
  Comment: "comment",
} as const;
/**
 * The union of the values above, "group" to "comment", under the same name as the object. It grows
 * with each new entry, and needs the "as const" there: without it this would be just string.
 */
export type CommunityEntityKind = (typeof CommunityEntityKind)[keyof typeof CommunityEntityKind];

/** A mistake in the table must not be found by what it has done. */
export function checkServerCollections(
  databases: Readonly<Record<string, readonly string[]>>,
  views: readonly string[],
): void {
  // One set for all databases, so a name has to be unique across them and not only within its own.
  // With users in core, then groups and users in content, the second users is the one that throws,
  // and the message names content, where it was met again.
  const seen = new Set<string>();
  for (const [database, names] of Object.entries(databases)) {
    for (const name of names) {
      // Looked up before it is added, or each name would count as its own duplicate. The
      // comparison is exact, so ai_prompt_cache and ai_prompt_cache_2 are two names.
      if (seen.has(name)) throw new Error(`Duplicate collection name: ${name} in ${database}`);
      seen.add(name);
    }
  }
  // Reached only when no name stands twice, so a duplicate is reported first. Of several views
  // without the prefix, the message names the first.
  const wrong = views.find((name) => !name.startsWith("view_"));
  if (wrong) throw new Error(`To avoid mistakes, prefix all view collection names with 'view_': ${wrong}`);
}

// Runs when the module is first imported. A mistake throws here, and then whatever imports the
// module fails to load as well, the test included.
checkServerCollections(serverCollections, [...safeViews, ...platformViews]);

/*
 * Builds the table of admin calls for staff pages: a path, with its method where that matters, the
 * right it needs, and either a fixed answer or a function of the call. The answers draw on one
 * account, two study decks and one source kept as constants here, so related calls agree with each
 * other. Tickets are the only state that calls change, and their map belongs to the caller.
 * Deleting a deck or source answers with an empty object and leaves the lists as they were.
 */
import type { AdminCall } from "./admin_answers.ts";
import type { Call } from "./answers.ts";

/* What staff look up and change: accounts, tickets, notifications, the catalogue. */

const DAY = 86_400_000;
/**
 * Noon on 27 January 2026, local time. Going back by whole days of 24 hours can land an hour off
 * when clocks change, and noon keeps that within the right date.
 */
const today = new Date(2026, 0, 27, 12).getTime();

/**
 * Oldest day first, with `today` at index 119. There the count is 119 * 7 % 60 = 53, which meets
 * both goals and gives a stretch multiplier of 2. Every ninth day has no cards, and since 27 is a
 * multiple of 9, a frozen day is always one of those.
 */
const days = Array.from({ length: 120 }, (_, i) => {
  const count = i % 9 === 0 ? 0 : (i * 7) % 60;
  return {
    date: new Date(today - (119 - i) * DAY).toDateString(),
    count,
    streakGoal: 5,
    dailyGoal: 25,
    metStreakGoal: count >= 5,
    metDailyGoal: count >= 25,
    stretchMultiplier: Math.floor(count / 25),
    autoKeptStreakNoCardsDue: false,
    frozen: i % 27 === 0,
  };
});

/**
 * Keyed by the `section` that the detail lookup asks for. A section without an entry here gets a
 * small set of figures instead, so a new key changes what that call answers.
 */
const details: Record<string, unknown> = {
  practice: { figures: { "Cards practiced": 12_480, Documents: 214, "Days in a row": 31 }, days },
  settings: { "usage.PracticeGlobalQueue": 214, maxDailyTarget: 25, theme: { isDark: true } },
  logs: [
    { time: today, deviceId: "laptop", s: "sync: 12 documents sent\nsync: done" },
    { time: today - DAY, deviceId: "phone", s: "The disk is full" },
  ],
};

/**
 * Found by its exact id or email. Any other query is answered with an account that has the query
 * as its id and nothing else. The device list is also the answer to `/admin/user_devices`.
 */
const user = {
  _id: "userB",
  email: "grace@example.org",
  recoveryEmail: "grace@home.example",
  createdAt: today - 400 * DAY,
  deviceTracker: {
    phone: { v: { platform: "iOS", serverType: "production", lastTime: today - DAY, deviceName: "iPhone", ip: "::1" } },
    laptop: {
      v: {
        platform: "Desktop",
        serverType: "production",
        lastTime: today,
        deviceName: "Linux",
        userAgent: "Kessaro/1.14",
        ip: "10.0.0.7",
        version: "1.14.2",
      },
    },
    "laptop,s": { v: { platform: "none" } },
  },
  rolloutVersions: { effectiveProductionVersion: "1.14.2", betaPin: "1.15.0", minimumVersion: null },
  knowledgeBases: [{ _id: "userB", name: "Biology" }],
};

const studyDecks = [
  { _id: "deck1", title: "Cells" },
  { _id: "deck2", title: "Enzymes" },
];
const sourceContents = [{ _id: "source1", title: "Biology, chapter 3" }];

/** `tickets` are those that users can run. */
export function staffCalls(tickets: Map<string, { _id: string; js: string }>): readonly AdminCall[] {
  // Takes a list and gives the function that answers a call, matching the `:id` part of the path.
  // An unknown id gives undefined.
  const find = (list: readonly { _id: string }[]) => (call: Call) => list.find(({ _id }) => _id === call.params.id);
  return [
    [
      "/admin/lookup_user",
      "ADMIN_LOOKUP_USER",
      ({ body: { query } }: Call) => ([user._id, user.email].includes(query) ? user : { _id: query }),
    ],
    [
      "/admin/lookup_user_detail",
      "ADMIN_LOOKUP_USER",
      ({ body: { section } }: Call) => details[section] ?? { figures: { Documents: 214, Cards: 3120 } },
    ],
    ["/admin/get_zib_owner_by_id", "ADMIN_LOOKUP_USER", { owner: user._id }],
    ["/admin/toggle_mcat_emails", "ADMIN_LOOKUP_USER", {}],
    ["/admin/delete_account", "ADMIN_DELETE_ACCOUNT", {}],
    ["/admin/change_email_to_recovery_email", "ADMIN_USERS_AND_USAGE", {}],
    [
      "/admin/pin_latest_production_version",
      "ADMIN_OTA_EDIT",
      { rolloutVersions: { effectiveProductionVersion: "1.14.3" } },
    ],
    [
      "/admin/set_synced_user_data",
      "ADMIN_SET_SYNCED_USER_DATA",
      ({ body: { key, value } }: Call) => `${key} is now ${value}`,
    ],
    ["/admin/batch_set_key_value_store", "ADMIN_SET_SYNCED_USER_DATA", {}],
    ["/admin/mcat_users", "ADMIN_USER_LISTS", "userName,email\nGrace,grace@example.org"],
    ["/admin/cancellation_survey_results", "ADMIN_USER_LISTS", "reason,count\nToo expensive,3"],
    ["/admin/pro_users", "ADMIN_USER_LISTS", [{ userName: "Doe, Jane", email: "jane@example.org" }]],
    ["/admin/generate_user_download", "ADMIN_USER_DOWNLOAD", {}],
    [
      "/admin/create_fix_ticket",
      "ADMIN_FIX_TICKETS",
      ({ body: { js } }: Call) => {
        // Ids count up from the size of the map: ticket1 in an empty one, then ticket2. They stay
        // unique only as long as no ticket is removed from the map.
        const ticket = { _id: `ticket${tickets.size + 1}`, js };
        // Goes into the caller's map, where `/admin/get_fix_ticket` and whoever else holds the map
        // can find the script. The answer carries just the id.
        tickets.set(ticket._id, ticket);
        return { _id: ticket._id };
      },
    ],
    ["/admin/get_fix_ticket", "ADMIN_FIX_TICKETS", ({ body: { ticketId } }: Call) => tickets.get(ticketId)],
    [
      "/admin/tutorials_feedback",
      "ADMIN_FEEDBACK",
      [
        { tutorial: "Flashcards", feedback: "Where is the arrow?", timestamp: today, user: user._id },
        { tutorial: "Flashcards", feedback: "Too quick", user: "userC" },
        { tutorial: "Tags", feedback: "What are they for?", timestamp: today - DAY, user: user._id },
      ],
    ],
    [
      "/admin/streak_notif_cron_info",
      "ADMIN_NOTIFICATIONS",
      {
        activeUsersInLastTwoWeeks: 18_204,
        numUsersEnabled: 9120,
        enabledAndActiveInLastTwoWeeks: 5034,
        numNotificationsSent: 2210,
      },
    ],
    ["/admin/send_test_notification", "ADMIN_NOTIFICATIONS", {}],
    ["/admin/sent_notifications", "ADMIN_NOTIFICATIONS", [{ sentAt: today, title: "31 days", body: "Keep it up" }]],
    ["/admin/user_devices", "ADMIN_NOTIFICATIONS", user.deviceTracker],
    ["/admin/get_email_ids", "ADMIN_EMAILS", { emailIds: ["welcome", "verify-address"] }],
    [
      "GET /admin/community_v2/dashboard",
      "ADMIN_CONTENT_SHARING",
      { numStudyDecks: studyDecks.length, studyDecks, sourceContents },
    ],
    ["GET /admin/community_v2/study_decks/:id", "ADMIN_CONTENT_SHARING", find(studyDecks)],
    ["DELETE /admin/community_v2/study_decks/:id", "ADMIN_CONTENT_SHARING", {}],
    ["GET /admin/community_v2/source_contents/:id", "ADMIN_CONTENT_SHARING", find(sourceContents)],
    ["DELETE /admin/community_v2/source_contents/:id", "ADMIN_CONTENT_SHARING", {}],
    [
      "GET /admin/community_v2/source_contents/:id/outline_pipeline_debugger",
      "ADMIN_CONTENT_SHARING",
      { steps: [{ name: "outline", milliseconds: 4100 }] },
    ],
  ];
}

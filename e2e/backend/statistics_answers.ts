/*
 * Makes up the figures for the statistics pages and lists them with the path and right of each
 * call. Small helpers turn a position and a size into series, cohorts, payers and page views, and
 * the large objects are put together from these once, when the module loads. `/admin/stats`
 * spreads four such objects into one answer, so their top-level keys have to differ, or the later
 * object wins. All dates are fixed and computed in UTC, around the end of December 2026. Only the
 * recompute calls answer differently from one call to the next.
 */
import { aiUsageStats } from "./admin_ai_answers.ts";
import type { Call } from "./answers.ts";

/* What the backend has counted, for the admin pages. The figures follow from their place, so that every run shows the same. */

const days = Array.from({ length: 90 }, (_, i) => new Date(Date.UTC(2026, 8, 29 + i)).toISOString().slice(0, 10));
/**
 * A sine wave on a rising line, so that charts have both ups and downs and a trend. `wave(0, 900)`
 * is 900 and `wave(3, 900)` is 900 * (1 + 0.337 + 0.033), rounded to 1233. For positions from 0 up
 * the factor stays above zero, so no count is negative.
 */
const wave = (i: number, height: number) => Math.round(height * (1 + 0.4 * Math.sin(i / 3) + i / 90));

/**
 * One value for each of the 90 days from 29 September to 27 December 2026. The total is summed
 * from the values, so the two cannot drift apart. `more` is spread last and can replace any field
 * before it.
 */
const series = (trackable: string, name: string, height: number, more = {}) => {
  const values = days.map((_, i) => wave(i, height));
  return { trackable, name, dayLabels: days, values, windowTotal: values.reduce((a, b) => a + b), ...more };
};

/**
 * The entries of `keyStatistics` and `keyStatisticCounts` belong together by position: 5120 of
 * 9300 users practice, and 182,000 cards over 5120 users make about 35.5 each. Add or move them in
 * both lists. The last pair is 0 of 0, a ratio that cannot be divided. The versions include 1.9.2
 * and 1.10.0, which sort the other way round as text. In the activity weeks each higher minimum
 * has the users of the one before divided by 1.9, so 9000 is followed by 4737.
 */
const usage = {
  keyStatistics: [
    { name: "Weekly users who practice", format: "percent" },
    { name: "Weekly users who come back", format: "percent", isTop: true },
    { name: "Cards per practice", format: "ratio" },
    { name: "Lessons per learner", format: "ratio" },
  ],
  keyStatisticCounts: [
    { numerator: 5120, denominator: 9300 },
    { numerator: 6400, denominator: 9300 },
    { numerator: 182_000, denominator: 5120 },
    { numerator: 0, denominator: 0 },
  ],
  usageSeries: [
    series("PracticeGlobalQueue", "Practice", 900, { descriptionMarkdown: "Opens the **queue** of all cards." }),
    series("makeProperty", "Properties", 120, { metricMode: "users" }),
    series("InteractiveLessonOpened", "Interactive lessons", 300, { isExperimental: true }),
  ],
  thresholds: {
    PracticeGlobalQueue: { count: 4800, averageCountPerUserOverLastWeek: 5.2, medianCountPerUserOverLastWeek: 4 },
  },
  thresholdUsers: 9300,
  helpSearchQueriesOrganized: { "highlight a line": 40, "import from paper": 12, headings: 75 },
  osSignedUpOn: { student_desktop: 5200, student_phone: 3100, teacher_web: 900, student_tablet: 410, unknown: 12 },
  mostRecentVersionUsed: { "1.9.2": 310, "1.10.0": 5200, "1.10.1": 3400, unknown: 12 },
  upvoteDownvoteFeedback: [
    { _id: "summary", views: 900, completions: 700, upvote: 80, downvote: 20 },
    { _id: "quiz", views: 1900, completions: 1200, upvote: 0, downvote: 0 },
  ],
  historicalActivity: {
    computedAtMs: Date.UTC(2026, 11, 27),
    totalUsersProcessed: 31_000,
    weeks: [0, 1, 2, 3].map((week) => ({
      label: `Week of Dec ${1 + 7 * week}`,
      thresholds: [10, 30, 60, 120, 300, 600].map((minMinutes, i) => ({
        minMinutes,
        users: Math.round((9000 + 700 * week) / 1.9 ** i),
      })),
    })),
  },
};

/**
 * Gives an object keyed by the start of each cohort in milliseconds. The first cohort starts on 27
 * December 2026 and each further one `daysApart` days earlier.
 */
const cohorts = (length: number, daysApart: number, size: number) =>
  Object.fromEntries(
    Array.from({ length }, (_, i) => {
      const start = Date.UTC(2026, 11, 27) - i * daysApart * 86_400_000;
      const signups = wave(i, size);
      // An older cohort has had more time to come back, so the newest has one period, the next
      // two, and so on up to 12. With a size of 330, the second cohort has 377 sign-ups and keeps
      // 189 and then 126 of them. The paying history is built from this list to have the same
      // length, but rises, from 3% by half a point a period.
      const later = Array.from({ length: Math.min(i + 1, 12) }, (_, period) => Math.round(signups / (2 + period)));
      const cohort = {
        startDateString: new Date(start).toISOString().slice(0, 10),
        signups,
        firstDayActivated: Math.round(signups * 0.55),
        firstDayConverted: Math.round(signups * 0.03),
        retentionHistory: later,
        payingHistory: later.map((_, period) => Math.round(signups * (0.03 + period * 0.005))),
      };
      return [start, cohort];
    }),
  );
/**
 * 21 single days and 10 weeks. The size is meant per day, hence the factor 7 for weeks.
 */
const bothCohorts = (size: number) => ({ daily: cohorts(21, 1, size), weekly: cohorts(10, 7, size * 7) });

const payers = (paid: number, price: number) => {
  const [monthly, yearly] = [Math.round(paid * 0.6), Math.round(paid * 0.3)];
  // Whatever rounding leaves over, so that the three kinds add up to `paid`: 60 splits into 36, 18
  // and 6, and 5 into 3, 2 and 0.
  const oneTime = paid - monthly - yearly;
  const priced = { priced: paid, pricedMonthly: monthly, pricedYearly: yearly, pricedOneTime: oneTime };
  // Payers times price times a fixed factor for each kind. For 60 payers at a price of 8 that is
  // 36 * 8 * 7 = 2016 monthly, 2016 yearly and 1440 one-time.
  const ltv = { ltvMonthly: monthly * price * 7, ltvYearly: yearly * price * 14, ltvOneTime: oneTime * price * 30 };
  return { paid, monthly, yearly, oneTime, firstDay: Math.round(paid / 3), estimatedPayment: 2, ...priced, ...ltv };
};

/**
 * How many times the daily figure each window holds: 100 a day become 100, 600 and 2500. The keys
 * are those of `funnelWindows`, so a window added there needs a factor here.
 */
const windows = { day: 1, week: 6, month: 25 };
const overWindows = (perDay: number) =>
  Object.fromEntries(Object.entries(windows).map(([key, factor]) => [key, Math.round(perDay * factor)]));
const landingPage = (id: string, name: string, views: number) => {
  // The shares of the two devices add up to 1. For 4000 views a day, computers get 2800, with 3360
  // landing views, 840 visits to the sign-up page and 224 sign-ups.
  const counts = (share: number) => ({
    landingViewsByWindow: overWindows(views * share * 1.2),
    viewsByWindow: overWindows(views * share),
    signUpVisitsByWindow: overWindows(views * share * 0.3),
    signedUpByWindow: overWindows(views * share * 0.08),
  });
  return { id, name, countsByDevice: { computer: counts(0.7), phone: counts(0.3) } };
};

const stages = ["Signed up", "Wrote a note", "Practiced", "Paid"];
/**
 * Each stage keeps the one before divided by 1.8, so 900 sign-ups become 900, 500, 278 and 154.
 * The secondary total of 2100 is the sum of the four cohorts listed in `signUps`, 900 + 800 + 250
 * + 150, and has to change with them.
 */
const answer = (cohortName: string, signups: number) => ({
  cohortName,
  countsByStage: Object.fromEntries(stages.map((stage, i) => [stage, Math.round(signups / 1.8 ** i)])),
  totalSignupsOverall: 2400,
  signupsSecondaryTotal: 2100,
});

/**
 * Revenue cohorts run back from 21 December 2026 in steps of a week, newest first. Captured and
 * estimated countries together come to the eligible sign-ups, 2000 + 200 = 2200 in the first, give
 * or take rounding. The second cancellation entry has a name but no counts.
 */
const signUps = {
  funnelWindows: [
    { key: "day", name: "Last day" },
    { key: "week", name: "Last 7 days" },
    { key: "month", name: "Last 30 days" },
  ],
  landingPages: [landingPage("home", "Home page", 4000), landingPage("medicine", "Medicine", 900)],
  cohortsByUserType: { all: bothCohorts(330), med_student: bothCohorts(90), professional: bothCohorts(40) },
  revenueCohorts: Array.from({ length: 8 }, (_, i) => ({
    startDateString: new Date(Date.UTC(2026, 11, 21) - i * 7 * 86_400_000).toISOString().slice(0, 10),
    signups: wave(i, 2300),
    activated: wave(i, 1200),
    firstDayEligible: wave(i, 2200),
    capturedCountry: wave(i, 2000),
    estimatedCountry: wave(i, 200),
    plans: { pro: payers(60 + 5 * i, 8), pro_ai: payers(25 + 2 * i, 18), team: payers(5, 30) },
  })),
  weeklySignUps: [1900, 2100, 2100, 2600, 2400].map((signups, i) => ({ label: `Week of Nov ${23 + i}`, signups })),
  cancellations: [{ name: "Pro, monthly", canceled: 31, eligible: 1200 }, { name: "Pro, yearly" }],
  cohortHistory: {
    granularCohortData: [
      answer("user_type.med_student", 900),
      answer("user_type.college_university_student", 800),
      answer("user_type.professional", 250),
      { ...answer("user_type.unknown", 150), dontIncludeStats: true },
    ],
    usersToConsiderCohortPeriods: stages,
  },
  signUpsByCountry: { "United States": 900, Germany: 310, India: 290, Brazil: 120 },
  daysUntilFirstPayment: { "0": 90, "1": 30, "2–7": 60, "8–30": 45, later: 12 },
  interactionsByHour: Object.fromEntries(Array.from({ length: 24 }, (_, hour) => [hour, wave(hour * 2, 40)])),
};

/**
 * `lane` has to be the id of one of the graph's lanes. A step without actions of its own gets an
 * empty list.
 */
const step = (trackable: string, name: string, lane: string, actionsToTrack: string[] = []) => ({
  trackable,
  name,
  lane,
  actionsToTrack,
});

/**
 * The parts refer to each other by trackable name: nodes, edges, previews, recordings and user
 * counts. A renamed step has to change in all of them, also inside the "from > to" keys of
 * `usersByEdge`. Two of the five edges have no count there. The group sizes of each experiment add
 * up to its total, as 508 + 492 = 1000.
 */
const flows = {
  flowGraphs: [
    {
      id: "firstSteps",
      name: "First steps",
      startTrackable: "SignedUp",
      completedTrackables: ["FirstPractice"],
      errorTrackables: ["UploadFailed"],
      exitedTrackables: ["Skipped"],
      lanes: [
        { id: "notes", name: "Notes", color: "#3b82f6" },
        { id: "pdf", name: "From a PDF", color: "#10b981" },
      ],
      nodes: [
        step("SignedUp", "Signed up", "notes"),
        step("FirstNote", "First note", "notes", ["MadeHeading", "MadeCard"]),
        step("UploadedPdf", "Uploaded a PDF", "pdf"),
        step("OpenedLesson", "Opened the lesson", "pdf", ["AskedTutor"]),
        step("FirstPractice", "First practice", "notes"),
      ],
      edges: [
        { from: "SignedUp", to: "FirstNote" },
        { from: "SignedUp", to: "UploadedPdf", label: "with a PDF" },
        { from: "UploadedPdf", to: "OpenedLesson" },
        { from: "OpenedLesson", to: "FirstPractice" },
        { from: "FirstNote", to: "FirstPractice" },
      ],
      sessionRecordings: { kind: "rrweb", startEventTag: "SignedUp" },
      previews: [{ device: "desktop", kind: "feature_flow_desktop" }],
    },
  ],
  previewUrls: {
    SignedUp: `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 9"><rect width="16" height="9" fill="#dbe6ff"/></svg>')}`,
  },
  recordedEvents: ["SignedUp"],
  recordings: [
    { startEventTag: "SignedUp", startedAt: Date.UTC(2026, 11, 27), address: "https://recordings.example/1" },
  ],
  usersByTrackable: {
    SignedUp: 2400,
    FirstNote: 1500,
    MadeHeading: 400,
    MadeCard: 700,
    UploadedPdf: 800,
    OpenedLesson: 600,
    AskedTutor: 90,
    FirstPractice: 1100,
    UploadFailed: 31,
    Skipped: 210,
  },
  usersByEdge: { "SignedUp > FirstNote": 1500, "SignedUp > UploadedPdf": 800, "OpenedLesson > FirstPractice": 400 },
  experiments: {
    learnSidebarOrder: {
      total: 1000,
      groupSizes: { Nov2026LearnSidebarFlashcardsFirst: 600, Nov2026LearnSidebarQuizFirst: 400 },
    },
    marketingLawPage: { total: 1000, groupSizes: { CONTROL: 508, "marketing-law-page-experiment": 492 } },
  },
};

/**
 * Users by range, the same object for all four distributions of `/admin/user_stats`.
 */
const spread = { "0": 200, "1–10": 900, "11–100": 1500, "101–1,000": 800, more: 90 };

/** Its second call tells that the work is done. */
function recomputing() {
  // Kept between calls, and since `recomputing` runs once as the module loads, everything that
  // shares the module shares this count.
  let percent = 0;
  return () => {
    // Goes 50, 100, 50, 100: a call after the work is done starts a new run.
    percent = percent === 100 ? 50 : percent + 50;
    return { state: percent === 100 ? "done" : "running", progressPercent: percent, reachedAt: Date.UTC(2026, 11, 28) };
  };
}

/** Path, right and answer, as `adminAnswers` takes them. */
export const statisticsCalls = [
  ["/admin/stats", ["ADMIN_STATS", "ADMIN_AI"], { ...usage, ...signUps, ...flows, ...aiUsageStats }],
  ["/admin/recompute_stats", "ADMIN_STATS", recomputing()],
  ["/admin/json_user_usage_info", "ADMIN_STATS", { lastComputedUpToTimestamp: Date.UTC(2026, 11, 27) }],
  ["/admin/recompute_json_user_usage", "ADMIN_STATS", ({ cameAt }: Call) => ({ lastUpdatedAt: cameAt })],
  [
    "/admin/user_stats",
    "ADMIN_STATS",
    {
      usersByNumberOfZib: spread,
      usersByNumberOfCards: spread,
      usersByNumberOfDeletedZib: spread,
      usersByUsedFileStorage: spread,
    },
  ],
  [
    "/admin/free_guided_learn_lesson_spend",
    "ADMIN_STATS",
    [
      { day: "2026-12-26", millicents: 4_210_000 },
      { day: "2026-12-27", millicents: 100_000 },
    ],
  ],
] as const;

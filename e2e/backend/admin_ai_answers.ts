/*
 * Holds what the test backend answers to the calls of the AI admin pages: fixed objects, and
 * functions that build an answer from the body of the call. `adminAiCalls` joins each path with
 * the right it needs and its answer, and `adminAnswers` checks the right before it uses the
 * answer. The usage statistics and the steps of a run are exported by themselves and aren't in
 * that list. No state is kept here, and times are counted from a fixed moment, so tests can rely
 * on the figures.
 */
import { type Call, textEvents } from "./answers.ts";

/**
 * Any one of these is enough, since `mayCall` looks for some match. `as const` keeps the names as
 * literal types, which the list of calls needs.
 */
export const moderators = ["ADMIN_MCAT_SUPER_ADMIN", "MCAT_ADMIN"] as const;

/**
 * Gives a pair for `Object.fromEntries`, so the name is both the key and a field of the object
 * under it.
 */
const prompt = (promptName: string, feature: string, useDescription: string) => [
  promptName,
  { promptName, metadata: { feature, useDescription } },
];

/**
 * The keys are also the rows of `answerToQuery`: another prompt here makes another row there.
 */
const promptObjects = Object.fromEntries([
  prompt("generate_flashcards", "ai_magic_copy_paste_flashcards", "Writes flashcards of a text."),
  prompt("complete_flashcard_back", "ai_tab_flashcards_in_editor", "Writes the back of a card that has been begun."),
  prompt("quick_cards", "ai_magic_copy_paste_flashcards", "Writes one card of a sentence."),
  prompt("grade_answer", "ai_flashcard_grading", "Compares a typed answer with the back of the card."),
]);

/**
 * The tokens follow from the count, the cost doesn't. With a count of 300 there are 270,000 tokens
 * in and 60,000 out, together 330,000. The 1100 is the sum of 900 and 200, so the three change
 * together.
 */
const usageOf = (count: number, costInMillicents: number) => ({
  count,
  inputTokens: count * 900,
  outputTokens: count * 200,
  totalTokens: count * 1100,
  costInMillicents,
});
/**
 * The factor raises the counts and leaves the costs as they are. Under 1 the two prompts add up to
 * all requests, 300 + 600 = 900. Under 30 there are requests but no prompts, so a reader has to
 * cope with a missing key.
 */
const ofWindows = (factor: number) => ({
  numRequests: { 1: 900 * factor, 7: 6100 * factor, 30: 24_000 * factor },
  prompts: {
    1: { generate_flashcards: usageOf(300 * factor, 1_200_000), grade_answer: usageOf(600 * factor, 5) },
    7: { generate_flashcards: usageOf(2000 * factor, 9_000_000) },
  },
});
/**
 * The second gets three times the counts of the first, for example 2700 in place of 900 under 1,
 * which makes the two easy to tell apart.
 */
const [free, pro] = [ofWindows(1), ofWindows(3)];

/** Part of the stored statistics. */
export const aiUsageStats = {
  numLoggedOutRequestsByTimeBucket: { 1: 12 },
  numFreeRequestsByTimeBucket: free.numRequests,
  topFreePromptsByTimeBucket: free.prompts,
  numProRequestsByTimeBucket: pro.numRequests,
  topProPromptsByTimeBucket: pro.prompts,
};

/** As many rows as there are prompts, with a figure for whatever was asked for. */
function answerToQuery({ body }: Call) {
  const { mode, breakdown, distribution, explain } = body;
  // `truncated` is true for plain rows alone. The three fields about the index and what was
  // examined come only when `explain` is set, as spreading a false or undefined value adds
  // nothing.
  const meta = {
    elapsedMs: 1240,
    readFrom: "secondary",
    truncated: mode === "rows",
    ...(explain && { indexUsed: null, keysExamined: 120_000, docsExamined: 4100 }),
    warnings: [],
  };
  const names = Object.keys(promptObjects);
  if (mode === "distribution") {
    // There is one bucket more than there are edges. Thresholds of 100 and 500 give "< 100", "<
    // 500" and "≥ 500", with counts of 400, 310 and 220. Without thresholds a single "≥ 0" is
    // left.
    const edges: number[] = distribution.thresholds ?? [];
    const buckets = [...edges.map((edge) => `< ${edge}`), `≥ ${edges.at(-1) ?? 0}`];
    return { meta, rows: buckets.map((bucket, i) => ({ bucket, count: 400 - 90 * i })) };
  }
  if (mode === "rows") {
    // The rows differ in the name of the prompt alone. One field is null on purpose of the shape:
    // a row may lack a value.
    const row = { model: "stand-in", userId: "userA", costInMillicents: 410, disconnectAfterMs: null };
    return { meta, rows: names.map((promptName) => ({ promptName, ...row })) };
  }
  // Each metric becomes a pair of column name and figure. A kind "p" with p "95" and field "cost"
  // is named "p95 cost" and, as the first, gets 1000; the second gets 2000. Missing parts default
  // to empty text, and `trim` removes the space that an absent field leaves.
  const figures = breakdown.metrics.map(({ kind, field = "", p = "" }: Record<string, string>, i: number) => [
    `${kind}${p} ${field}`.trim(),
    1000 * (i + 1),
  ]);
  // The name of the prompt stands under the first field of `groupBy`, whichever that is; further
  // fields get no column.
  return {
    meta,
    rows: names.map((promptName) => ({ [breakdown.groupBy[0]]: promptName, ...Object.fromEntries(figures) })),
  };
}

/**
 * Months count from 0 in `Date.UTC`, so 11 is the last of the year.
 */
const BEGAN = Date.UTC(2026, 11, 28, 9);
/**
 * `from` and `to` are milliseconds after `BEGAN`. The first output is put halfway between them:
 * for 300 and 3300 it comes at 1800, so it lies within the request as long as `from` is not after
 * `to`.
 */
const request = (label: string, from: number, to: number, input: object, output: string) => ({
  label,
  input: JSON.stringify(input),
  output,
  startedAt: BEGAN + from,
  finishedAt: BEGAN + to,
  usage: { inputTokens: 1200, outputTokens: 300, thinkingTokens: 40 },
  streamTiming: {
    firstOutputAt: BEGAN + (from + to) / 2,
    lastChunkAt: BEGAN + to,
    reasoningTokens: 40,
    outputTokens: 300,
  },
});
/**
 * A data URL brings the picture along, so showing it asks no server. The markup is encoded because
 * characters such as quotes and spaces can't stand in an address as they are.
 */
const picture = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 6"><rect width="9" height="6" fill="teal"/></svg>')}`;

/** What each run tells those who look into it. */
export const runSteps = [
  { id: "source", kind: "input", label: "Source", sentFromClient: true, output: "Cells have membranes." },
  {
    id: "notes",
    kind: "readDatabase",
    label: "Earlier lessons",
    target: "lessons",
    startedAt: BEGAN,
    finishedAt: BEGAN + 300,
  },
  {
    id: "outline",
    kind: "textPrompt",
    promptName: "lesson_outline",
    dependsOn: ["source", "notes"],
    costInMillicents: 2100,
    requests: [
      request("Outline", 300, 3300, { text: "Cells have membranes.", pages: [picture] }, "- Cells\n- Membranes"),
    ],
  },
  {
    id: "slides",
    kind: "textPrompt",
    promptName: "lesson_slides",
    dependsOn: ["outline"],
    costInMillicents: 5400,
    requests: [
      request("Slide 1", 2000, 6000, { slide: 1 }, '{"title":"Cells"}'),
      request("Slide 2", 3400, 7600, { slide: 2 }, '{"title":"Membranes"}'),
    ],
  },
  { id: "lesson", kind: "output", label: "Lesson", dependsOn: ["slides"], sentToClientInProd: true, output: "{}" },
  { id: "log", kind: "output", label: "Log", dependsOn: ["slides"], output: "2 slides" },
];

/**
 * Used twice below, the second time spread under another `_id` and name. The truncation figures
 * belong together: 0.6 of 200,000 is 120,000, which is the cap and also what remains. The argument
 * named as cut is the `outline` of the payload.
 */
const slidesCall = {
  _id: "2",
  type: "prompt_call",
  promptName: "lesson_slides",
  payload: { outline: "- Cells\n- Membranes", numSlides: 2 },
  response: "# Cells\n\nCells have **membranes**.",
  timestamp: BEGAN,
  extraInfo: { costInMillicents: 5400, inputTokens: 900, outputTokens: 210, systemTokens: -1 },
  inputTruncation: {
    strategy: "truncate_end",
    args: ["outline"],
    keptShare: 0.6,
    inputEstimateBeforeTruncation: 200_000,
    inputCap: 120_000,
    inputEstimateAfterTruncation: 120_000,
  },
};

/** What was kept of a longer work with AI. */
const debugInfo = [
  {
    name: "Lesson",
    debugInfos: [
      { _id: "1", type: "log", title: "Source", logs: { words: 1200, sections: ["Cells", "Membranes"] } },
      slidesCall,
      {
        _id: "3",
        type: "diff",
        title: "Proofread",
        beforeAndAfter: { before: "Cells has a membrane.", after: "Cells have membranes." },
      },
      { _id: "4", type: "json", title: "Result", json: '{"slides":2}', extraInfo: { isError: true } },
    ],
  },
  { name: "Pictures", debugInfos: [{ ...slidesCall, _id: "5", hasPausedCostTracking: true, promptName: "pictures" }] },
];

function answerOfConsole({ body }: Call) {
  const { prompt, config } = body;
  // Only the first part of the first message is read, so a call has to bring at least one message
  // with one part.
  const [first] = prompt.messages[0].parts;
  const usage = {
    model: config.model,
    prompt_tokens: { cached: 0, uncached: 40 },
    completion_tokens: { content: 12, reasoning: 5 },
    cost_breakdown: { inputCostInMillicents: 4, outputCostInMillicents: 12, thinkingCostInMillicents: 5 },
  };
  // The name of the model goes into the text, so answers of several models to one prompt can be
  // told apart.
  const text = `${config.model} says of "${first.text}": a cell is the smallest room of life.`;
  // An answer with `events` is passed on by `adminAnswers` as a stream, not wrapped in a body.
  // Thinking comes before the text, and the usage goes along with the events of the text.
  return { events: [{ t: "thinking", text: "What do they ask? " }, ...textEvents(text, { usage })] };
}

/** Path, right and answer, as `adminAnswers` takes them. */
export const adminAiCalls = [
  ["/admin/ai_request_logs/query", "ADMIN_AI", answerToQuery],
  ["/admin/ai_console/run", "ADMIN_AI", answerOfConsole],
  ["/ai_debug_info/get_info_for_id", "ADMIN_AI_PROMPT_TEXT", { debugInfo: JSON.stringify(debugInfo) }],
  ["/admin/prompt_objects", "ADMIN_AI", promptObjects],
  [
    "/ai/get_text_prompt",
    "ADMIN_AI_PROMPT_TEXT",
    ({ body: { promptName, payload } }: Call) => ({
      systemPrompt: `You are asked for "${promptName}". Answer briefly.`,
      prompt: `You are asked for "${promptName}". Answer briefly.`,
      payload: JSON.stringify(payload),
      model: "stand-in",
      systemPromptTokens: 12,
    }),
  ],
  ["/ai/delete_from_ai_cache", ["ADMIN_AI", ...moderators], { deletedCount: 2 }],
  [
    "/admin/admin_audit_logs",
    "ADMIN_AUDIT_LOGS",
    [
      {
        createdAt: Date.UTC(2026, 11, 27, 9, 30),
        adminUsername: "grace",
        modifiedUsername: "ada",
        action: "set_synced_user_data",
        details: { key: "mcatModerator", value: true },
      },
    ],
  ],
] as const;
